/** Copies a layer's animated position, scale and rotation to a layer that replaces it, or removes this animation. */

import { App } from "../../core/app";
import type { Pair } from "../../core/geometry";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import { util } from "../../core/util";
import { moveAnchor } from "../anchor";
import { Anim } from "../anim/api";
import { isDriven } from "../anim/driven";
import { newId } from "../refs";
import { reframed } from "./api";
import { MOVING_PROPS } from "./parents-motion";
import { PLACE } from "./standing";

export const isMovedItself = (layer: Layer): boolean =>
  MOVING_PROPS.some((prop) => layer.keys[prop]?.length) || isDriven(layer, MOVING_PROPS);

const mapNumbers = (value: PropValue, change: (one: number, i: number) => number): PropValue =>
  Array.isArray(value) ? value.map(change) : change(value, 0);

/**
 * Converts keyframes of a replaced layer for the new layer. Positions and rotations are shifted by the difference of
 * the two layers' values, scales are multiplied by their ratio.
 */
function convertedKeys(
  prop: string,
  keys: readonly Keyframe[],
  oldValue: PropValue,
  newValue: PropValue,
): Keyframe[] {
  const [from, to] = [[oldValue].flat(), [newValue].flat()];
  const grows = prop === "scale";
  const factors = to.map((one, i) => one / (from[i] || 1));
  const converted = keys.map((key) => ({
    ...util.clone(key),
    v: mapNumbers(key.v, (one, i) => (grows ? one * factors[i]! : one + to[i]! - from[i]!)),
  }));
  if (grows) reframed.each((one) => one.grew?.(converted, factors));
  return converted;
}

/** Moves the layer's pivot to a point of the composition, without moving its picture at time `t`. */
export function turnAbout(layer: Layer, point: Readonly<Pair>, t: number): void {
  const { x, y } = App.Renderer.toLocal(layer, t, ...point);
  moveAnchor(layer, [x, y], t);
}

/**
 * Copies the animation of `from` to the layer `to`, which has replaced it at time `t`. Both must turn about the same
 * point.
 */
export function copyMovements(from: Readonly<Layer>, to: Layer, t: number): void {
  const taken = PLACE.flatMap((prop) => {
    const keys = from.keys[prop] ?? [];
    if (!keys.length) return [];
    const converted = convertedKeys(prop, keys, Anim.valueRaw(from, prop, t)!, to[prop]);
    to.keys[prop] = converted.map((key) => ({ ...key, id: newId("k") }));
    return [{ from, prop, own: prop, keys: converted }];
  });
  reframed.each((one) => one.gotKeys?.(to, taken));
}

/**
 * Removes the layer's own animation and keeps its pose at the time `t`. Does nothing if the layer's pivot (`anchor`)
 * is animated.
 */
export function removeMovements(layer: Layer, t: number): void {
  for (const prop of layer.keys["anchor"]?.length ? [] : PLACE) {
    if (!layer.keys[prop]?.length) continue;
    Anim.setStatic(layer, prop, Anim.valueRaw(layer, prop, t)!);
    layer.keys[prop] = [];
  }
}
