import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { canSound } from "../../model/layer";
import { Media } from "../media/api";
import { Renderer } from "../renderer/api";
import type { MediaWalkContext } from "./api";

/** A volume that cannot be computed must not silence a clip. */
export const finite = (gain: number): number => (Number.isFinite(gain) ? gain : 1);

/** The linear gain of a layer alone. Every sound of the program gets its volume here. */
export function layerGain(layer: Layer, t: number, active = true): number {
  if (App.Volume) return App.Volume.gainOf(layer, t);
  const volume = Number.isFinite(layer.volume) ? layer.volume : 100;
  return (volume / 100) * (active ? Renderer.layerState(layer, t).fade : 1);
}

/** Whether the layer is heard where it plays forwards: it has a sound, which is switched on. */
export const isHeard = (layer: Layer): boolean =>
  canSound(layer) && !layer.muted && Media.get(layer.data.mediaId)?.audioTrack !== false;

/** The layer's own gain is the same at all times. */
export const steadyGain = ({ keys, expr, fadeIn, fadeOut }: Layer): boolean =>
  !keys.volume?.length && !expr?.volume?.on && !fadeIn && !fadeOut;

export const silent = (layer: Layer, context: Pick<MediaWalkContext, "muted">): boolean =>
  layer.muted || context.muted || Boolean(layer.reverse);

/** The gain with which a clip is heard now, all compositions around it included. */
export function heardGain(layer: Layer, context: MediaWalkContext): number {
  return silent(layer, context) ? 0 : finite(layerGain(layer, context.t) * context.vol);
}
