import { overlayPainters } from "../../../../panels/viewer/api";
import { Skeleton } from "../../skeleton-api";
import { toolKind } from "../editing/selection";
import { chosenSkel } from "../figure/find";
import { BONE_BY_ID } from "../figure/tables";
import { besidePointer } from "./draw";

/**
 * If a bone is selected while the user draws, the bone's name is shown beside the pointer, because the new drawing
 * will be attached to this bone.
 */
overlayPainters.add({
  id: "skeleton-taker",
  order: 130,
  draw(ctx, viewer) {
    const bone = BONE_BY_ID[Skeleton.sel.bones[0] ?? ""];
    if (bone && toolKind() && chosenSkel() && !viewer.toolActive()) {
      besidePointer(ctx, viewer, `Gắn vào: ${bone.label}`);
    }
  },
});
