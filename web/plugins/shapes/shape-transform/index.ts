/*
 * Fills the shared `ShapeXf` object and ties the selected shape group to the layer selection,
 * undo, Escape and deletion. `ShapeXf.state` holds the selection. The functions here update it
 * first and then call `changed`, so that listeners and the redrawn overlay see the new state.
 */
import { App } from "../../../core/app";
import { plugins } from "../../../core/registry";
import { Viewer } from "../../../panels/viewer/api";
import { selectedKinds } from "../../../shell/commands/targets";
import { escapeHandlers } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { ShapeXf, type ShapeXfApi } from "../shape-transform-api";
import { boxes, groupOf } from "./box";
import { chosenLayer } from "./press";
import "./overlay";

function changed(what: Partial<ShapeXfApi["state"]>): void {
  App.emit("shapexf:changed", what);
  Viewer.drawOverlay();
}

const members: ShapeXfApi = {
  ...boxes,
  state: { lid: null, gid: null, vtx: false },

  select(layerId, groupId) {
    // The ids are stored before the layer is selected, so that `clearIfGone`, which runs on
    // `selection:changed`, finds a group that matches the new selection and keeps it.
    Object.assign(ShapeXf.state, { lid: layerId, gid: groupId, vtx: false });
    App.setSelection([layerId]);
    // Selecting a layer also selects one of its paths for editing. Deselect this path, because the user has selected
    // a whole group of paths.
    App.Masks?.setActive(layerId, null, []);
    changed({ lid: layerId, gid: groupId });
  },

  clear() {
    if (!ShapeXf.state.gid) return false;
    Object.assign(ShapeXf.state, { lid: null, gid: null, vtx: false });
    changed({});
    return true;
  },

  enterVertex() {
    const { state } = ShapeXf;
    const group = groupOf(App.getLayer(state.lid), state.gid);
    if (!group) return false;
    state.vtx = true;
    // A group without paths still enters vertex editing, but no path becomes active.
    const path = group.paths[0];
    if (path) App.Masks?.setActive(state.lid, path.id, []);
    // Listeners get a copy, so later changes of the state don't alter an event they have kept.
    changed({ ...state });
    UI.toast(`Sửa đỉnh: ${group.name} — Esc hoặc bấm ra ngoài để thoát`);
    return true;
  },
};
Object.assign(ShapeXf, members);

function leaveVertices(): void {
  const { state } = ShapeXf;
  state.vtx = false;
  App.Masks?.setActive(state.lid, null, []);
  changed({ lid: state.lid, gid: state.gid });
}

/**
 * Escape works in two steps: the first press ends vertex editing and keeps the group selected, the
 * next one deselects the group.
 */
function leave(): boolean {
  if (!ShapeXf.state.vtx) return ShapeXf.clear();
  leaveVertices();
  return true;
}

/**
 * Deselects the selected group of a shape layer if the shape layer is no longer selected, or if undo has removed the
 * group.
 */
function clearIfGone(): void {
  if (ShapeXf.state.gid && !chosenLayer()) ShapeXf.clear();
}

App.on("selection:changed", clearIfGone);
App.on("project:changed", ({ restored, reset, structure }) => {
  if (restored || reset || structure) clearIfGone();
});
escapeHandlers.add({ id: "shape-group", order: 60, run: leave });
selectedKinds.add({
  id: "shape-group",
  order: 45,
  name: "một hình của lớp",
  has: () => chosenLayer() !== null,
  leave: () => void ShapeXf.clear(),
  delete() {
    // Must only run while `has` returns true, otherwise there is no layer or group id. The id is
    // read before the edit, because `clear` sets it to null in the state.
    const layer = chosenLayer()!;
    const { gid } = ShapeXf.state;
    App.edit("Xóa nhóm hình", () => App.Shape?.removeGroup(layer, gid!));
  },
});
plugins.add({
  id: "shape-transform",
  description:
    "Bấm 1 hình trong lớp nhiều hình: dời, xoay, phóng, kéo điểm neo riêng. Nhấp đúp: sửa đỉnh. Esc / bấm ra ngoài: thoát.",
});
