import type { Point } from "../../../core/geometry";
import { clamp } from "./params";

/** Up to this strength the tip hangs on no string. */
const NO_STRING = 0.15;
const LONGEST = 36;

/**
 * Evens out a shaky hand: the tip is drawn on a string behind a moving average of the pointer. Lengths are bitmap
 * pixels; `unit` is how many make one of the composition.
 */
export class Stabiliser {
  /** Where the tip is, and the average that pulls it. */
  tip: Point;
  #average: Point;

  constructor(
    start: Point,
    readonly unit: number,
  ) {
    this.tip = start;
    this.#average = start;
  }

  /** The pointer has moved; `strength` is 0 to 100. Answers how far the tip has moved. */
  follow(pointer: Point, strength: number): number {
    const e = clamp(strength, 0, 100) / 100;
    this.#average = towards(this.#average, pointer, 1 - 0.8 * e ** 0.8);
    const string = e <= NO_STRING ? 0 : ((e - NO_STRING) / (1 - NO_STRING)) * LONGEST * this.unit;
    const distance = Math.hypot(this.#average.x - this.tip.x, this.#average.y - this.tip.y);
    if (distance <= string) return 0;
    this.tip = towards(this.tip, this.#average, 1 - string / distance);
    return distance - string;
  }

  /** Draws the tip towards a resting pointer; the last stretch at once. False when it has arrived. */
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
