import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { MediaSound } from "./api";

function stateOf(item: MediaItem | null | undefined): string {
  const sound = MediaSound.peaks(item);
  if (!sound) return "wait";
  return "peaks" in sound ? `${sound.n}` : "none";
}

/** Waves are drawn once. After a restart of the graphics process they are blank, and have to count as others. */
let restarts = 0;
App.on("graphics:restored", () => restarts++);

/** Everything that changes how a clip's sound is drawn, apart from place and size, as a text to compare. */
export function soundLooks(layer: Layer, item: MediaItem | null | undefined): string {
  const { srcOffset = 0, reverse, muted, volume, fadeIn, fadeOut, keys, expr } = layer;
  // An expression may look at anything.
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
