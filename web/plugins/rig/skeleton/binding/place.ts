import { angle, at, distance, minus, mulMat, type Pair, pairOf, turnAbout } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { moveAnchor } from "../../../../model/anchor";
import { turnsItself } from "../../../../model/anim/driven";
import { standAt } from "../../../../model/project/hanging";

/** The layer then turns about this point of the composition, unless it has been turning about another one. */
export function anchorAt(layer: Layer, place: Pair, t: number): void {
  if (!turnsItself(layer)) moveAnchor(layer, pairOf(Renderer.toLocal(layer, t, ...place)), t);
}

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
  const axis = axisOf(layer, from, t);
  const world = Renderer.worldMatrix(layer, t);
  const [near, far] = axis.map((end) => at(world, end)) as [Pair, Pair];
  anchorAt(layer, near, t);
  const turn = angle(minus(to, from)) - angle(minus(far, near));
  const turned = mulMat(turnAbout(near, (turn * 180) / Math.PI), world);
  standAt(layer, mulMat([1, 0, 0, 1, ...minus(from, near)], turned), t);
  return distance(near, far);
}
