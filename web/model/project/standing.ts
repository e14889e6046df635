import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import { angle, areaFactor, at, isMirror, type Pair, transformDirection } from "../../core/geometry";
import type { Layer, Matrix, PropValue } from "../../core/records";

/** If two values differ by less than this, the difference comes from rounding. */
export const ROUNDING = 1e-6;
const MIN_AREA = 1e-9;
const DEGREES = 180 / Math.PI;
/**
 * To keep a layer in its place, its position, scale or rotation is changed. An expression may weaken this change. If
 * less than this fraction of it takes effect, the change is taken back, because the layer would need enormous values to
 * stay in place.
 */
const MIN_EFFECT = 0.01;

/** The properties that decide where a layer is shown, besides its anchor point. */
export const PLACE = ["pos", "scale", "rotation"] as const;
export type PlaceProp = (typeof PLACE)[number];
export type Place = Record<PlaceProp, number[]>;

/** Whether the matrix scales the width or height to zero, so that it can't be inverted. */
export const isFlat = (m: Readonly<Matrix>): boolean => !(Math.abs(areaFactor(m)) >= MIN_AREA);

/** Returns where the layer is really shown, including expressions and other influences. */
export function shownPlace(layer: Layer, t: number): Place {
  const { pos, scale, rot }: LayerState = App.Renderer.layerState(layer, t);
  return { pos, scale, rotation: [rot] };
}

/**
 * Transforms position, scale and rotation by a matrix. Full turns and the sign of the horizontal scale are kept. Skew
 * is ignored, because layers can't have it.
 */
export function placeThrough(matrix: Readonly<Matrix>, { pos, scale, rotation }: Place): Place {
  const turn = rotation[0]! / DEGREES;
  const x = transformDirection(matrix, [Math.cos(turn), Math.sin(turn)]);
  const widthFactor = Math.hypot(...x);
  const newAngle = angle(x) * DEGREES;
  return {
    pos: at(matrix, pos as Pair),
    scale: [scale[0]! * widthFactor, widthFactor && (scale[1]! * areaFactor(matrix)) / widthFactor],
    rotation: [newAngle + 360 * Math.round((rotation[0]! - newAngle) / 360)],
  };
}

/**
 * Converts the difference between two positions, scales or angles to other coordinates. `matrix` is the transform
 * from the old coordinates to the new ones.
 */
export function distanceThrough(matrix: Readonly<Matrix>, prop: PlaceProp, difference: PropValue): PropValue {
  const side = isMirror(matrix) ? -1 : 1;
  if (prop === "pos") return transformDirection(matrix, difference as Pair);
  if (prop === "rotation") return Number(difference) * side;
  const size = Math.hypot(matrix[0], matrix[1]);
  return [(difference as Pair)[0] * size, (difference as Pair)[1] * size * side];
}

/** How the components of a value are corrected: positions and angles by a difference, scales by a factor. */
interface Correction {
  /** The number that leaves a value unchanged: 0 if it is added, 1 if the value is multiplied by it. */
  none: number;
  /** Returns the number that must be added to `now`, or by which `now` must be multiplied, to get `goal`. */
  from(now: number, goal: number): number;
  apply(value: number, by: number): number;
  undo(value: number, by: number): number;
}

const plainDifference: Correction = {
  none: 0,
  from: (now, goal) => goal - now,
  apply: (value, by) => value + by,
  undo: (value, by) => value - by,
};

const corrections: Record<PlaceProp, Correction> = {
  pos: plainDifference,
  rotation: {
    ...plainDifference,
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
  by.every((one) => Math.abs(one - corrections[prop].none) <= ROUNDING / (prop === "scale" ? 100 : 1));

/** Returns the correction that turns the value `now` into `goal`; null if they are equal. */
export function correctionBetween(
  prop: PlaceProp,
  now: readonly number[],
  goal: readonly number[],
  { from } = corrections[prop],
): number[] | null {
  const by = goal.map((value, i) => from(now[i]!, value));
  return isNone(prop, by) ? null : by;
}

export const applyCorrection = (prop: PlaceProp, value: readonly number[], by: readonly number[]): number[] =>
  value.map((one, i) => corrections[prop].apply(one, by[i]!));

/** Applies a change to the static value and to every keyframe. Values that barely change keep their exact digits. */
export function changeAll(layer: Layer, prop: PlaceProp, change: (value: number[]) => number[]): void {
  const changed = (value: PropValue): PropValue => {
    const before = [value].flat();
    const after = change(before);
    if (after.every((one, i) => Math.abs(one - before[i]!) <= ROUNDING)) return value;
    return Array.isArray(value) ? after : after[0]!;
  };
  Object.assign(layer, { [prop]: changed(layer[prop]) });
  for (const key of layer.keys[prop] ?? []) key.v = changed(key.v);
}

/**
 * Changes a property so that the layer is shown with the value `goal` at time `t`. An expression may weaken or
 * enlarge the effect of the change. If so, the property is changed a second time, to reach the goal.
 */
export function showAs(layer: Layer, prop: PlaceProp, goal: readonly number[], t: number): void {
  // Angles are compared including full turns, so 370 and 10 degrees are different: the layer may have turned several
  // times.
  const correction = prop === "rotation" ? plainDifference : corrections[prop];
  const { none: noChange, from: changeBetween, undo: undoChange } = correction;
  const start = shownPlace(layer, t)[prop];
  const firstChange = correctionBetween(prop, start, goal, correction);
  if (!firstChange) return;
  changeAll(layer, prop, (value) => applyCorrection(prop, value, firstChange));
  const reached = shownPlace(layer, t)[prop];
  if (!correctionBetween(prop, reached, goal, correction)) return;
  // `visible` is the part of the first change that can be seen, for example 0.5 if an expression halves it. The whole
  // change must then be twice as large.
  const missingChange = firstChange.map((by, i) => {
    const visible = (changeBetween(start[i]!, reached[i]!) - noChange) / (by - noChange);
    return undoChange(Math.abs(visible) > MIN_EFFECT ? noChange + (by - noChange) / visible : noChange, by);
  });
  changeAll(layer, prop, (value) => applyCorrection(prop, value, missingChange));
}
