import type { Point } from "../core/geometry";
import type { Layer } from "../core/records";
import { Renderer } from "../engine/renderer/api";
import { Anim } from "../model/anim/api";
import { now, number } from "./edited-layers";

const FULL_TURN = Math.PI * 2;

/** A layer that turns with others, each about its own anchor. */
export interface Turning {
  layer: Layer;
  /** Rotation when the drag began. */
  r0: number;
  /** −1 under a mirrored parent, so that the layer still turns with the pointer. */
  sign: 1 | -1;
}

export function turning(layer: Layer): Turning {
  const [a, b, c, d] = Renderer.parentMatrix(layer, now());
  return { layer, r0: number(layer, "rotation"), sign: a * d - b * c < 0 ? -1 : 1 };
}

/** Turns all layers by one angle; with a step, the main one lands on its multiples. Returns the angle used. */
export function turnAll(items: readonly Turning[], main: Turning, degrees: number, step: number): number {
  let angle = degrees;
  if (step) {
    const target = Math.round((main.r0 + main.sign * degrees) / step) * step;
    angle = (target - main.r0) * main.sign;
  }
  for (const { layer, r0, sign } of items) Anim.setValue(layer, "rotation", r0 + sign * angle, now());
  return angle;
}

/** Adds up the pointer's way around a centre, so that full turns count. */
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

  /** The angle so far in degrees. */
  move(to: Point): number {
    const angle = this.#angle(to);
    const step = angle - this.#last;
    this.#sum += step - FULL_TURN * Math.round(step / FULL_TURN);
    this.#last = angle;
    return (this.#sum * 180) / Math.PI;
  }
}
