import { App } from "../../../../core/app";
import type { Layer } from "../../../../core/records";
import { flat, verts } from "../../../../model/path/bezier";
import { Viewer } from "../../../../panels/viewer/api";
import { selectedKinds } from "../../../../shell/commands/targets";
import { type EditablePath, Masks } from "../../masks-api";
import { pathNow, removePath, setTopology } from "./paths";

/** Minimum number of vertices in a path. */
const MIN_VERTICES = 2;

/** Returns the path with selected vertices, and its layer. Vertices are only visible with some of the tools. */
function editedPath(): { layer: Layer; path: EditablePath } | null {
  const layer = App.getSelectedLayer();
  const path = Masks.getActive(layer);
  const hasVisibleSelection = Masks.state.sel.length > 0 && ["select", "pen"].includes(App.state.tool);
  return layer && path && hasVisibleSelection ? { layer, path } : null;
}

export function deleteSelectedVerts(): boolean {
  const edited = editedPath();
  if (!edited) return false;
  const { layer, path } = edited;
  const { sel } = Masks.state;
  const rest = verts(pathNow(layer, path)).filter((_, i) => !sel.includes(i));
  App.edit("Xóa đỉnh mặt nạ", () => {
    Masks.state.sel = [];
    if (rest.length < MIN_VERTICES) removePath(layer, path);
    else setTopology(layer, path, flat(rest));
  });
  return true;
}

selectedKinds.add({
  id: "path-vertices",
  order: 10,
  name: "đỉnh của đường dẫn",
  partOf: "shape-group",
  has: () => editedPath() !== null,
  leave() {
    const { sel } = Masks.state;
    Object.assign(Masks.state, { sel: [], picked: false });
    if (sel.length) Viewer.drawOverlay();
  },
  delete: () => Masks.deleteSelectedVerts(),
  copy: () => App.runCommand("path.copy"),
  cut: () => App.runCommand("path.cut"),
});
