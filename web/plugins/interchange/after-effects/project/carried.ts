import type { LayerState } from "../../../../core/defs";
import { along, type Pair, pairOf, pointAt } from "../../../../core/geometry";
import type { Layer, Matrix } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { frameSources } from "../../../../model/project/api";

const TURN = 360;

/** Something carries the layer that is no layer there, such as a bone. */
export const isCarried = (layer: Layer): boolean =>
  !Renderer.parentOf(layer, layer.start) &&
  Boolean(frameSources.first((one) => one.matrix(layer, layer.start)));

/** The state in the composition's coordinates of one given in those of a frame, which is not skewed. */
function within(frame: Matrix, state: LayerState): LayerState {
  const [right, down] = [along(frame, [1, 0]), along(frame, [0, 1])];
  const mirrored = right[0] * down[1] - right[1] * down[0] < 0;
  const angle = (Math.atan2(right[1], right[0]) * 180) / Math.PI;
  return {
    ...state,
    pos: pairOf(pointAt(frame, ...state.pos)),
    rot: angle + (mirrored ? -state.rot : state.rot),
    scale: [
      state.scale[0] * Math.hypot(...right),
      state.scale[1] * Math.hypot(...down) * (mirrored ? -1 : 1),
    ] as Pair,
  };
}

/** What carries the layer becomes a part of its own movement, which turns on without jumps. */
export function withCarrier(layer: Layer, states: { t: number; state: LayerState }[]): void {
  let before: number | undefined;
  for (const one of states) {
    one.state = within(Renderer.parentMatrix(layer, one.t), one.state);
    const turns = before === undefined ? 0 : Math.round((before - one.state.rot) / TURN);
    one.state.rot += turns * TURN;
    before = one.state.rot;
  }
}
