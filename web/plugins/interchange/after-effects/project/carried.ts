import type { LayerState } from "../../../../core/defs";
import { pairOf, pointAt, transformDirection } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { frameSources } from "../../../../model/project/api";
import { inheritedAt } from "../../../../model/project/inherited";

type Place = Pick<LayerState, "pos" | "scale" | "rot">;

const FULL_TURN = 360;

/**
 * Whether something other than the parent layer moves this layer, for example a bone. A layer can also keep the
 * movement of a former parent.
 */
export const isCarried = (layer: Layer): boolean =>
  Boolean(layer.inherited) ||
  (!Renderer.parentOf(layer, layer.start) &&
    Boolean(frameSources.first((one) => one.matrix(layer, layer.start))));

/**
 * Returns how a layer is moved by a bone, or by a former parent whose movement it has kept. The movement of its present
 * parent isn't included, because After Effects applies it itself. `Renderer.parentMatrix` includes the present parent,
 * so this function only uses it for layers without one.
 */
export const movementBeyondParent = (layer: Layer, t: number): Matrix =>
  (Renderer.parentOf(layer, layer.start) && inheritedAt(layer, t)) || Renderer.parentMatrix(layer, t);

/**
 * Applies the movement of a bone or a former parent to a layer's position, rotation and scale. `transform`: the
 * movement as a matrix, which must not skew.
 */
function movedBy(transform: Matrix, { pos, rot, scale }: Place): Place {
  const [right, down] = [transformDirection(transform, [1, 0]), transformDirection(transform, [0, 1])];
  const mirrored = right[0] * down[1] - right[1] * down[0] < 0;
  const angle = (Math.atan2(right[1], right[0]) * 180) / Math.PI;
  return {
    pos: pairOf(pointAt(transform, ...pos)),
    rot: angle + (mirrored ? -rot : rot),
    scale: [scale[0] * Math.hypot(...right), scale[1] * Math.hypot(...down) * (mirrored ? -1 : 1)],
  };
}

/**
 * Adds a movement, such as that of a bone, to the layer's position, rotation and scale in successive frames.
 * `movementAt` returns the movement in one frame as a matrix. Rotations continue past 360° without jumps.
 */
export function withMovement<T extends Place>(
  places: readonly T[],
  movementAt: (index: number) => Matrix,
): T[] {
  let before: number | undefined;
  return places.map((place, i) => {
    const outside = movedBy(movementAt(i), place);
    if (before !== undefined) outside.rot += Math.round((before - outside.rot) / FULL_TURN) * FULL_TURN;
    before = outside.rot;
    return { ...place, ...outside };
  });
}
