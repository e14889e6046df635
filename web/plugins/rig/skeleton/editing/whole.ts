import { App } from "../../../../core/app";
import type { PressOwner, ToolEvent } from "../../../../core/defs";
import { at, invMat, minus, type Pair, plus, transformDirection } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { pointOf, stageOf } from "../guide/places";
import { editDrag } from "./drag";

const MIN_SCALE_FACTOR = 0.05;
const MAX_SCALE_FACTOR = 40;

const pair = (skeleton: Layer, prop: string, t: number): Pair => Anim.valueRaw(skeleton, prop, t) as Pair;

/** Converts a movement from coordinates of the composition to those of the skeleton's parent layer. */
const intoParent = (skeleton: Layer, t: number, movement: Pair): Pair =>
  transformDirection(invMat(Renderer.parentMatrix(skeleton, t)), movement);

export function moveDrag(press: ToolEvent, skeleton: Layer): PressOwner {
  return editDrag(skeleton, "move", "Dời bộ xương", () => {
    const t = App.state.time;
    const start = pair(skeleton, "pos", t);
    return {
      move: ({ x, y }) =>
        Anim.setValue(skeleton, "pos", plus(start, intoParent(skeleton, t, [x - press.x, y - press.y])), t),
    };
  });
}

/** Scales the skeleton about its hip. Dragging a handle away from the hip enlarges the skeleton. */
export function scaleDrag(press: ToolEvent, skeleton: Layer): PressOwner {
  return editDrag(skeleton, "box", "Co giãn cả bộ xương", () => {
    const t = App.state.time;
    Skeleton.anchorToHip(skeleton, t);
    const middle = at(Renderer.worldMatrix(skeleton, t), pointOf(Skeleton.restBox(skeleton)!, 0.5, 0.5));
    const fixed = Skeleton.rootWorld(skeleton, t) ?? middle;
    const center = stageOf(press.viewer, fixed);
    const [mx, my] = minus([press.sx, press.sy], center);
    const length = mx * mx + my * my;
    const [sx, sy] = pair(skeleton, "scale", t);
    return {
      move(event) {
        const [x, y] = minus([event.sx, event.sy], center);
        const k =
          length <= 1e-6 ? 1 : util.clamp((x * mx + y * my) / length, MIN_SCALE_FACTOR, MAX_SCALE_FACTOR);
        Skeleton.setRigScale(skeleton, [sx * k, sy * k], fixed, t);
      },
    };
  });
}

export const scaling = {
  setRigScale(skeleton, scale, fixed, t = App.state.time) {
    Anim.setValue(skeleton, "scale", scale, t);
    const now = Skeleton.rootWorld(skeleton, t);
    const movement: Pair | null = fixed && now && minus(fixed, now);
    if (!movement?.some((value) => Math.abs(value) >= 1e-9)) return;
    Anim.setValue(skeleton, "pos", plus(pair(skeleton, "pos", t), intoParent(skeleton, t, movement)), t);
  },
} satisfies Partial<SkeletonApi>;
