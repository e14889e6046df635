import type { Point } from "../../../core/geometry";
import { clamp } from "./params";

/**
 * Smoothing strength (0 to 1) up to which the brush tip follows the averaged pointer directly. Above this value the
 * tip is pulled as if on a string.
 */
const MAX_STRENGTH_WITHOUT_STRING = 0.15;
const MAX_STRING_PX = 36;

/**
 * Smooths a shaky stroke: the brush tip is pulled on a string behind a moving average of the pointer. Positions are
 * in pixels of the bitmap, and `unit` is the number of these pixels per composition pixel.
 */
export class Stabiliser {
  /** Position of the brush tip. The tip is pulled by `#average`, a moving average of the pointer's positions. */
  tip: Point;
  #average: Point;

  constructor(
    start: Point,
    readonly unit: number,
  ) {
    this.tip = start;
    this.#average = start;
  }

  /**
   * Moves the brush tip as if the pointer pulled it on a string: the tip stays where it is until the string is tight.
   * Returns how far the tip has moved.
   *
   * `strength`: smoothing from 0 to 100. More smoothing means a longer string.
   */
  follow(pointer: Point, strength: number): number {
    const strengthShare = clamp(strength, 0, 100) / 100;
    this.#average = towards(this.#average, pointer, 1 - 0.8 * strengthShare ** 0.8);
    const stringLength =
      strengthShare <= MAX_STRENGTH_WITHOUT_STRING
        ? 0
        : ((strengthShare - MAX_STRENGTH_WITHOUT_STRING) / (1 - MAX_STRENGTH_WITHOUT_STRING)) *
          MAX_STRING_PX *
          this.unit;
    const distance = Math.hypot(this.#average.x - this.tip.x, this.#average.y - this.tip.y);
    if (distance <= stringLength) return 0;
    this.tip = towards(this.tip, this.#average, 1 - stringLength / distance);
    return distance - stringLength;
  }

  /**
   * Moves the lagging brush tip towards the pointer while the pointer rests. `k`: share of the distance to move at
   * once. The last bit is moved in one step. Returns false if the tip had already reached the pointer.
   */
  settle(pointer: Point, k: number): boolean {
    const distance = Math.hypot(pointer.x - this.tip.x, pointer.y - this.tip.y);
    if (distance < 0.35 * this.unit) return false;
    const step = distance < 1.2 * this.unit ? 1 : k;
    this.tip = towards(this.tip, pointer, step);
    this.#average = towards(this.#average, pointer, Math.max(step, 0.5));
    return true;
  }
}

const towards = (from: Point, to: Point, k: number): Point => ({
  x: from.x + (to.x - from.x) * k,
  y: from.y + (to.y - from.y) * k,
});
