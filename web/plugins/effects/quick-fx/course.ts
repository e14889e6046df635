import type { Keyframe, Layer, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { reframed } from "../../../model/project/api";
import { distanceThrough, PLACE } from "../../../model/project/standing";
import { each, entry } from "./recipe";

/** How a property runs without the quick effects on it. */
export interface Course {
  at(t: number): PropValue;
  /** The mode in which it goes on from there; undefined where no other keyframe follows. */
  modeAt(t: number): Interpolation | undefined;
}

/** Their values say how far the layer is from flat. */
export const SHAPES: Record<string, number> = { distort: 8, warp: 18 };

const NEAR = 1e-6;

const neutral = (prop: string): PropValue =>
  Anim.PROPS[prop]?.def ?? (SHAPES[prop] ? Array<number>(SHAPES[prop]).fill(0) : 0);

export const isSame = (a: PropValue, b: PropValue): boolean =>
  [a].flat().every((v, i) => Math.abs(v - entry(b, i)) < NEAR);

/** The user's keyframes, also those in whose place an effect has put its own. */
export const isOwn = ({ fx }: Keyframe): boolean => !fx || Boolean(fx.own);

/** The keyframe as it was before an effect took it. */
export function freed({ fx, ...key }: Keyframe): Keyframe {
  if (!fx?.own) return key;
  const { by, interp } = fx.own;
  const own = { ...key, v: each(key.v, (v, i) => v + entry(by, i)) };
  Anim.setInterp(own, interp);
  return own;
}

/** What an effect notes of the user's keyframe in whose place it puts the value. */
export const noteOf = (own: Keyframe, v: PropValue) => ({
  by: each(own.v, (was, i) => was - entry(v, i)),
  interp: Anim.interpOf(own),
});

function along(layer: Layer, prop: string, keys: Keyframe[]): Course {
  const bare = { ...layer, keys: { [prop]: keys } };
  return {
    at: (t) => Anim.valueRaw(bare, prop, t) ?? neutral(prop),
    modeAt(t) {
      const own = keys.filter(({ fx }) => !fx);
      const i = own.findLastIndex((key) => key.t <= t + NEAR);
      return own[i + 1] && own[i] && Anim.interpOf(own[i]);
    },
  };
}

/**
 * The keyframes of effects where the layer is as it is by itself, and the user's don't tell that: they were set later,
 * or the layer had none and was changed since.
 */
function telling(layer: Layer, prop: string): Set<Keyframe> {
  const keys = Anim.sorted(layer, prop);
  const { at } = along(layer, prop, keys.filter(isOwn).map(freed));
  return new Set(keys.filter((key) => !isOwn(key) && key.fx!.rest && !isSame(at(key.t), key.v)));
}

export function ownCourse(layer: Layer, prop: string): Course {
  const tells = telling(layer, prop);
  const keys = Anim.sorted(layer, prop).filter((key) => isOwn(key) || tells.has(key));
  return along(
    layer,
    prop,
    keys.map((key) => (isOwn(key) ? freed(key) : key)),
  );
}

/**
 * Takes keyframes of effects away. The user's come back, and so does what the layer was beside them; `pinned`: an effect
 * that takes their place holds that by itself.
 */
export function takeAway(
  layer: Layer,
  prop: string,
  isGone: (key: Keyframe) => boolean,
  pinned = false,
): void {
  const keys = Anim.sorted(layer, prop);
  if (!keys.some((key) => key.fx && isGone(key))) return;
  const rest = keys.findLast(({ fx }) => fx?.rest);
  if (rest && !keys.some(isOwn)) Anim.setStatic(layer, prop, rest.v);
  const tells = pinned ? new Set() : telling(layer, prop);
  layer.keys[prop] = keys.flatMap((key) => {
    if (!key.fx || !isGone(key)) return [key];
    return isOwn(key) || tells.has(key) ? [freed(key)] : [];
  });
}

// How far the user's keyframes are from those in their place counts from what the layer hangs on.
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
