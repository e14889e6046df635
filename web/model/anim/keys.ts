import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { dragNumber } from "../../ui/drag";
import type { Interpolation } from "../layer";
import { newId } from "../refs";
import { Anim, type AnimApi } from "./api";
import { moveKeys, withTimesBefore } from "./moving";

/**
 * The last drag that has changed a volume during playback, and the time of the keyframe that it sets. Each drag has its
 * own `dragId`.
 */
let volumeDrag = { dragId: 0, t: 0 };

/**
 * Returns the time of the keyframe to set when the user changes a property at time `t`. If the user drags a value
 * during playback, each step of the drag would set another keyframe, so this function pauses the playback. Only while
 * the user drags a volume, the sound goes on; all steps then change the keyframe at which the drag began.
 */
export function keyTime(prop: string, t: number): number {
  const dragId = dragNumber();
  if (dragId && volumeDrag.dragId === dragId) return volumeDrag.t;
  if (!dragId || !App.state.playing) return t;
  if (prop === "volume") {
    volumeDrag = { dragId, t };
    return t;
  }
  App.Engine.pause();
  if (App.state.time !== util.snapTime(t)) App.Engine.seek(t);
  return App.state.time;
}

/** Part of `Anim` that finds, sets and moves keyframes. */
export const keys = {
  hasKeys(layer: Layer, prop: string): boolean {
    return Boolean(layer.keys?.[prop]?.length);
  },

  /**
   * Returns the keyframes in order of time. Called for every value of every frame, so a list that is already sorted
   * is not sorted again.
   */
  sorted(layer: Layer, prop: string): Keyframe[] {
    const list = layer.keys?.[prop] ?? [];
    for (let i = 1; i < list.length; i++) {
      if (list[i]!.t < list[i - 1]!.t) return list.sort((a, b) => a.t - b.t);
    }
    return list;
  },

  interpOf(key: Keyframe): Interpolation {
    return key.interp ?? (key.smooth ? "ease" : "linear");
  },

  setInterp(key: Keyframe, mode: Interpolation): void {
    key.interp = mode;
    key.smooth = mode === "ease";
  },

  keyAt(layer: Layer, prop: string, t: number, eps?: number): Keyframe | null {
    const tolerance = eps ?? util.timeOfFrame(0.5);
    return layer.keys?.[prop]?.find((key) => Math.abs(key.t - t) <= tolerance) ?? null;
  },

  setKey(layer: Layer, prop: string, t: number, v: PropValue): Keyframe {
    // Keyframes are placed on whole frames. Between two frames, a keyframe would take effect late, and move when the
    // file is opened again.
    const time = util.snapTime(t);
    const existing = Anim.keyAt(layer, prop, time);
    if (existing) {
      // The existing keyframe may have been between two frames.
      Object.assign(existing, { t: time, v: Anim._copy(v) });
      return existing;
    }
    const key: Keyframe = { id: newId("k"), t: time, v: Anim._copy(v), smooth: true };
    layer.keys ??= {};
    layer.keys[prop] ??= [];
    layer.keys[prop].push(key);
    Anim.sorted(layer, prop);
    return key;
  },

  removeKey(layer: Layer, prop: string, id: string): boolean {
    const list = layer.keys?.[prop];
    const index = list?.findIndex((key) => key.id === id) ?? -1;
    if (index >= 0) list?.splice(index, 1);
    return index >= 0;
  },

  setValue(layer: Layer, prop: string, v: PropValue, t = App.state.time): void {
    if (Anim.hasKeys(layer, prop) || App.state.autoKey) Anim.setKey(layer, prop, keyTime(prop, t), v);
    else Anim.setStatic(layer, prop, v);
  },

  shiftKeys(layer: Layer, dt: number, fps?: number): void {
    moveKeys(withTimesBefore(Object.values(layer.keys ?? {}).flat()), dt, fps);
  },
} satisfies Partial<AnimApi>;
