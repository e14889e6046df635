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

/**
 * The value that a keyframe takes along when it goes onto a frame nearby, which is `t` among the times of the list:
 * what the property has there. Jumps and both ends keep theirs.
 */
export function valueOnFrame(keys: readonly Keyframe[], index: number, t: number): PropValue {
  const [key, before] = [keys[index]!, keys[index - 1]];
  const isEnd = !before || index === keys.length - 1;
  if (isEnd || isHeld(key) || (t < key.t && isHeld(before))) return key.v;
  return Anim.valueRaw({ keys: { all: keys } } as unknown as Layer, "all", t) ?? key.v;
}

/**
 * Moves keyframes by so many seconds from where they stood. All that moves along with a clip goes through here: it
 * ends on the frames of the composition that plays it (`fps`, the open one's unless given), or a held value would
 * begin a frame late.
 */
export function moveKeys(keys: readonly HeldKey[], seconds: number, fps?: number): void {
  for (const { key, t } of keys) key.t = seconds ? placeOf(key, t + seconds, fps) : t;
}
