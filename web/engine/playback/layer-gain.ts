import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { hasSound } from "../../model/layer";
import { Renderer } from "../renderer/api";
import type { MediaWalkContext } from "./api";

/** Returns the gain, or 1 if it isn't a finite number. A wrong value then doesn't silence the clip. */
export const finiteGain = (gain: number): number => (Number.isFinite(gain) ? gain : 1);

/**
 * Returns the volume of a layer at time `t` as a factor; 1 is the original volume. The volumes of compositions that
 * contain the layer aren't included.
 *
 * `App.Volume` computes animated volumes and fades. Without this module, the layer's fixed volume is used, and its
 * fade only if the layer is `active`, which means that it plays at `t`.
 */
export function layerGain(layer: Layer, t: number, active = true): number {
  if (App.Volume) return App.Volume.gainOf(layer, t);
  const volume = Number.isFinite(layer.volume) ? layer.volume : 100;
  return (volume / 100) * (active ? Renderer.layerState(layer, t).fade : 1);
}

/** Whether the layer can be heard when it plays forwards: it has sound and isn't muted. */
export const isHeard = (layer: Layer): boolean => hasSound(layer) && !layer.muted;

/** Whether the layer's own gain is the same at all times. */
export const hasSteadyGain = ({ keys, expr, fadeIn, fadeOut }: Layer): boolean =>
  !keys.volume?.length && !expr?.volume?.on && !fadeIn && !fadeOut;

export const isSilent = (layer: Layer, context: Pick<MediaWalkContext, "muted">): boolean =>
  layer.muted || context.muted || Boolean(layer.reverse);

/** Returns the gain with which a clip is heard now, including the gains of all compositions around it. */
export function heardGain(layer: Layer, context: MediaWalkContext): number {
  return isSilent(layer, context) ? 0 : finiteGain(layerGain(layer, context.t) * context.vol);
}
