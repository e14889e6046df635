import { App } from "../../../../core/app";
import { at } from "../../../../core/geometry";
import { Renderer } from "../../../../engine/renderer/api";
import { moveAnchor } from "../../../../model/anchor";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { BONE_BY_ID } from "./tables";

/** Tells which joint represents the position of the whole skeleton. */
export const rooting = {
  rigRoot(skeleton) {
    if (Skeleton.isOn(skeleton, "hips")) return BONE_BY_ID["hips"]!.root;
    return Skeleton.onBones(skeleton).find(({ id }) => !Skeleton.effParent(skeleton, id))?.root ?? null;
  },

  anchorToHip(skeleton, t = App.state.time) {
    const joint = Skeleton.rigRoot(skeleton);
    if (joint) moveAnchor(skeleton, Skeleton.joints(skeleton)[joint]!, t);
  },

  rootWorld(skeleton, t = App.state.time) {
    const joint = Skeleton.rigRoot(skeleton);
    return joint ? at(Renderer.worldMatrix(skeleton, t), Skeleton.joints(skeleton)[joint]!) : null;
  },
} satisfies Partial<SkeletonApi>;
