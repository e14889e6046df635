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

interface PlannedKey {
  t: number;
  v: PropValue;
  /** Whether the value is the one that the layer has without the effect. */
  isRest: boolean;
  interp?: Interpolation;
}

/**
 * The keyframes that a quick effect (ready-made animation) creates for one property. `course` tells which values the
 * property has without the effect.
 */
interface Track {
  prop: string;
  course: Course;
  /** The keyframes that the effect creates, sorted by time. */
  keys: PlannedKey[];
}

const MAX_TIME_ERROR = 1e-6;

/**
 * If components of `value` are missing, takes them from `cur`, the value that the layer has without the effect. Some
 * properties need all components.
 */
const withAllComponents = (prop: string, value: PropValue, cur: PropValue): PropValue =>
  Array.isArray(value) && Array.isArray(cur) && (Object.hasOwn(DEFORMATIONS, prop) || Anim.PROPS[prop])
    ? cur.map((v, i) => value[i] ?? v)
    : value;

function recipeValue(prop: string, spec: ValueSpec, cur: PropValue, amp: number): PropValue {
  if (!Object.hasOwn(DEFORMATIONS, prop)) return withAllComponents(prop, valueOfSpec(spec, cur, amp), cur);
  // If an effect's description contains no deformation, the layer keeps its own one.
  const isUnchanged = spec === "current" || (Array.isArray(spec) && isSame(spec, 0));
  // Scale the deformation by the effect's intensity `amp`, even if the effect's description doesn't ask for this.
  return isUnchanged ? cur : blend(cur, withAllComponents(prop, valueOfSpec(spec, cur, amp), cur), amp);
}

/**
 * Computes the keyframes that a quick effect (ready-made animation) creates for one property. They start from the
 * value that the layer has without the effect, and return to it. `amp` is the intensity: 1 means 100 %.
 */
export function planTrack(
  layer: Layer,
  prop: string,
  recipe: readonly RecipeKey[],
  timeOf: (at: number) => number,
  amp: number,
): Track {
  const course = ownCourse(layer, prop);
  const keys = recipe.map(({ at, v: spec, interp, smooth }): PlannedKey => {
    const t = timeOf(at);
    const cur = course.at(t);
    const v = recipeValue(prop, spec, cur, amp);
    return { t, v, isRest: isSame(v, cur), interp: interp ?? (smooth === false ? "linear" : undefined) };
  });
  return { prop, course, keys: keys.sort((a, b) => a.t - b.t) };
}

function sideOf(tracks: readonly Track[]): EffectNote["side"] {
  const [begins, ends] = [0, -1].map((i) => tracks.some(({ keys }) => !keys.at(i)!.isRest));
  return begins === ends ? undefined : begins ? "in" : "out";
}

/**
 * A quick effect can let the layer appear or disappear (`side`). A new effect replaces earlier ones that do the same
 * at the same time. At the start or end of the clip (`edge`), it replaces all earlier ones that belong there. Returns
 * the ids of the replaced effects.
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
  // After the effect, the value continues with the same interpolation as without the effect.
  const after = last.isRest && next ? course.modeAt(last.t) : undefined;
  for (const key of keys) put(layer, prop, key === last && after ? { ...key, interp: after } : key, note);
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
