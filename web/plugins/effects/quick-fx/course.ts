import type { Keyframe, Layer, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { reframed } from "../../../model/project/api";
import { distanceThrough, PLACE } from "../../../model/project/standing";
import { componentOf, mapComponents } from "./recipe";

/** The values that a property has over time if all quick effects are ignored. */
export interface Course {
  at(t: number): PropValue;
  /** Returns the interpolation after this time, or undefined if no other keyframe follows. */
  modeAt(t: number): Interpolation | undefined;
}

/**
 * Properties that deform the layer, with the number of their values. All values are 0 if the layer isn't deformed.
 */
export const DEFORMATIONS: Record<string, number> = { distort: 8, warp: 18 };

const MAX_TIME_ERROR = 1e-6;

const neutral = (prop: string): PropValue =>
  Anim.PROPS[prop]?.def ?? (DEFORMATIONS[prop] ? Array<number>(DEFORMATIONS[prop]).fill(0) : 0);

export const isSame = (a: PropValue, b: PropValue): boolean =>
  [a].flat().every((v, i) => Math.abs(v - componentOf(b, i)) < MAX_TIME_ERROR);

/** Whether the keyframe belongs to the user. This includes keyframes whose value is replaced by an effect for now. */
export const isUserKeyframe = ({ fx }: Keyframe): boolean => !fx || Boolean(fx.own);

/**
 * Returns the user's keyframe as it was before an effect replaced its value. `by` is the difference between both
 * values.
 */
export function withoutEffect({ fx, ...key }: Keyframe): Keyframe {
  if (!fx?.own) return key;
  const { by, interp } = fx.own;
  const own = { ...key, v: mapComponents(key.v, (v, i) => v + componentOf(by, i)) };
  Anim.setInterp(own, interp);
  return own;
}

/**
 * Returns what an effect stores about a user's keyframe when it replaces the value by `v`: the difference between
 * both values (`by`), and the interpolation.
 */
export const ownValueNote = (own: Keyframe, v: PropValue) => ({
  by: mapComponents(own.v, (was, i) => was - componentOf(v, i)),
  interp: Anim.interpOf(own),
});

function courseThrough(layer: Layer, prop: string, keys: Keyframe[]): Course {
  const bare = { ...layer, keys: { [prop]: keys } };
  return {
    at: (t) => Anim.valueRaw(bare, prop, t) ?? neutral(prop),
    modeAt(t) {
      const own = keys.filter(({ fx }) => !fx);
      const i = own.findLastIndex((key) => key.t <= t + MAX_TIME_ERROR);
      return own[i + 1] && own[i] && Anim.interpOf(own[i]);
    },
  };
}

/**
 * Returns keyframes that quick effects created, but that must stay when the effect is removed. They store the layer's
 * own value at a time for which the user's keyframes alone would result in another value.
 *
 * Such keyframes exist if the user added other keyframes later, or if the layer had no keyframes and was changed
 * since.
 */
function keysWithOwnValues(layer: Layer, prop: string): Set<Keyframe> {
  const keys = Anim.sorted(layer, prop);
  const { at } = courseThrough(layer, prop, keys.filter(isUserKeyframe).map(withoutEffect));
  return new Set(keys.filter((key) => !isUserKeyframe(key) && key.fx!.rest && !isSame(at(key.t), key.v)));
}

export function ownCourse(layer: Layer, prop: string): Course {
  const keptKeys = keysWithOwnValues(layer, prop);
  const keys = Anim.sorted(layer, prop).filter((key) => isUserKeyframe(key) || keptKeys.has(key));
  return courseThrough(
    layer,
    prop,
    keys.map((key) => (isUserKeyframe(key) ? withoutEffect(key) : key)),
  );
}

/**
 * Removes keyframes that quick effects created, and restores the user's keyframes and the layer's own values. Set
 * `pinned` if a new effect replaces the removed one and preserves these values itself.
 */
export function removeEffectKeys(
  layer: Layer,
  prop: string,
  isGone: (key: Keyframe) => boolean,
  pinned = false,
): void {
  const keys = Anim.sorted(layer, prop);
  if (!keys.some((key) => key.fx && isGone(key))) return;
  const rest = keys.findLast(({ fx }) => fx?.rest);
  if (rest && !keys.some(isUserKeyframe)) Anim.setStatic(layer, prop, rest.v);
  const keptKeys = pinned ? new Set() : keysWithOwnValues(layer, prop);
  layer.keys[prop] = keys.flatMap((key) => {
    if (!key.fx || !isGone(key)) return [key];
    return isUserKeyframe(key) || keptKeys.has(key) ? [withoutEffect(key)] : [];
  });
}

// Effects remember how far they have moved the user's keyframes. When the layer gets another parent, these distances
// must be converted.
reframed.add({
  id: "quick-fx",
  run({ keys }, frame) {
    for (const prop of PLACE)
      for (const key of keys[prop] ?? []) {
        const own = key.fx?.own;
        if (own) key.fx = { ...key.fx!, own: { ...own, by: distanceThrough(frame, prop, own.by) } };
      }
  },
});
