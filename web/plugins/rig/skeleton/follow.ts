import { App } from "../../../core/app";
import { deselectSteps } from "../../../shell/commands/targets";
import { escapeHandlers } from "../../../shell/keyboard/api";
import { Skeleton } from "../skeleton-api";
import { clearBones, syncDrawTarget } from "./editing/selection";
import { chosenSkel } from "./figure/find";
import { refreshSoon } from "./panel";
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

escapeHandlers.add({ id: "skeleton", order: 40, run: endCurrentMode });
deselectSteps.add({
  id: "bones",
  order: 5,
  run: () => void (Skeleton.sel.bones.length && clearBones()),
});

App.on("selection:changed", refreshSoon);
App.on("comp:changed", refreshSoon);
App.on("tool:changed", () => {
  syncDrawTarget();
  refreshSoon();
});
App.on("project:changed", ({ source }) => {
  if (source === "canvas") return;
  if (Skeleton.sel.s && !chosenSkel()) Skeleton.sel = { s: null, bones: [] };
  refreshSoon();
});
