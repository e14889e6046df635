import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "./api";
import { hostedComp } from "./nesting";

/**
 * Compositions nested deeper than this are neither drawn nor played. The limit is needed because a composition may
 * contain itself.
 */
export const MAX_DEPTH = 6;

/**
 * One step on the way into a nested composition: the layer that shows it. `t` is the time in the layer's own
 * composition.
 */
export interface NestingStep {
  layer: Layer;
  t: number;
  above: NestingStep | null;
}

/** A composition visited by `walkWithin`, with the time inside that composition. */
export interface Place {
  layers: readonly Layer[];
  t: number;
  /** The nested layer through which the walk has reached this composition; null for the first composition. */
  above: NestingStep | null;
  depth: number;
}

const shiftOf = ({ start, srcOffset }: Layer): number => start - (srcOffset || 0);

/** Returns the composition that the layer shows. */
export const compIn = (layer: Layer): CompData | null => Project.getCompData(hostedComp(layer));

/**
 * Converts a time through a chain of nested layers. `t` is a time in the composition of the first layer; the result
 * is a time in the composition that the last one shows, rounded if it differs from a frame only by a rounding error.
 * Always use this: keyframes inside are on exact frames, and a time just before one would give the previous value.
 */
export function timeInside(through: readonly Layer[], t: number): number {
  const last = through.at(-1);
  if (!last) return t;
  const inside = through.reduce((time, layer) => time - shiftOf(layer), t);
  return util.exactTime(inside, compIn(last)?.comp.fps);
}

/**
 * Reverses `timeInside`: converts a time of the innermost composition to a time of the first layer's composition,
 * whose frame rate is `fps`.
 */
export function timeAround(through: readonly Layer[], t: number, fps: number): number {
  if (!through.length) return t;
  return util.exactTime(
    through.reduce((time, layer) => time + shiftOf(layer), t),
    fps,
  );
}

/**
 * Visits all layers of a composition and of nested compositions. The result of `visit` is passed on to the visits
 * inside that layer; null skips the layer's content.
 */
export function walkWithin<T>(
  place: Pick<Place, "layers" | "t"> & Partial<Place>,
  inherited: T,
  visit: (layer: Layer, place: Place, inherited: T) => T | null,
): void {
  const here: Place = { above: null, depth: 0, ...place };
  for (const layer of here.layers) {
    const handed = visit(layer, here, inherited);
    const child = handed !== null && here.depth < MAX_DEPTH && compIn(layer);
    if (!child) continue;
    const above = { layer, t: here.t, above: here.above };
    const inside = { layers: child.layers, t: timeInside([layer], here.t), above, depth: here.depth + 1 };
    walkWithin(inside, handed as T, visit);
  }
}
