import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import { Project } from "../../model/project-api";

/** One kind of thing that the Delete command removes. */
export interface DeleteTarget {
  id: string;
  order: number;
  /** Deletes what is selected of this kind in a step of its own; true ends the command. */
  run(): boolean;
}

/** Asked in order, the most special selection first; exactly one kind is deleted. */
export const deleteTargets = new OrderedList<DeleteTarget>("Xóa");

/** Every kind of selection that "deselect everything" clears; a failing one does not stop the others. */
export const deselectSteps = new OrderedList<{ id: string; order: number; run(): void }>("Bỏ chọn");

export function deleteSelected(): void {
  deleteTargets.first((target) => target.run());
}

/** The selected layers; warns when there are none. */
export function needSelection(): Layer[] {
  const layers = App.getSelectedLayers();
  if (!layers.length) App.UI.toast("Hãy chọn một lớp trước", "warn");
  return layers;
}

function deleteKeys(): boolean {
  const ids = new Set(App.state.selectedKeys);
  if (!ids.size) return false;
  App.edit("Xóa keyframe", () => {
    for (const layer of App.project.layers) {
      for (const [prop, keys] of Object.entries(layer.keys)) {
        if (keys.some((key) => ids.has(key.id))) layer.keys[prop] = keys.filter((key) => !ids.has(key.id));
      }
    }
    App.state.selectedKeys = [];
    App.emit("project:changed", {});
  });
  return true;
}

function deleteLayers(): boolean {
  const ids = [...App.state.selection];
  if (!ids.length) return false;
  const ripple = App.Ripple;
  if (ripple?.editMode()) {
    const label = ripple.mode() ? "Xóa lớp (ripple)" : "Xóa lớp (hút dính)";
    App.edit(label, () => ripple.rippleDelete(ids));
  } else {
    App.edit("Xóa lớp", () => Project.removeLayers(ids));
  }
  return true;
}

deleteTargets.add({ id: "keys", order: 30, run: deleteKeys });
deleteTargets.add({ id: "layers", order: 40, run: deleteLayers });

deselectSteps.add({
  id: "keys",
  order: 50,
  run: () => {
    App.state.selectedKeys = [];
    App.state.selBlock = null;
  },
});
deselectSteps.add({ id: "layers", order: 60, run: () => App.setSelection([]) });
