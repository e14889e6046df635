import type { Layer, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim, type EffectNote } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { newId } from "../../../model/refs";
import type { RecipeKey, ValueSpec } from "../quick-fx-api";
import {
  type Course,
  DEFORMATIONS,
  dataForRestoring,
  isSame,
  isUserKeyframe,
  ownCourse,
  removeEffectKeys,
  withoutEffect,
} from "./course";
import { blend, valueOfSpec } from "./recipe";

/** A keyframe that a quick effect (ready-made animation) is going to create. */
interface PlannedKey {
  t: number;
  /** Value of the animated property. */
  v: PropValue;
  /** Whether the property has the same value without the quick effect. */
  isRest: boolean;
  interp?: Interpolation;
}

/**
 * The keyframes that a quick effect creates for one property. `course`: the values that this property has without the
 * effect.
 */
interface Track {
  prop: string;
  course: Course;
  /** The keyframes that the effect creates, sorted by time. */
  keys: PlannedKey[];
}

const MAX_TIME_ERROR = 1e-6;

/**
 * If components of `value` are missing, takes them from `ownValue`, the value that the layer has without the effect.
 * Some properties need all components.
 */
const withAllComponents = (prop: string, value: PropValue, ownValue: PropValue): PropValue =>
  Array.isArray(value) && Array.isArray(ownValue) && (Object.hasOwn(DEFORMATIONS, prop) || Anim.PROPS[prop])
    ? ownValue.map((v, i) => value[i] ?? v)
    : value;

function recipeValue(prop: string, spec: ValueSpec, ownValue: PropValue, intensity: number): PropValue {
  if (!Object.hasOwn(DEFORMATIONS, prop))
    return withAllComponents(prop, valueOfSpec(spec, ownValue, intensity), ownValue);
  // The property is a deformation. "current" and offsets of 0 both mean that the effect doesn't deform the layer, so
  // the layer keeps its own deformation.
  const hasNoDeformation = spec === "current" || (Array.isArray(spec) && isSame(spec, 0));
  // Mix the layer's own deformation with that of the effect. At an `intensity` of 0 only the layer's own deformation
  // remains, at 1 only that of the effect.
  return hasNoDeformation
    ? ownValue
    : blend(ownValue, withAllComponents(prop, valueOfSpec(spec, ownValue, intensity), ownValue), intensity);
}

/**
 * Computes the keyframes that a quick effect (ready-made animation) creates for one property. They start from the value
 * that the layer has without the effect, and return to it. An `intensity` of 1 means 100 %.
 */
export function planTrack(
  layer: Layer,
  prop: string,
  recipe: readonly RecipeKey[],
  timeOf: (at: number) => number,
  intensity: number,
): Track {
  const course = ownCourse(layer, prop);
  const keys = recipe.map(({ at, v: spec, interp, smooth }): PlannedKey => {
    const t = timeOf(at);
    const ownValue = course.at(t);
    const v = recipeValue(prop, spec, ownValue, intensity);
    return { t, v, isRest: isSame(v, ownValue), interp: interp ?? (smooth === false ? "linear" : undefined) };
  });
  return { prop, course, keys: keys.sort((a, b) => a.t - b.t) };
}

function sideOf(tracks: readonly Track[]): EffectNote["side"] {
  const [begins, ends] = [0, -1].map((i) => tracks.some(({ keys }) => !keys.at(i)!.isRest));
  return begins === ends ? undefined : begins ? "in" : "out";
}

/**
 * Returns the ids of earlier quick effects (ready-made animations) that a new effect replaces. An effect with the
 * `side` "in" lets the layer appear, one with "out" lets it disappear.
 *
 * Earlier effects of the same `side` are replaced if they overlap the new one in time, or if both belong to the start
 * or end of the clip (`edge`).
 */
function replacedEffects(layer: Layer, { side, edge }: EffectNote, tracks: readonly Track[]): Set<string> {
  const times = tracks.flatMap(({ keys }) => keys.map(({ t }) => t));
  const notes = Object.values(layer.keys).flatMap((keys) =>
    keys.flatMap(({ t, fx }) => (fx ? { t, ...fx } : [])),
  );
  const sameSideKeys = notes.filter((one) => side && one.side === side);
  const isAtSameTime = (id: string) => {
    const span = sameSideKeys.filter((one) => one.id === id).map(({ t }) => t);
    return (
      Math.min(...span) < Math.max(...times) - MAX_TIME_ERROR &&
      Math.max(...span) > Math.min(...times) + MAX_TIME_ERROR
    );
  };
  return new Set(
    sameSideKeys.filter((one) => (edge && one.edge) || isAtSameTime(one.id)).map(({ id }) => id),
  );
}

function put(layer: Layer, prop: string, { t, v, isRest, interp }: PlannedKey, note: EffectNote): void {
  const here = Anim.keyAt(layer, prop, t);
  const own = here && isUserKeyframe(here) ? dataForRestoring(withoutEffect(here), v) : null;
  const key = Anim.setKey(layer, prop, t, v);
  if (interp) Anim.setInterp(key, interp);
  key.fx = { ...note, ...(isRest && { rest: true }), ...(own && { own }) };
}

/**
 * Adds a keyframe one frame before the effect, with the value that the layer has there without the effect. Otherwise
 * the value would already start to change at the previous keyframe.
 */
function holdUntil(layer: Layer, { prop, course }: Track, effectStart: number, note: EffectNote): void {
  const t = util.snapTime(effectStart - util.timeOfFrame(1));
  const isFirst = !Anim.sorted(layer, prop).some((key) => key.t < effectStart - MAX_TIME_ERROR);
  if (isFirst || t < layer.start - MAX_TIME_ERROR) return;
  put(layer, prop, { t, v: course.at(t), isRest: true, interp: "hold" }, note);
}

function write(layer: Layer, track: Track, note: EffectNote): void {
  const { prop, course, keys } = track;
  const [first, last] = [keys[0]!, keys.at(-1)!];
  if (!first.isRest) holdUntil(layer, track, first.t, note);
  const next = Anim.sorted(layer, prop).find(({ t }) => t > last.t + MAX_TIME_ERROR);
  // `isRest` is set if the effect ends with the value that the layer has without the effect. The user's own
  // interpolation then continues from the effect's last keyframe.
  const interpAfter = last.isRest && next ? course.modeAt(last.t) : undefined;
  for (const key of keys)
    put(layer, prop, key === last && interpAfter ? { ...key, interp: interpAfter } : key, note);
  if (last.isRest && next?.fx && !next.fx.rest) holdUntil(layer, track, next.t, next.fx);
}

/**
 * Adds a quick effect (ready-made animation) to the layer, and removes the keyframes of earlier effects that it
 * replaces. The user's own keyframes stay. `atPlayhead` is false if the effect belongs to the start or end of the
 * clip.
 */
export function writeTracks(layer: Layer, tracks: readonly Track[], atPlayhead: boolean): void {
  if (!tracks.length) return;
  const side = sideOf(tracks);
  const note = { id: newId("fx"), ...(side && { side }), ...(side && !atPlayhead && { edge: true }) };
  const replaced = replacedEffects(layer, note, tracks);
  for (const { prop, keys } of tracks) {
    const [from, to] = [keys[0]!.t - MAX_TIME_ERROR, keys.at(-1)!.t + MAX_TIME_ERROR];
    removeEffectKeys(layer, prop, ({ t }) => t >= from && t <= to, true);
  }
  for (const prop of Object.keys(layer.keys)) removeEffectKeys(layer, prop, ({ fx }) => replaced.has(fx!.id));
  for (const track of tracks) write(layer, track, note);
}
