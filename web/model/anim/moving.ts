import type { Keyframe } from "../../core/records";
import { util } from "../../core/util";

/** A keyframe and where it stood when an edit began. */
export interface HeldKey {
  key: Keyframe;
  t: number;
}

export const held = (keys: readonly Keyframe[]): HeldKey[] => keys.map((key) => ({ key, t: key.t }));

/**
 * Moves keyframes by so many seconds from where they stood. All that moves along with a clip goes through here: it
 * ends on the frames of the composition that plays it (`fps`, the open one's unless given), or a held value would
 * begin a frame late.
 */
export function moveKeys(keys: readonly HeldKey[], seconds: number, fps?: number): void {
  for (const { key, t } of keys) key.t = seconds ? util.snapTime(t + seconds, fps) : t;
}
