import { App } from "../core/app";
import { minus, type Pair, plus, transformDirection } from "../core/geometry";
import type { Layer } from "../core/records";
import { Anim } from "./anim/api";
import { reframed } from "./project/api";

const MIN_SHIFT = 1e-9;

/**
 * Moves a layer's anchor point without moving its picture at time `t`. Sets no keyframe. Existing position keyframes
 * are corrected for the layer's rotation and scale at their times, so that the layer keeps its path.
 */
export function moveAnchor(layer: Layer, anchor: Pair, t: number): void {
  const shift = minus(anchor, Anim.valueRaw(layer, "anchor", t) as Pair);
  if (shift.every((value) => Math.abs(value) < MIN_SHIFT)) return;
  const positionShiftAt = (time: number) => transformDirection(App.Renderer.localMatrix(layer, time), shift);
  const shiftNow = positionShiftAt(t);
  const { anchor: anchorKeys = [], pos: positionKeys = [] } = layer.keys;
  const keyShifts = positionKeys.map((key) => positionShiftAt(key.t));
  layer.anchor = plus(layer.anchor, shift);
  for (const key of anchorKeys) key.v = plus(key.v as Pair, shift);
  layer.pos = plus(layer.pos, shiftNow);
  for (const [i, key] of positionKeys.entries()) key.v = plus(key.v as Pair, keyShifts[i]!);
  reframed.each((one) => one.moved?.(layer, shiftNow));
}
