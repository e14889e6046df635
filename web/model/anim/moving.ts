import type { Keyframe, Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { Anim } from "./api";

declare module "../../core/records" {
  interface Keyframe {
    /**
     * Set for keyframes of a motion, which is a ready-made movement of a character: time in seconds after the start of
     * the motion, at its original speed. Also set if the keyframe was copied without the motion.
     */
    mo?: number;
  }
}

/** A keyframe, and its time before it was moved. */
export interface KeyBefore {
  key: Keyframe;
  t: number;
}

export const withTimesBefore = (keys: readonly Keyframe[]): KeyBefore[] =>
  keys.map((key) => ({ key, t: key.t }));

const hasHoldInterpolation = (key: Keyframe | undefined): boolean =>
  key !== undefined && Anim.interpOf(key) === "hold";

/**
 * Returns the allowed time nearest to `t` for a keyframe, usually a whole frame. Keyframes of ready-made character
 * movements (`mo`) may lie between frames, since rounding would make steady movements judder. But if they have "hold"
 * interpolation, they are rounded too; otherwise their value would appear a frame late.
 */
export const allowedTime = (key: Keyframe, t: number, fps?: number): number =>
  key.mo === undefined || hasHoldInterpolation(key) ? util.snapTime(t, fps) : util.exactTime(t, fps);

/**
 * If the neighbours of a keyframe are less than this many frames apart, it is part of a continuous movement.
 * Otherwise it is a pose.
 */
const MAX_MOVEMENT_FRAMES = 5;

const minus = (a: PropValue, b: PropValue): number[] =>
  [a].flat().map((one, i) => one - ([b].flat()[i] ?? 0));

/** Whether the movement reverses its direction at this value. */
function reversesAt(before: PropValue, here: PropValue, after: PropValue): boolean {
  const next = minus(after, here);
  return minus(here, before).reduce((sum, step, i) => sum + step * next[i]!, 0) < 0;
}

/**
 * Returns the value that a keyframe gets when its time is rounded to the frame at `t`. In the middle of a steady
 * movement, this is the interpolated value at `t`; otherwise the movement would judder. Elsewhere, the keyframe keeps
 * its value.
 *
 * `t`, `frame` (the length of a frame) and the times of the keyframes have the same unit.
 */
export function valueOnFrame(keys: readonly Keyframe[], index: number, t: number, frame: number): PropValue {
  const [before, key, after] = [keys[index - 1], keys[index]!, keys[index + 1]];
  const isInMovement =
    before &&
    after &&
    after.t - before.t < MAX_MOVEMENT_FRAMES * frame &&
    !reversesAt(before.v, key.v, after.v);
  if (!isInMovement || hasHoldInterpolation(key) || (t < key.t && hasHoldInterpolation(before))) return key.v;
  return Anim.valueRaw({ keys: { all: keys } } as unknown as Layer, "all", t) ?? key.v;
}

const ROUNDING = 1e-9;

/** Moves the keyframes of a property to whole frames at this frame rate. */
export function putOnFrames(keys: readonly Keyframe[], fps: number): void {
  // Nearly all keyframes are already on frames, so copy the list only when needed.
  let before: readonly Keyframe[] | undefined;
  for (const [i, key] of keys.entries()) {
    if (!Number.isFinite(key.t)) continue;
    const t = allowedTime(key, key.t, fps);
    if (Math.abs(t - key.t) > ROUNDING) {
      before ??= keys.map((one) => ({ ...one }));
      key.v = Anim._copy(valueOnFrame(before, i, t, 1 / fps));
    }
    key.t = t;
  }
}

/**
 * Moves keyframes by `seconds` from their times at the start of the edit, and rounds them to frames. `fps` is the
 * frame rate of the clip's composition; default: that of the open one. Every edit that moves keyframes together with
 * a clip uses this.
 */
export function moveKeys(keys: readonly KeyBefore[], seconds: number, fps?: number): void {
  for (const { key, t } of keys) key.t = seconds ? allowedTime(key, t + seconds, fps) : t;
}
