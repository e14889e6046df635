import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { util } from "../../../../core/util";
import { Renderer } from "../../../../engine/renderer/api";
import { History } from "../../../../model/history/api";
import { pressSteps } from "../../../../panels/timeline/api";
import { UI } from "../../../../ui/api";
import { Skeleton, type SkeletonApi } from "../../skeleton-api";
import { groupItem } from "../binding/groups";
import { canBend } from "../binding/layers";
import { restackSides } from "../binding/order";
import { skeletonsOf } from "../figure/active";
import { chosenSkel, isSkel } from "../figure/find";
import { BONE_BY_ID } from "../figure/tables";
import { clearBones, isSyncing, toolKind } from "./selection";

const NOT_CONNECTED = "Gắn kiểu uốn cần các xương LIỀN NHAU (vd cánh tay + cẳng tay).";
const CANNOT_BEND = "Gắn kiểu uốn chỉ dùng cho ảnh / lớp vẽ / video. Hình vector: chọn 1 xương để gắn cứng.";
const REFUSED = "Không gắn được lớp này (đang khóa / là bộ xương?)";

export const labelsOf = (bones: readonly string[], between: string): string =>
  bones.map((id) => BONE_BY_ID[id]?.label ?? id).join(between);

/** Attaches pictures to bones as one undo step, and updates the z-order. */
export function bindingStep(label: string, skeleton: Layer, bind: () => boolean): boolean {
  const done = App.edit(label, () => {
    if (!bind()) return false;
    restackSides(skeleton);
    return true;
  });
  Renderer.request();
  Skeleton.refreshHud();
  return done;
}

function bend(layer: Layer, skeleton: Layer, bones: readonly string[]): boolean {
  const chain = Skeleton.chainOf(bones, skeleton);
  if (!chain || !canBend(layer)) {
    UI.toast(chain ? CANNOT_BEND : NOT_CONNECTED, "warn");
    return false;
  }
  const done = bindingStep("Gắn uốn vào xương", skeleton, () =>
    Skeleton.attachPuppet(layer, skeleton, chain),
  );
  const text = `Đã gắn uốn "${layer.name}" vào ${labelsOf(chain, " + ")}`;
  UI.toast(done ? text : REFUSED, done ? "ok" : "warn");
  return done;
}

export const attaching = {
  attachSelectedTo(layer, skeleton, group) {
    const { bones } = Skeleton.sel;
    const [bone] = bones;
    if (!skeleton || !bone) return false;
    if (bones.length > 1) return bend(layer, skeleton, bones);
    const done = group
      ? bindingStep("Gắn hình vào xương", skeleton, () => Skeleton.attachGroup(layer, group, skeleton, bone))
      : bindingStep("Gắn vào xương", skeleton, () => Skeleton.attachRigid(layer, skeleton, bone));
    const name = group ? (groupItem(layer, group)?.name ?? "hình") : layer.name;
    UI.toast(done ? `Đã gắn "${name}" vào ${labelsOf([bone], "")}` : REFUSED, done ? "ok" : "warn");
    return done;
  },
} satisfies Partial<SkeletonApi>;

/**
 * Clears the selection of bones when the user selects a layer that doesn't belong to the skeleton. Otherwise new
 * drawings would still be attached to the bones.
 */
function clearUnrelatedBones(skeleton: Layer): void {
  // While the user draws a stroke, the new drawing is selected, but not yet attached to the selected bones. Keep the
  // bones selected in this case.
  if (toolKind() && History.open) return;
  const selected = App.getSelectedLayers();
  const belongs = (layer: Layer) => skeletonsOf(layer).includes(skeleton);
  if (selected.length && !selected.some(belongs)) clearBones();
}

/**
 * If the selection changes within this many milliseconds after a press with Ctrl, the press is taken to be the reason
 * for the change.
 */
const PRESS_RESULT_MS = 600;
let lastCtrlPressTime = 0;
let lastSelection: readonly string[] = [];

/**
 * Remembers when the user pressed a clip in the timeline with Ctrl. If this press selects the clip, its layer is then
 * attached to the selected bones.
 */
pressSteps.add({
  id: "skeleton",
  order: 5,
  press(_timeline, event) {
    lastCtrlPressTime = event.ctrlKey || event.metaKey ? util.inputTime() : 0;
    return false;
  },
});

App.on("selection:changed", ({ ids }) => {
  const added = ids.filter((id) => !lastSelection.includes(id));
  lastSelection = ids;
  const soon = util.inputTime() - lastCtrlPressTime < PRESS_RESULT_MS && lastCtrlPressTime > 0;
  const skeleton = chosenSkel();
  if (isSyncing() || !skeleton || !Skeleton.sel.bones.length) return;
  if (!soon) clearUnrelatedBones(skeleton);
  if (!soon || added.length !== 1) return;
  lastCtrlPressTime = 0;
  // Wait until the timeline has finished handling the press on the clip. Then attach the clip's layer to the selected
  // bones.
  setTimeout(() => {
    const layer = App.getLayer(added[0]);
    if (layer && !isSkel(layer)) Skeleton.attachSelectedTo(layer, chosenSkel(), null);
  });
});
