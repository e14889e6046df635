import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import { along, angle, areaFactor, at, isMirror, type Pair } from "../../core/geometry";
import type { Layer, Matrix, PropValue } from "../../core/records";

/** Smaller differences are the rounding of the matrices. */
export const SAME = 1e-6;
const FLAT = 1e-9;
const DEGREES = 180 / Math.PI;
/** With less of it arriving, a change would have to be enormous. */
const LEAST_SHARE = 0.01;

/** What decides where a layer stands, beside its anchor. */
export const PLACE = ["pos", "scale", "rotation"] as const;
export type PlaceProp = (typeof PLACE)[number];
export type Place = Record<PlaceProp, number[]>;

/** Squeezed to nothing: no place in it keeps a layer. */
export const isFlat = (m: Readonly<Matrix>): boolean => !(Math.abs(areaFactor(m)) >= FLAT);

/** Where the layer is shown, whatever its own values are. */
export function shownPlace(layer: Layer, t: number): Place {
  const { pos, scale, rot }: LayerState = App.Renderer.layerState(layer, t);
  return { pos, scale, rotation: [rot] };
}

/**
 * The same place seen through a matrix. The sign of the horizontal scale stays, and so do the turns of a layer that has
 * turned several times; a slant, which no layer can have, is left out.
 */
export function placeThrough(matrix: Readonly<Matrix>, { pos, scale, rotation }: Place): Place {
  const turn = rotation[0]! / DEGREES;
  const x = along(matrix, [Math.cos(turn), Math.sin(turn)]);
  const wide = Math.hypot(...x);
  const turned = angle(x) * DEGREES;
  return {
    pos: at(matrix, pos as Pair),
    scale: [scale[0]! * wide, wide && (scale[1]! * areaFactor(matrix)) / wide],
    rotation: [turned + 360 * Math.round((rotation[0]! - turned) / 360)],
  };
}

/** How far two values of a property are from each other, seen through a matrix. */
export function distanceThrough(matrix: Readonly<Matrix>, prop: PlaceProp, by: PropValue): PropValue {
  const side = isMirror(matrix) ? -1 : 1;
  if (prop === "pos") return along(matrix, by as Pair);
  if (prop === "rotation") return Number(by) * side;
  const size = Math.hypot(matrix[0], matrix[1]);
  return [(by as Pair)[0] * size, (by as Pair)[1] * size * side];
}

/** How the parts of a value are corrected: places and angles by a distance, sizes by a factor. */
interface Correction {
  /** The one that changes nothing. */
  none: number;
  from(now: number, goal: number): number;
  apply(value: number, by: number): number;
  undo(value: number, by: number): number;
}

const distance: Correction = {
  none: 0,
  from: (now, goal) => goal - now,
  apply: (value, by) => value + by,
  undo: (value, by) => value - by,
};

const corrections: Record<PlaceProp, Correction> = {
  pos: distance,
  rotation: {
    ...distance,
    from: (now, goal) => goal - now - 360 * Math.round((goal - now) / 360),
  },
  scale: {
    none: 1,
    from: (now, goal) => (now ? goal / now : 1),
    apply: (value, by) => value * by,
    undo: (value, by) => value / by,
  },
};

const isNone = (prop: PlaceProp, by: readonly number[]): boolean =>
  by.every((one) => Math.abs(one - corrections[prop].none) <= SAME / (prop === "scale" ? 100 : 1));

/** What takes a property from one value to another; null where they are the same. */
export function missing(
  prop: PlaceProp,
  now: readonly number[],
  goal: readonly number[],
  { from } = corrections[prop],
): number[] | null {
  const by = goal.map((value, i) => from(now[i]!, value));
  return isNone(prop, by) ? null : by;
}

export const corrected = (prop: PlaceProp, value: readonly number[], by: readonly number[]): number[] =>
  value.map((one, i) => corrections[prop].apply(one, by[i]!));

/** The value without keyframes and every keyframe. What stays as it is keeps its digits. */
export function changeAll(layer: Layer, prop: PlaceProp, change: (value: number[]) => number[]): void {
  const changed = (value: PropValue): PropValue => {
    const before = [value].flat();
    const after = change(before);
    if (after.every((one, i) => Math.abs(one - before[i]!) <= SAME)) return value;
    return Array.isArray(value) ? after : after[0]!;
  };
  Object.assign(layer, { [prop]: changed(layer[prop]) });
  for (const key of layer.keys[prop] ?? []) key.v = changed(key.v);
}

/**
 * Changes a property until the layer is shown so. Whatever drives it works on its own values: how much of a first
 * change arrives tells what is needed. Where nothing does, something else decides, and the values stay.
 */
export function showAs(layer: Layer, prop: PlaceProp, goal: readonly number[], t: number): void {
  // Whole turns count: they would add up, and of a driver that multiplies more than a half turn may arrive.
  const way = prop === "rotation" ? distance : corrections[prop];
  const { none, from, undo } = way;
  const start = shownPlace(layer, t)[prop];
  const first = missing(prop, start, goal, way);
  if (!first) return;
  changeAll(layer, prop, (value) => corrected(prop, value, first));
  const then = shownPlace(layer, t)[prop];
  if (!missing(prop, then, goal, way)) return;
  const more = first.map((by, i) => {
    const arrived = (from(start[i]!, then[i]!) - none) / (by - none);
    return undo(Math.abs(arrived) > LEAST_SHARE ? none + (by - none) / arrived : none, by);
  });
  changeAll(layer, prop, (value) => corrected(prop, value, more));
}
