import type { Keyframe, Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "./api";

declare module "../../core/records" {
  interface Keyframe {
    /** Seconds after the beginning of the motion that it belongs to, at the speed in which that was made. */
    mo?: number;
  }
}

/** A keyframe and where it stood when an edit began. */
export interface HeldKey {
  key: Keyframe;
  t: number;
}

export const held = (keys: readonly Keyframe[]): HeldKey[] => keys.map((key) => ({ key, t: key.t }));

const isHeld = (key: Keyframe | undefined): boolean => key !== undefined && Anim.interpOf(key) === "hold";

/**
 * Where a keyframe stands that belongs at a time: on a frame. Motions whose speed can be changed keep the times between
 * frames, on which even movements would judder, but for held values, which would begin a frame late there.
 */
export const placeOf = (key: Keyframe, t: number, fps?: number): number =>
  key.mo === undefined || isHeld(key) ? util.snapTime(t, fps) : util.exactTime(t, fps);

/** Keyframes whose neighbours are so many frames apart stand for a movement; others are poses. */
const DENSE = 5;

const minus = (a: PropValue, b: PropValue): number[] =>
  [a].flat().map((one, i) => one - ([b].flat()[i] ?? 0));

/** The movement goes back there. */
function turns(before: PropValue, here: PropValue, after: PropValue): boolean {
  const next = minus(after, here);
  return minus(here, before).reduce((sum, step, i) => sum + step * next[i]!, 0) < 0;
}

/**
 * The value that a keyframe takes along when it goes onto a frame nearby, which is `t` among the times of the list:
 * what the property has there, or even movements would judder. Poses, jumps and both ends keep theirs. `frame` is the
 * length of a frame in the times of the list.
 */
export function valueOnFrame(keys: readonly Keyframe[], index: number, t: number, frame: number): PropValue {
  const [before, key, after] = [keys[index - 1], keys[index]!, keys[index + 1]];
  const isPassed = before && after && after.t - before.t < DENSE * frame && !turns(before.v, key.v, after.v);
  if (!isPassed || isHeld(key) || (t < key.t && isHeld(before))) return key.v;
  return Anim.valueRaw({ keys: { all: keys } } as unknown as Layer, "all", t) ?? key.v;
}

const ROUNDING = 1e-9;

/** Puts the keyframes of a property on the frames of a composition with that rate. */
export function putOnFrames(keys: readonly Keyframe[], fps: number): void {
  // Nearly all stand there already, and projects have many.
  let before: readonly Keyframe[] | undefined;
  for (const [i, key] of keys.entries()) {
    if (!Number.isFinite(key.t)) continue;
    const t = placeOf(key, key.t, fps);
    if (Math.abs(t - key.t) > ROUNDING) {
      before ??= keys.map((one) => ({ ...one }));
      key.v = Anim._copy(valueOnFrame(before, i, t, 1 / fps));
    }
    key.t = t;
  }
}

/**
 * Moves keyframes by so many seconds from where they stood. All that moves along with a clip goes through here: it
 * ends on the frames of the composition that plays it (`fps`, the open one's unless given), or a held value would
 * begin a frame late.
 */
export function moveKeys(keys: readonly HeldKey[], seconds: number, fps?: number): void {
  for (const { key, t } of keys) key.t = seconds ? placeOf(key, t + seconds, fps) : t;
}
