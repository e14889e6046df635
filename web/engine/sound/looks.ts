import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { MediaSound } from "./api";

function stateOf(item: MediaItem | null | undefined): string {
  const sound = MediaSound.peaks(item);
  if (!sound) return "wait";
  return "peaks" in sound ? `${sound.n}` : "none";
}

/**
 * Number of restarts of the browser's graphics process. Drawn waveforms are blank after a restart. The number is part
 * of each waveform's key, so all waveforms are drawn again.
 */
let restarts = 0;
App.on("graphics:restored", () => restarts++);

/**
 * Returns a text that changes when a clip's waveform must be drawn again. The clip's position and size aren't
 * included.
 */
export function waveformKey(layer: Layer, item: MediaItem | null | undefined): string {
  const { srcOffset = 0, reverse, muted, volume, fadeIn, fadeOut, keys, expr } = layer;
  // An expression may depend on anything in the project, so each edit counts as a change.
  const computed = expr?.volume?.on ? App.state.revision : "";
  const own = [
    srcOffset,
    App.clipSpeed(layer),
    reverse,
    muted,
    volume,
    fadeIn,
    fadeOut,
    keys.volume,
    computed,
  ];
  return JSON.stringify([item?.id, item?.url, stateOf(item), own, restarts]);
}
