import { App } from "../core/app";
import { along, minus, type Pair, plus } from "../core/geometry";
import type { Layer } from "../core/records";
import { Anim } from "./anim/api";

const SAME = 1e-9;

function shift(layer: Layer, prop: "anchor" | "pos", by: Pair): void {
  layer[prop] = plus(layer[prop], by);
  for (const key of layer.keys[prop] ?? []) key.v = plus(key.v as Pair, by);
}

/**
 * Moves a layer's anchor and leaves its picture where it is. No key is set: the ones that are there shift as this time
 * demands.
 */
export function moveAnchor(layer: Layer, anchor: Pair, t: number): void {
  const by = minus(anchor, Anim.valueRaw(layer, "anchor", t) as Pair);
  if (by.every((value) => Math.abs(value) < SAME)) return;
  const moved = along(App.Renderer.localMatrix(layer, t), by);
  shift(layer, "anchor", by);
  shift(layer, "pos", moved);
}
