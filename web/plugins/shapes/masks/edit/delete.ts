import { App } from "../../../../core/app";
import { flat, verts } from "../../../../model/path/bezier";
import { deleteTargets, deselectSteps } from "../../../../shell/commands/targets";
import { Masks } from "../../masks-api";
import { pathNow, removePath, setTopology } from "./paths";

/** Minimum number of vertices in a path. */
const MIN_VERTICES = 2;

export function deleteSelectedVerts(): boolean {
  const layer = App.getSelectedLayer();
  const path = Masks.getActive(layer);
  const { sel } = Masks.state;
  if (!layer || !path || !sel.length || !["select", "pen"].includes(App.state.tool)) return false;
  const rest = verts(pathNow(layer, path)).filter((_, i) => !sel.includes(i));
  App.edit("Xóa đỉnh mặt nạ", () => {
    Masks.state.sel = [];
    if (rest.length < MIN_VERTICES) removePath(layer, path);
    else setTopology(layer, path, flat(rest));
  });
  return true;
}

deleteTargets.add({ id: "path-vertices", order: 10, run: () => Masks.deleteSelectedVerts() });
deselectSteps.add({
  id: "path-vertices",
  order: 10,
  run: () => {
    Masks.state.sel = [];
  },
});
