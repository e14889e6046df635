import { angle, at, distance, minus, mulMat, type Pair, pairOf, turnAbout } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { moveAnchor } from "../../../../model/anchor";
import { turnsItself } from "../../../../model/anim/driven";
import { placeAt } from "../../../../model/project/hanging";

/**
 * Moves the layer's anchor to a point of the composition. If the layer's own rotation or scale is animated, the
 * anchor stays where it is.
 */
export function anchorAt(layer: Layer, place: Pair, t: number): void {
  if (!turnsItself(layer)) moveAnchor(layer, pairOf(Renderer.toLocal(layer, t, ...place)), t);
}

/**
 * Returns the two ends of a line through the picture's centre, parallel to its longer side. If the picture is nearly
 * square, the line is vertical. The end near `from` comes first.
 */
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

/**
 * Moves and turns the picture so that it lies along a line of the composition. Returns the picture's length in the
 * composition.
 */
export function layAlong(layer: Layer, from: Pair, to: Pair, t: number): number {
  const axis = axisOf(layer, from, t);
  const world = Renderer.worldMatrix(layer, t);
  const [near, far] = axis.map((end) => at(world, end)) as [Pair, Pair];
  anchorAt(layer, near, t);
  const turn = angle(minus(to, from)) - angle(minus(far, near));
  const turned = mulMat(turnAbout(near, (turn * 180) / Math.PI), world);
  placeAt(layer, mulMat([1, 0, 0, 1, ...minus(from, near)], turned), t);
  return distance(near, far);
}
