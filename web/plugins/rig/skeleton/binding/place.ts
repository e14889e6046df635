import { angle, at, distance, invMat, minus, mulMat, type Pair, pairOf } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { moveAnchor } from "../../../../model/anchor";
import { Anim } from "../../../../model/anim/api";
import { Project } from "../../../../model/project/api";
import { placement } from "../../../../model/project/parenting";
import { Tracks } from "../../../../model/tracks/api";

/** Gives the layer the values with which it stands at `world`, whatever it hangs on now. */
export function keepWorld(layer: Layer, world: Matrix, t: number): void {
  const local = mulMat(invMat(Renderer.parentMatrix(layer, t)), world);
  const values = placement(layer, t, local);
  for (const [prop, value] of Object.entries(values ?? {})) Anim.setValue(layer, prop, value, t);
}

/** Parents are a row's: its other clips are freed as well, and stay where they are. */
export function freeFromParent(layer: Layer): void {
  if (layer.row && Tracks.meta(layer.row)?.parent) Tracks.setRowParent(layer.row, null, true);
  else if (layer.parent) Project.setParent(layer, null, true);
}

const localOf = (layer: Layer, [x, y]: Pair, t: number): Pair => pairOf(Renderer.toLocal(layer, t, x, y));

/** The layer then turns about this point of the composition. */
export const anchorAt = (layer: Layer, place: Pair, t: number): void =>
  moveAnchor(layer, localOf(layer, place, t), t);

/** The ends of the picture's longer middle line, the one near `from` first. */
function axisOf(layer: Layer, from: Pair, t: number): [Pair, Pair] {
  const { w, h, cx = 0, cy = 0 } = Renderer.layerSize(layer, t);
  const half: Pair = h >= 0.8 * w ? [0, h / 2] : [w / 2, 0];
  const ends: [Pair, Pair] = [
    [cx - half[0], cy - half[1]],
    [cx + half[0], cy + half[1]],
  ];
  const world = Renderer.worldMatrix(layer, t);
  const [first, second] = ends.map((end) => distance(at(world, end), from)) as Pair;
  return second < first ? [ends[1], ends[0]] : ends;
}

/** Lays the picture along a line of the composition, its near end on `from`. Answers the picture's length there. */
export function layAlong(layer: Layer, from: Pair, to: Pair, t: number): number {
  const [near, far] = axisOf(layer, from, t);
  moveAnchor(layer, near, t);
  const local = Renderer.localMatrix(layer, t);
  const inverse = invMat(Renderer.parentMatrix(layer, t));
  const start = at(inverse, from);
  const turn = angle(minus(at(inverse, to), start)) - angle(minus(at(local, far), at(local, near)));
  const degrees = (turn * 180) / Math.PI;
  const rotation = Anim.valueRaw(layer, "rotation", t) as number;
  Anim.setValue(layer, "rotation", rotation + degrees - 360 * Math.round(degrees / 360), t);
  Anim.setValue(layer, "pos", start, t);
  const world = Renderer.worldMatrix(layer, t);
  return distance(at(world, near), at(world, far));
}
