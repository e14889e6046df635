import type { CompData, Layer } from "../../core/records";
import { util } from "../../core/util";
import { Project } from "./api";
import { hostedComp } from "./nesting";

/** Compositions nested deeper are neither shown nor heard; one may contain itself. */
export const MAX_DEPTH = 6;

/** A layer through which a composition was reached, at the time of the layer's own composition. */
export interface Way {
  layer: Layer;
  t: number;
  above: Way | null;
}

/** A composition as a walk meets it, at its own time. */
export interface Place {
  layers: readonly Layer[];
  t: number;
  /** Null where the walk began. */
  above: Way | null;
  depth: number;
}

const shiftOf = ({ start, srcOffset }: Layer): number => start - (srcOffset || 0);

/** The composition that the layer shows. */
export const compIn = (layer: Layer): CompData | null => Project.getCompData(hostedComp(layer));

/**
 * The time in the composition that the last of these layers shows, each of them standing in the composition of the
 * one before, at a time of the first one's. Every way into a nested composition goes through here: its keyframes
 * stand on its own frames, and a time beside them by mere rounding would show the value before.
 */
export function timeInside(through: readonly Layer[], t: number): number {
  const last = through.at(-1);
  if (!last) return t;
  const inside = through.reduce((time, layer) => time - shiftOf(layer), t);
  return util.exactTime(inside, compIn(last)?.comp.fps);
}

/** The way back. `fps` is the rate of the composition in which the first of the layers stands. */
export function timeAround(through: readonly Layer[], t: number, fps: number): number {
  if (!through.length) return t;
  return util.exactTime(
    through.reduce((time, layer) => time + shiftOf(layer), t),
    fps,
  );
}

/**
 * Visits all layers of a composition and of those nested in it, switch layers included. What `visit` answers is handed
 * to the visits inside the layer; with null, the walk stays out of it.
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
