import type { Keyframe, Layer, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { reframed } from "../../../model/project/api";
import { distanceThrough, PLACE } from "../../../model/project/standing";
import { componentOf, mapComponents } from "./recipe";

/** The values that a property has over time without quick effects (ready-made animations). */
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

/**
 * Whether the user has set this keyframe. This includes keyframes whose value a quick effect (ready-made animation)
 * has replaced for now.
 */
export const isUserKeyframe = ({ fx }: Keyframe): boolean => !fx || Boolean(fx.own);

/**
 * Returns the user's keyframe as it was before a quick effect (ready-made animation) replaced its value. `by` is the
 * difference between both values.
 */
export function withoutEffect({ fx, ...key }: Keyframe): Keyframe {
  if (!fx?.own) return key;
  const { by, interp } = fx.own;
  const own = { ...key, v: mapComponents(key.v, (v, i) => v + componentOf(by, i)) };
  Anim.setInterp(own, interp);
  return own;
}

/**
 * A quick effect (ready-made animation) may replace the value of a user's keyframe by `v`. Returns what is needed to
 * restore the keyframe later: the difference between both values (`by`), and the interpolation.
 */
export const dataForRestoring = (userKey: Keyframe, v: PropValue) => ({
  by: mapComponents(userKey.v, (was, i) => was - componentOf(v, i)),
  interp: Anim.interpOf(userKey),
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
 * Returns the keyframes that must stay when a quick effect (ready-made animation) is removed.
 *
 * At some of its keyframes (`rest`), the effect doesn't change the layer, so they contain the layer's own value. They
 * must stay if the user's own keyframes don't give the same value at this time.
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
 * Removes quick effects (ready-made animations) from a property: deletes the keyframes for which `isGone` returns
 * true, and restores the user's own keyframes.
 *
 * Keyframes that the layer still needs (see `keysWithOwnValues`) are kept. If `isReplaced` is true, they are deleted
 * too, because a new effect will create them again.
 */
export function removeEffectKeys(
  layer: Layer,
  prop: string,
  isGone: (key: Keyframe) => boolean,
  isReplaced = false,
): void {
  const keys = Anim.sorted(layer, prop);
  if (!keys.some((key) => key.fx && isGone(key))) return;
  const rest = keys.findLast(({ fx }) => fx?.rest);
  if (rest && !keys.some(isUserKeyframe)) Anim.setStatic(layer, prop, rest.v);
  const keptKeys = isReplaced ? new Set() : keysWithOwnValues(layer, prop);
  layer.keys[prop] = keys.flatMap((key) => {
    if (!key.fx || !isGone(key)) return [key];
    return isUserKeyframe(key) || keptKeys.has(key) ? [withoutEffect(key)] : [];
  });
}

// A quick effect (ready-made animation) can change a position that the user has set in a keyframe. To restore the
// user's position later, the keyframe stores the difference between both positions (`fx.own.by`). When the layer gets
// another parent, this difference is converted to the parent's coordinates.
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
