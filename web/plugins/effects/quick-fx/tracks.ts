import type { Layer, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim, type EffectNote } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { newId } from "../../../model/refs";
import type { RecipeKey, ValueSpec } from "../quick-fx-api";
import {
  type Course,
  DEFORMATIONS,
  isSame,
  isUserKeyframe,
  ownCourse,
  ownValueNote,
  removeEffectKeys,
  withoutEffect,
} from "./course";
import { blend, valueOfSpec } from "./recipe";

interface PlannedKey {
  t: number;
  v: PropValue;
  /** Whether the layer has its own value at this keyframe, as without the effect. */
  isRest: boolean;
  interp?: Interpolation;
}

/** The keyframes of an effect on one property. */
interface Track {
  prop: string;
  course: Course;
  /** The keyframes that the effect creates, sorted by time. */
  keys: PlannedKey[];
}

const MAX_TIME_ERROR = 1e-6;

/**
 * Takes components that are missing in `value` from the layer's own value `cur`, since some properties need all
 * components.
 */
const withAllComponents = (prop: string, value: PropValue, cur: PropValue): PropValue =>
  Array.isArray(value) && Array.isArray(cur) && (Object.hasOwn(DEFORMATIONS, prop) || Anim.PROPS[prop])
    ? cur.map((v, i) => value[i] ?? v)
    : value;

function recipeValue(prop: string, spec: ValueSpec, cur: PropValue, amp: number): PropValue {
  if (!Object.hasOwn(DEFORMATIONS, prop)) return withAllComponents(prop, valueOfSpec(spec, cur, amp), cur);
  // In a recipe, "flat" means no deformation by the effect. The layer's own deformation is kept.
  const isFlat = spec === "current" || (Array.isArray(spec) && isSame(spec, 0));
  // Deformations are always scaled by the intensity, whatever the recipe says.
  return isFlat ? cur : blend(cur, withAllComponents(prop, valueOfSpec(spec, cur, amp), cur), amp);
}

/**
 * Computes the keyframes that a quick effect creates for one property. They start from the layer's own value and
 * return to it. `amp` is the intensity: 1 means 100 %.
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
 * Returns the ids of existing effects that a new entrance or exit effect replaces: the ones that also let the layer
 * appear or disappear at the same time. A clip has only one such effect at its very beginning and one at its end,
 * even if the clip has become longer since.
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
  const own = here && isUserKeyframe(here) ? ownValueNote(withoutEffect(here), v) : null;
  const key = Anim.setKey(layer, prop, t, v);
  if (interp) Anim.setInterp(key, interp);
  key.fx = { ...note, ...(isRest && { rest: true }), ...(own && { own }) };
}

/**
 * Adds a keyframe that holds the layer's own value until the effect begins. Otherwise the value would already change
 * from the previous keyframe on.
 */
function holdUntil(layer: Layer, { prop, course }: Track, end: number, note: EffectNote): void {
  const t = util.snapTime(end - util.timeOfFrame(1));
  const isFirst = !Anim.sorted(layer, prop).some((key) => key.t < end - MAX_TIME_ERROR);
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
 * Adds a quick effect to the layer. Keyframes of older effects are removed from the time span and the properties that
 * the new effect uses. The user's own keyframes stay.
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
