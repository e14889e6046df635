import { minus, type Pair } from "../../../../core/geometry";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import { Anim } from "../../../../model/anim/api";
import { documentUpgrades } from "../../../../model/project/api";
import { Skeleton } from "../../skeleton-api";
import { isBend } from "./carry";
import { findSkel, isSkel } from "./find";

const MAX_ANCHOR_DISTANCE = 0.5;

/**
 * Older files don't store the position that the skeleton had when a picture was attached. The position at time 0 is
 * used instead.
 */
function addStartMatrix(layer: Layer): void {
  const { bone } = layer;
  const known = bone?.sw0?.length === 6 && bone.sw0.every(Number.isFinite);
  const skeleton = isBend(bone) && !known ? findSkel(bone!.s) : null;
  if (skeleton) bone!.sw0 = Renderer.worldMatrix(skeleton, 0);
}

function settleAnchor(skeleton: Layer): void {
  const joint = Skeleton.rigRoot(skeleton);
  if (!joint) return;
  const off = minus(Anim.valueRaw(skeleton, "anchor", 0) as Pair, Skeleton.joints(skeleton)[joint]!);
  if (off.some((value) => Math.abs(value) > MAX_ANCHOR_DISTANCE)) Skeleton.anchorToHip(skeleton, 0);
}

/**
 * Adds data that older files lack to attached pictures, and moves misplaced anchor points of skeletons to the hip.
 * Layers only find skeletons of the composition that is open in the renderer, so `Renderer.within` opens each
 * composition.
 */
documentUpgrades.add({
  id: "skeleton",
  run(comps) {
    for (const cur of comps) {
      Renderer.within({ cur }, () => {
        cur.layers.forEach(addStartMatrix);
        cur.layers.filter(isSkel).forEach(settleAnchor);
      });
    }
  },
});
