import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { MediaSound } from "./api";

function stateOf(item: MediaItem | null | undefined): string {
  const sound = MediaSound.peaks(item);
  if (!sound) return "wait";
  return "peaks" in sound ? `${sound.n}` : "none";
}

/**
 * Counts the events after which all waveforms must be drawn again: they are blank after a restart of the browser's
 * graphics process, and have the wrong colours after a change of the theme. The number is part of each waveform's key.
 */
let redraws = 0;
for (const event of ["graphics:restored", "theme:changed"] as const) App.on(event, () => redraws++);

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
  return JSON.stringify([item?.id, item?.url, stateOf(item), own, redraws]);
}
