import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";

/** One kind of thing that a command such as Delete is for. */
export interface CommandTarget {
  id: string;
  order: number;
  /** Acts on what there is of this kind, an edit as a step of its own; true ends the command. */
  run(): boolean;
}

/** Asked in order, the most special selection first; exactly one kind is deleted. */
export const deleteTargets = new OrderedList<CommandTarget>("Xóa");

/** What "select all" selects depends on where the user works: the first that answers true has done it. */
export const selectAllSteps = new OrderedList<CommandTarget>("Chọn tất cả");

/** Every kind of selection that "deselect everything" clears; a failing one does not stop the others. */
export const deselectSteps = new OrderedList<{ id: string; order: number; run(): void }>("Bỏ chọn");

export function deleteSelected(): void {
  deleteTargets.first((target) => target.run());
}

/** The selected layers; warns when there are none. */
export function needSelection(): Layer[] {
  const layers = App.getSelectedLayers();
  if (!layers.length) UI.toast("Hãy chọn một lớp trước", "warn");
  return layers;
}

/** Removes the selected keyframes, whichever layers have them, as one step. */
export function removeSelectedKeys(label: string): boolean {
  const ids = new Set(App.state.selectedKeys);
  if (!ids.size) return false;
  App.edit(label, () => {
    for (const layer of App.project.layers) {
      for (const [prop, keys] of Object.entries(layer.keys)) {
        if (keys.some((key) => ids.has(key.id))) layer.keys[prop] = keys.filter((key) => !ids.has(key.id));
      }
    }
    App.state.selectedKeys = [];
  });
  return true;
}

function deleteLayers(): boolean {
  const ids = [...App.state.selection];
  if (!ids.length) return false;
  App.edit("Xóa lớp", () => Project.removeLayers(ids));
  return true;
}

deleteTargets.add({ id: "keys", order: 30, run: () => removeSelectedKeys("Xóa keyframe") });
deleteTargets.add({ id: "layers", order: 40, run: deleteLayers });

selectAllSteps.add({
  id: "layers",
  order: 100,
  run() {
    App.state.selectedKeys = [];
    App.setSelection(App.project.layers.map((layer) => layer.id));
    App.Timeline?.schedule();
    return true;
  },
});

deselectSteps.add({
  id: "keys",
  order: 50,
  run: () => {
    App.state.selectedKeys = [];
    App.state.selBlock = null;
  },
});
deselectSteps.add({ id: "layers", order: 60, run: () => App.setSelection([]) });
