import { App } from "../../../../core/app";
import { at } from "../../../../core/geometry";
import { Renderer } from "../../../../engine/renderer/api";
import { moveAnchor } from "../../../../model/anchor";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { BY } from "./tables";

/** Tells which joint represents the position of the whole skeleton. */
export const rooting = {
  rigRoot(s) {
    if (Skeleton.isOn(s, "hips")) return BY["hips"]!.root;
    return Skeleton.onBones(s).find(({ id }) => !Skeleton.effParent(s, id))?.root ?? null;
  },

  anchorToHip(s, t = App.state.time) {
    const joint = Skeleton.rigRoot(s);
    if (joint) moveAnchor(s, Skeleton.joints(s)[joint]!, t);
  },

  rootWorld(s, t = App.state.time) {
    const joint = Skeleton.rigRoot(s);
    return joint ? at(Renderer.worldMatrix(s, t), Skeleton.joints(s)[joint]!) : null;
  },
} satisfies Partial<SkeletonApi>;
