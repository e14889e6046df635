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
 * A layer through which a nested composition is visible. `t` is the time in the composition that contains this layer.
 * `above` is the next outer layer of this kind; null if there is none.
 */
export interface NestingStep {
  layer: Layer;
  t: number;
  above: NestingStep | null;
}

/**
 * A composition whose layers are being visited by `walkWithin`, which goes through a composition and everything
 * nested in it. `t` is the time inside the visited composition.
 */
export interface Place {
  layers: readonly Layer[];
  t: number;
  /** The layer that shows this composition; null for the outermost composition. */
  above: NestingStep | null;
  depth: number;
}

const shiftOf = ({ start, srcOffset }: Layer): number => start - (srcOffset || 0);

/** Returns the composition that the layer shows. */
export const compIn = (layer: Layer): CompData | null => Project.getCompData(hostedComp(layer));

/**
 * Converts a time in a composition to the time in a composition nested in it. `through` contains the layers in which
 * it is nested, the outermost first. The result is rounded: because of a tiny error, it could otherwise lie just
 * before a keyframe instead of on it.
 */
export function timeInside(through: readonly Layer[], t: number): number {
  const last = through.at(-1);
  if (!last) return t;
  const inside = through.reduce((time, layer) => time - shiftOf(layer), t);
  return util.exactTime(inside, compIn(last)?.comp.fps);
}

/**
 * Converts a time in a nested composition to the time in an outer one, whose frame rate is `fps`. `through` contains
 * the layers in which the composition is nested, the outermost first.
 */
export function timeAround(through: readonly Layer[], t: number, fps: number): number {
  if (!through.length) return t;
  return util.exactTime(
    through.reduce((time, layer) => time + shiftOf(layer), t),
    fps,
  );
}

/**
 * Visits all layers of a composition and of nested compositions. If a layer shows a nested composition, the result of
 * `visit` for this layer is passed to the visits of the layers inside, as `inherited`. The result null skips the
 * nested composition.
 */
export function walkWithin<T>(
  place: Pick<Place, "layers" | "t"> & Partial<Place>,
  inherited: T,
  visit: (layer: Layer, place: Place, inherited: T) => T | null,
): void {
  const here: Place = { above: null, depth: 0, ...place };
  for (const layer of here.layers) {
    const inheritedInside = visit(layer, here, inherited);
    const child = inheritedInside !== null && here.depth < MAX_DEPTH && compIn(layer);
    if (!child) continue;
    const above = { layer, t: here.t, above: here.above };
    const inside = { layers: child.layers, t: timeInside([layer], here.t), above, depth: here.depth + 1 };
    walkWithin(inside, inheritedInside as T, visit);
  }
}
