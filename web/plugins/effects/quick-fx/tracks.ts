import type { Layer, PropValue } from "../../../core/records";
import { util } from "../../../core/util";
import { Anim, type EffectNote } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { newId } from "../../../model/refs";
import type { RecipeKey, ValueSpec } from "../quick-fx-api";
import { type Course, freed, isOwn, isSame, noteOf, ownCourse, SHAPES, takeAway } from "./course";
import { blend, resolve } from "./recipe";

interface PlannedKey {
  t: number;
  v: PropValue;
  /** The layer is there as it is without the effect. */
  isRest: boolean;
  interp?: Interpolation;
}

/** What an effect does to one property. */
interface Track {
  prop: string;
  course: Course;
  /** In order. */
  keys: PlannedKey[];
}

const NEAR = 1e-6;

/** Properties of a fixed size need all their numbers; those that a recipe leaves out stay. */
const completed = (prop: string, value: PropValue, cur: PropValue): PropValue =>
  Array.isArray(value) && Array.isArray(cur) && (Object.hasOwn(SHAPES, prop) || Anim.PROPS[prop])
    ? cur.map((v, i) => value[i] ?? v)
    : value;

function meant(prop: string, spec: ValueSpec, cur: PropValue, amp: number): PropValue {
  if (!Object.hasOwn(SHAPES, prop)) return completed(prop, resolve(spec, cur, amp), cur);
  // Flat means that the effect does nothing there: the layer may have a shape of its own.
  const isFlat = spec === "current" || (Array.isArray(spec) && isSame(spec, 0));
  // Shapes are scaled by the intensity, whatever the recipe says.
  return isFlat ? cur : blend(cur, completed(prop, resolve(spec, cur, amp), cur), amp);
}

/** The keyframes of a recipe on a layer, whose own values they start from and come back to. */
export function planned(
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
    const v = meant(prop, spec, cur, amp);
    return { t, v, isRest: isSame(v, cur), interp: interp ?? (smooth === false ? "linear" : undefined) };
  });
  return { prop, course, keys: keys.sort((a, b) => a.t - b.t) };
}

function sideOf(tracks: readonly Track[]): EffectNote["side"] {
  const [begins, ends] = [0, -1].map((i) => tracks.some(({ keys }) => !keys.at(i)!.isRest));
  return begins === ends ? undefined : begins ? "in" : "out";
}

/**
 * The effects that bring the layer in, or take it away, at the same time as this one. Of those for the clip's own
 * beginning or end there is one, also when the clip has become longer since.
 */
function rivals(layer: Layer, { side, edge }: EffectNote, tracks: readonly Track[]): Set<string> {
  const times = tracks.flatMap(({ keys }) => keys.map(({ t }) => t));
  const notes = Object.values(layer.keys).flatMap((keys) =>
    keys.flatMap(({ t, fx }) => (fx ? { t, ...fx } : [])),
  );
  const alike = notes.filter((one) => side && one.side === side);
  const meets = (id: string) => {
    const span = alike.filter((one) => one.id === id).map(({ t }) => t);
    return Math.min(...span) < Math.max(...times) - NEAR && Math.max(...span) > Math.min(...times) + NEAR;
  };
  return new Set(alike.filter((one) => (edge && one.edge) || meets(one.id)).map(({ id }) => id));
}

function put(layer: Layer, prop: string, { t, v, isRest, interp }: PlannedKey, note: EffectNote): void {
  const here = Anim.keyAt(layer, prop, t);
  const own = here && isOwn(here) ? noteOf(freed(here), v) : null;
  const key = Anim.setKey(layer, prop, t, v);
  if (interp) Anim.setInterp(key, interp);
  key.fx = { ...note, ...(isRest && { rest: true }), ...(own && { own }) };
}

/** Up to an effect that jumps off the layer stays as it is, or it would be on its way there since the keyframe before. */
function holdUntil(layer: Layer, { prop, course }: Track, end: number, note: EffectNote): void {
  const t = util.snapTime(end - util.timeOfFrame(1));
  const isFirst = !Anim.sorted(layer, prop).some((key) => key.t < end - NEAR);
  if (isFirst || t < layer.start - NEAR) return;
  put(layer, prop, { t, v: course.at(t), isRest: true, interp: "hold" }, note);
}

function write(layer: Layer, track: Track, note: EffectNote): void {
  const { prop, course, keys } = track;
  const [first, last] = [keys[0]!, keys.at(-1)!];
  if (!first.isRest) holdUntil(layer, track, first.t, note);
  const next = Anim.sorted(layer, prop).find(({ t }) => t > last.t + NEAR);
  // After the effect the layer goes on as it would have without it.
  const after = last.isRest && next ? course.modeAt(last.t) : undefined;
  for (const key of keys) put(layer, prop, key === last && after ? { ...key, interp: after } : key, note);
  if (last.isRest && next?.fx && !next.fx.rest) holdUntil(layer, track, next.t, next.fx);
}

/** Puts an effect on the layer. Within its time it has its properties for itself, but for the user's own keyframes. */
export function writeTracks(layer: Layer, tracks: readonly Track[], atPlayhead: boolean): void {
  if (!tracks.length) return;
  const side = sideOf(tracks);
  const note = { id: newId("fx"), ...(side && { side }), ...(side && !atPlayhead && { edge: true }) };
  const replaced = rivals(layer, note, tracks);
  for (const { prop, keys } of tracks) {
    const [from, to] = [keys[0]!.t - NEAR, keys.at(-1)!.t + NEAR];
    takeAway(layer, prop, ({ t }) => t >= from && t <= to, true);
  }
  for (const prop of Object.keys(layer.keys)) takeAway(layer, prop, ({ fx }) => replaced.has(fx!.id));
  for (const track of tracks) write(layer, track, note);
}
