import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { commitWorks } from "../../../../model/history/api";
import { pieceAt } from "../../../../model/pieces";
import { Skeleton } from "../../skeleton-api";
import { groupsOf } from "./groups";

const MATRIX_TOLERANCE = 1e-6;

function haveSamePose(one: Layer, other: Layer, t: number): boolean {
  const { world } = Skeleton.solve(other, t);
  return Object.entries(Skeleton.solve(one, t).world).every(([id, frame]) =>
    frame.every((value, i) => Math.abs(value - world[id]![i]!) < MATRIX_TOLERANCE),
  );
}

/**
 * A skeleton may have been cut into several clips. Returns the clip of the skeleton that is shown when `layer`
 * begins, if `layer` is still attached to another clip (`skeletonId`). Returns null if the bones have different poses
 * in the two clips, since the layer would jump.
 */
function laterClip(layer: Layer, skeletonId: string): Layer | null {
  const skeleton = App.getLayer(skeletonId);
  const shown = skeleton && pieceAt(skeleton, layer.start);
  return skeleton && shown !== skeleton && haveSamePose(skeleton, shown!, layer.start) ? shown : null;
}

/**
 * After a skeleton was cut into two clips, pictures that begin during the second clip are attached to that clip. The
 * user can then pose the second clip, and delete the first one.
 */
commitWorks.add({
  id: "skeleton-cut",
  order: 96,
  run() {
    for (const layer of App.project.layers) {
      for (const bound of [layer, ...groupsOf(layer).map(({ store }) => store)]) {
        const part = bound.bone && laterClip(layer, bound.bone.s);
        if (part) bound.bone!.s = part.id;
      }
    }
  },
});
