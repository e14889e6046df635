import type { Point } from "../core/geometry";
import type { Layer } from "../core/records";
import { Renderer } from "../engine/renderer/api";
import { Anim } from "../model/anim/api";
import { now, number } from "./edited-layers";

const FULL_TURN = Math.PI * 2;

/** A layer that is rotated around its own anchor, possibly together with others. */
export interface Turning {
  layer: Layer;
  /** Rotation of the layer in degrees when the drag began. */
  startRotation: number;
  /** −1 if the parent mirrors the layer, so that the layer still rotates in the pointer's direction. */
  sign: 1 | -1;
}

export function turning(layer: Layer): Turning {
  const [a, b, c, d] = Renderer.parentMatrix(layer, now());
  return { layer, startRotation: number(layer, "rotation"), sign: a * d - b * c < 0 ? -1 : 1 };
}

/**
 * Rotates all layers by the same angle. If `step` isn't 0, the angle is changed slightly, so that the new rotation of
 * the layer `main` is a multiple of `step`. All angles are in degrees. Returns the applied angle.
 *
 * For each layer, `startRotation` is the rotation before the drag. `sign` is −1 if the layer is mirrored by its parent.
 */
export function turnAll(items: readonly Turning[], main: Turning, degrees: number, step: number): number {
  let angle = degrees;
  if (step) {
    const target = Math.round((main.startRotation + main.sign * degrees) / step) * step;
    angle = (target - main.startRotation) * main.sign;
  }
  for (const { layer, startRotation, sign } of items)
    Anim.setValue(layer, "rotation", startRotation + sign * angle, now());
  return angle;
}

/** Measures the angle by which the pointer has moved around a centre. Full turns add up. */
export class TurnMeter {
  #last: number;
  #sum = 0;

  constructor(
    readonly center: Point,
    start: Point,
  ) {
    this.#last = this.#angle(start);
  }

  #angle({ x, y }: Point): number {
    return Math.atan2(y - this.center.y, x - this.center.x);
  }

  /**
   * Call this for each movement of the pointer. Returns the total angle in degrees that the pointer has moved around
   * the centre.
   */
  move(to: Point): number {
    const angle = this.#angle(to);
    const step = angle - this.#last;
    this.#sum += step - FULL_TURN * Math.round(step / FULL_TURN);
    this.#last = angle;
    return (this.#sum * 180) / Math.PI;
  }
}
