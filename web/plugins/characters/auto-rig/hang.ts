import { at, invMat, mulMat, type Pair } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { placement } from "../../../model/project/parenting";
import { Tracks } from "../../../model/tracks/api";

/** Smaller differences are the rounding of the matrices. */
const SAME = 1e-3;

type Change<T> = (value: T) => T;

/** The value without keyframes and every keyframe. */
function changeAll(layer: Layer, prop: "pos" | "scale", change: Change<Pair>): void {
  layer[prop] = change(layer[prop]);
  for (const key of layer.keys[prop] ?? []) key.v = change(key.v as Pair);
}

/**
 * Hangs the layer on another one, or on nothing, and leaves its picture where it is. An animated layer takes all its
 * keyframes along, so that it goes on moving as before.
 */
export function hang(layer: Layer, parent: Layer | null, t: number): void {
  const { parentMatrix, localMatrix } = Renderer;
  const old = parentMatrix(layer, t);
  const own = localMatrix(layer, t);
  layer.parent = parent?.id ?? null;
  const frame = mulMat(invMat(parentMatrix(layer, t)), old);
  const target = placement(layer, t, mulMat(frame, own));
  if (!target) return;
  const [sx, sy] = Anim.valueRaw(layer, "scale", t) as Pair;
  const [tx, ty] = target.scale as Pair;
  const turn = (target.rotation as number) - (Anim.valueRaw(layer, "rotation", t) as number);
  changeAll(layer, "pos", (value) => at(frame, value));
  changeAll(layer, "scale", ([x, y]) => [x * (tx / (sx || 1)), y * (ty / (sy || 1))]);
  layer.rotation += turn;
  for (const key of layer.keys["rotation"] ?? []) key.v = (key.v as number) + turn;
}

const PLACE = ["pos", "scale", "rotation", "anchor"];

/**
 * Hangs a layer that lies on a part on it. Who has animated both has made them move together: what would no longer move
 * as it did stays as it is.
 */
export function hangAlong(layer: Layer, parent: Layer, t: number): void {
  const times = [t, ...PLACE.flatMap((prop) => (layer.keys[prop] ?? []).map((key) => key.t))];
  const places = () => times.flatMap((time) => Renderer.worldMatrix(layer, time));
  const { parent: none, pos, scale, rotation, keys } = layer;
  const own = util.clone({ parent: none, pos, scale, rotation, keys });
  const before = places();
  hang(layer, parent, t);
  const stays = places().every((value, i) => Math.abs(value - before[i]!) < SAME);
  if (!stays) Object.assign(layer, own);
}

/** Parents may be a row's: its other clips are freed as well. */
export function free(layer: Layer, t: number): void {
  if (layer.row && Tracks.meta(layer.row)?.parent) Tracks.setRowParent(layer.row, null, true);
  else if (layer.parent) hang(layer, null, t);
}
