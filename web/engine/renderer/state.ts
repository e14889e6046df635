import { App } from "../../core/app";
import type { LayerState } from "../../core/defs";
import type { Layer, LayerSize } from "../../core/records";
import { stateModifiers } from "../../core/registry";
import { util } from "../../core/util";
import { Anim } from "../../model/anim/api";
import { isShown } from "../../model/moment";
import { Renderer, type RendererApi } from "./api";
import { reportOnce } from "./report";

const clamp01 = (v: number) => util.clamp(v, 0, 1);

/**
 * Returns the strength of a layer at time `t` during its fade-in and fade-out, from 0 to 1. Applies to picture and
 * sound.
 */
export function fadeAt({ start, dur, fadeIn, fadeOut }: Layer, t: number): number {
  const left = start + dur - t;
  let fade = 1;
  if (fadeIn > 0 && t - start < fadeIn) fade = Math.min(fade, (t - start) / fadeIn);
  if (fadeOut > 0 && left < fadeOut) fade = Math.min(fade, left / fadeOut);
  return clamp01(fade);
}

/**
 * Returns the two values of a property at time `t`, in a new array, because other modules modify the result. Damaged
 * keyframes may contain invalid values.
 */
function pair(layer: Layer, prop: string, t: number): [number, number] {
  const value = Anim.value(layer, prop, t);
  return Array.isArray(value) ? [value[0]!, value[1]!] : [0, 0];
}

/** Computes the state of a layer at a given time. */
export const states = {
  isActive: isShown,

  layerState(layer: Layer, t: number): LayerState {
    const fade = fadeAt(layer, t);
    const state: LayerState = {
      anchor: pair(layer, "anchor", t),
      pos: pair(layer, "pos", t),
      scale: pair(layer, "scale", t),
      rot: Anim.value(layer, "rotation", t) as number,
      opacity: clamp01((Anim.value(layer, "opacity", t) as number) / 100) * fade,
      fade,
    };
    for (const { id, run } of stateModifiers.sorted()) {
      try {
        run(layer, t, state);
      } catch (error) {
        reportOnce(`modifier:${id}`, `Lỗi ở bộ biến đổi trạng thái ${id}:`, error);
      }
    }
    state.opacity = clamp01(state.opacity);
    return state;
  },

  layerSize(layer: Layer, t: number = App.state.time): LayerSize {
    return App.layerType(layer)?.getSize?.(layer, t) ?? { w: 0, h: 0 };
  },

  layerOff(layer: Layer): [number, number] {
    if (App.layerType(layer)?.originAtCenter === false) return [0, 0];
    const { frame } = layer.rt;
    if (frame) return [frame.w / 2 - (frame.cx ?? 0), frame.h / 2 - (frame.cy ?? 0)];
    const { w, h } = Renderer.layerSize(layer);
    return [w / 2, h / 2];
  },
} satisfies Partial<RendererApi>;
