import { overlayPainters } from "../../../../panels/viewer/api";
import { Skeleton } from "../../skeleton-api";
import { toolKind } from "../editing/selection";
import { chosenSkel } from "../figure/find";
import { BY } from "../figure/tables";
import { besidePointer } from "./draw";

/** Shows beside the pointer to which bone the next drawing will be attached, even if the skeleton is hidden. */
overlayPainters.add({
  id: "skeleton-taker",
  order: 130,
  draw(ctx, viewer) {
    const bone = BY[Skeleton.sel.bones[0] ?? ""];
    if (bone && toolKind() && chosenSkel() && !viewer.toolActive()) {
      besidePointer(ctx, viewer, `Gắn vào: ${bone.label}`);
    }
  },
});
