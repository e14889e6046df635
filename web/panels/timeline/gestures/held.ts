import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { type HeldKey, held, moveKeys } from "../../../model/anim/moving";
import { longestClip } from "../../../model/project/timing";

/** A clip as it stood at the press. Every step of a drag is computed from here, so that nothing adds up. */
export interface HeldClip {
  layer: Layer;
  start: number;
  dur: number;
  end: number;
  srcOffset: number;
  fadeIn: number;
  fadeOut: number;
  speed: number;
  /** How much its medium holds, in seconds of the medium; 0 where there is no such limit. */
  length: number;
  longest: number;
  keys: HeldKey[];
}

export function hold(layer: Layer): HeldClip {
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
    keys: held(keys),
  };
}

/** Moves a clip with everything in it. */
export function shift(clip: HeldClip, dt: number): void {
  clip.layer.start = dt ? util.exactTime(clip.start + dt) : clip.start;
  moveKeys(clip.keys, dt);
}

export function putBack(clip: HeldClip): void {
  const { start, dur, srcOffset, fadeIn, fadeOut } = clip;
  Object.assign(clip.layer, { start, dur, srcOffset, fadeIn, fadeOut });
  moveKeys(clip.keys, 0);
}
