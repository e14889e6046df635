import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { along, at, minus, type Pair, plus } from "../geometry";
import { BY } from "./tables";

const SAME = 1e-9;

function shift(layer: Layer, prop: "anchor" | "pos", by: Pair): void {
  layer[prop] = plus(layer[prop], by);
  for (const key of layer.keys[prop] ?? []) key.v = plus(key.v as Pair, by);
}

/** Moves a layer's anchor and leaves its picture where it is. Keyframes shift as this time demands. */
export function setAnchorKeep(layer: Layer, anchor: Pair, t: number): void {
  const by = minus(anchor, Anim.valueRaw(layer, "anchor", t) as Pair);
  if (by.every((value) => Math.abs(value) < SAME)) return;
  const moved = along(Renderer.localMatrix(layer, t), by);
  shift(layer, "anchor", by);
  shift(layer, "pos", moved);
}

/** The joint that stands for the whole figure. */
export const rooting = {
  rigRoot(s) {
    if (Skeleton.isOn(s, "hips")) return BY["hips"]!.root;
    return Skeleton.onBones(s).find(({ id }) => !Skeleton.effParent(s, id))?.root ?? null;
  },

  anchorToHip(s, t = App.state.time) {
    const joint = Skeleton.rigRoot(s);
    if (joint) setAnchorKeep(s, Skeleton.joints(s)[joint]!, t);
  },

  rootWorld(s, t = App.state.time) {
    const joint = Skeleton.rigRoot(s);
    return joint ? at(Renderer.worldMatrix(s, t), Skeleton.joints(s)[joint]!) : null;
  },
} satisfies Partial<SkeletonApi>;
