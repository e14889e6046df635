import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { type KeyBefore, moveKeys, withTimesBefore } from "../../../model/anim/moving";
import { longestClip } from "../../../model/project/timing";

/**
 * State of a clip at the start of a drag. Each step is computed from this state, so that rounding errors don't add
 * up.
 */
export interface ClipBefore {
  layer: Layer;
  start: number;
  dur: number;
  end: number;
  srcOffset: number;
  fadeIn: number;
  fadeOut: number;
  speed: number;
  /** Length of the media file that the clip plays, in seconds; 0 if the clip can be of any length. */
  length: number;
  /**
   * Maximum duration of the clip in seconds, which depends on its speed. Infinite if the clip can be of any length.
   */
  longest: number;
  keys: KeyBefore[];
}

export function stateOf(layer: Layer): ClipBefore {
  const { start, dur, srcOffset = 0, fadeIn, fadeOut } = layer;
  const keys = Object.values(layer.keys).flat();
  return {
    layer,
    start,
    dur,
    end: start + dur,
    srcOffset,
    fadeIn,
    fadeOut,
    speed: App.clipSpeed(layer),
    length: Number(App.layerType(layer)?.mediaDuration?.(layer)) || 0,
    longest: longestClip(layer),
    keys: withTimesBefore(keys),
  };
}

/** Moves a clip and its keyframes by `dt` seconds. */
export function shift(clip: ClipBefore, dt: number): void {
  clip.layer.start = dt ? util.exactTime(clip.start + dt) : clip.start;
  moveKeys(clip.keys, dt);
}

export function putBack(clip: ClipBefore): void {
  const { start, dur, srcOffset, fadeIn, fadeOut } = clip;
  Object.assign(clip.layer, { start, dur, srcOffset, fadeIn, fadeOut });
  moveKeys(clip.keys, 0);
}
