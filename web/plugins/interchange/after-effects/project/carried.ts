import type { LayerState } from "../../../../core/defs";
import { along, pairOf, pointAt } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { frameSources } from "../../../../model/project/api";
import { inheritedAt } from "../../../../model/project/inherited";

type Place = Pick<LayerState, "pos" | "scale" | "rot">;

const FULL_TURN = 360;

/** Whether something that isn't a layer moves this layer, for example a bone or the movement of a former parent. */
export const isCarried = (layer: Layer): boolean =>
  Boolean(layer.inherited) ||
  (!Renderer.parentOf(layer, layer.start) &&
    Boolean(frameSources.first((one) => one.matrix(layer, layer.start))));

/** Where that takes the layer, seen from the layer's parent. */
export const carriedTo = (layer: Layer, t: number): Matrix =>
  (Renderer.parentOf(layer, layer.start) && inheritedAt(layer, t)) || Renderer.parentMatrix(layer, t);

/** Converts a layer's position, rotation and scale out of a coordinate frame. The frame must not be skewed. */
function outOf(frame: Matrix, { pos, rot, scale }: Place): Place {
  const [right, down] = [along(frame, [1, 0]), along(frame, [0, 1])];
  const mirrored = right[0] * down[1] - right[1] * down[0] < 0;
  const angle = (Math.atan2(right[1], right[0]) * 180) / Math.PI;
  return {
    pos: pairOf(pointAt(frame, ...pos)),
    rot: angle + (mirrored ? -rot : rot),
    scale: [scale[0] * Math.hypot(...right), scale[1] * Math.hypot(...down) * (mirrored ? -1 : 1)],
  };
}

/**
 * Converts the places of successive frames out of what carries the layer. The rotation continues past 360° without
 * jumps.
 */
export function carried<T extends Place>(places: readonly T[], frameAt: (index: number) => Matrix): T[] {
  let before: number | undefined;
  return places.map((place, i) => {
    const outside = outOf(frameAt(i), place);
    if (before !== undefined) outside.rot += Math.round((before - outside.rot) / FULL_TURN) * FULL_TURN;
    before = outside.rot;
    return { ...place, ...outside };
  });
}
