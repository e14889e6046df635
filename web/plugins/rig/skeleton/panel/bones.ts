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

function press(s: Layer, { id }: BoneDef, { ctrlKey, metaKey, shiftKey }: MouseEvent): void {
  if (Skeleton.drawMode) Skeleton.setDrawMode(true, id);
  else if (!isPickable(s, id)) return;
  else if (ctrlKey || metaKey || shiftKey) toggleBone(s, id);
  else {
    const chosen = chosenBones(s);
    Skeleton.setBones(s, chosen.length === 1 && chosen[0] === id ? [] : [id]);
  }
}

export function boneList(s: Layer): HTMLElement {
  const marks = attachInfo(s);
  const chosen = chosenBones(s);
  const row = (bone: BoneDef) => {
    const used = Skeleton.isOn(s, bone.id);
    const next = Skeleton.drawMode && Skeleton.drawTarget === bone.id;
    const mark = marks[bone.id];
    const sign = next ? "✎" : mark ? SIGNS[mark] : used ? "" : "·";
    const looks = [
      ["near", "mid", "far"][2 - depthOf(s, bone.side)],
      chosen.includes(bone.id) && "selected",
      next && "next",
      !used && "unused",
      !Skeleton.drawMode && !isPickable(s, bone.id) && "inert",
    ];
    return util.h(
      "button",
      {
        class: ["skel-bone", ...looks].filter(Boolean).join(" "),
        type: "button",
        title: TIP,
        onclick: (event: MouseEvent) => press(s, bone, event),
      },
      util.h("span", null, bone.label),
      util.h("span", { class: "skel-sign" }, sign),
    );
  };
  return util.h("div", { class: "skel-bones" }, tables.BONES.map(row));
}
