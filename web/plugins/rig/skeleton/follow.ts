import { App } from "../../../core/app";
import { deleteLayers, selectedKinds } from "../../../shell/commands/targets";
import { escapeHandlers } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { Skeleton } from "../skeleton-api";
import { clearBones, syncDrawTarget } from "./editing/selection";
import { chosenSkel } from "./figure/find";
import { refreshSoon, shownSkeleton } from "./panel";
import { editJoints } from "./panel/build";

/**
 * Ends the innermost active mode: drawing bones, the selection of bones, or editing joints. Returns false if none is
 * active.
 */
function endCurrentMode(): boolean {
  if (Skeleton.drawMode) Skeleton.setDrawMode(false);
  else if (Skeleton.sel.bones.length) clearBones();
  else if (Skeleton.editJoints) editJoints(false);
  else return false;
  return true;
}

/**
 * Deletes the skeleton if its layer is selected. If only bones are selected, tells the user how to delete the
 * skeleton.
 */
function deleteChosen(): void {
  const skeleton = chosenSkel();
  if (skeleton && App.state.selection.includes(skeleton.id)) deleteLayers([skeleton.id]);
  else UI.toast("Đang chọn xương. Muốn xóa cả bộ xương, hãy bấm vào lớp Bộ xương trước.", "warn");
}

escapeHandlers.add({ id: "skeleton", order: 40, run: endCurrentMode });
selectedKinds.add({
  id: "bones",
  order: 50,
  name: "xương",
  staysWhenAdding: true,
  has: () => Skeleton.sel.bones.length > 0 && chosenSkel() !== null,
  leave: () => void (Skeleton.sel.bones.length && clearBones()),
  delete: deleteChosen,
});

App.on("selection:changed", refreshSoon);
App.on("comp:changed", refreshSoon);
// At another time, another skeleton may be visible, or another clip of the same skeleton.
App.on("time:changed", () => {
  if (Skeleton.activeSkel()?.id !== shownSkeleton()) refreshSoon();
});
App.on("tool:changed", () => {
  syncDrawTarget();
  refreshSoon();
});
App.on("project:changed", ({ source }) => {
  if (source === "canvas") return;
  if (Skeleton.sel.s && !chosenSkel()) Skeleton.sel = { s: null, bones: [] };
  refreshSoon();
});
