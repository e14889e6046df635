/*
 * Builds the list of bones in the skeleton panel and handles clicks on its rows. A row is computed
 * from the selection, the binding marks and the drawing mode at the time of building and doesn't
 * update itself, so a change becomes visible only when the list is built again.
 */
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { type BoneDef, Skeleton } from "../../skeleton-api";
import { attachInfo } from "../binding/order";
import { toggleBone } from "../editing/selection";
import { chosenBones } from "../figure/find";
import { depthOf } from "../figure/joints";
import { tables } from "../figure/tables";
import { SIGNS } from "../guide/marks";
import { isPickable } from "../guide/places";

const TIP =
  "Bấm: chọn • Ctrl / Shift+bấm: chọn thêm (≥ 2 xương liền nhau = gắn uốn; kéo 1 xương trong nhóm = xoay cả nhóm)";

/**
 * While drawing, a click chooses the bone to draw next. This is tested before `isPickable`,
 * because bones that aren't in use yet must be available for drawing.
 */
function press(skeleton: Layer, { id }: BoneDef, { ctrlKey, metaKey, shiftKey }: MouseEvent): void {
  if (Skeleton.drawMode) Skeleton.setDrawMode(true, id);
  else if (!isPickable(skeleton, id)) return;
  else if (ctrlKey || metaKey || shiftKey) toggleBone(skeleton, id);
  else {
    // A click on the only chosen bone clears the selection. With two bones chosen, a click on one
    // of them keeps just that one.
    const chosen = chosenBones(skeleton);
    Skeleton.setBones(skeleton, chosen.length === 1 && chosen[0] === id ? [] : [id]);
  }
}

export function boneList(skeleton: Layer): HTMLElement {
  const marks = attachInfo(skeleton);
  const chosen = chosenBones(skeleton);
  const row = (bone: BoneDef) => {
    const used = Skeleton.isOn(skeleton, bone.id);
    const next = Skeleton.drawMode && Skeleton.drawTarget === bone.id;
    const mark = marks[bone.id];
    // The pencil for the next bone to draw hides a binding mark; the dot appears only on an unused
    // bone without a mark.
    const sign = next ? "✎" : mark ? SIGNS[mark] : used ? "" : "·";
    const looks = [
      ["near", "mid", "far"][2 - depthOf(skeleton, bone.side)],
      chosen.includes(bone.id) && "selected",
      next && "next",
      !used && "unused",
      !Skeleton.drawMode && !isPickable(skeleton, bone.id) && "inert",
    ];
    return util.h(
      "button",
      {
        class: ["skel-bone", ...looks].filter(Boolean).join(" "),
        type: "button",
        title: TIP,
        onclick: (event: MouseEvent) => press(skeleton, bone, event),
      },
      util.h("span", null, bone.label),
      util.h("span", { class: "skel-sign" }, sign),
    );
  };
  return util.h("div", { class: "skel-bones" }, tables.BONES.map(row));
}
