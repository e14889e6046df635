import { App } from "../../core/app";
import { OrderedList } from "../../core/ordered";
import type { Layer } from "../../core/records";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";

/** A kind of object to which a command such as Delete can apply. */
export interface CommandTarget {
  id: string;
  order: number;
  /**
   * Applies the command, for example Delete, to the selected objects of this kind. Returns false if none are
   * selected; the next kind of object is then tried.
   *
   * Each edit must be an undo step of its own.
   */
  run(): boolean;
}

/**
 * Kinds of objects that the Delete command can delete, the most specific first. Only the first kind that is selected
 * is deleted.
 */
export const deleteTargets = new OrderedList<CommandTarget>("Xóa");

/**
 * What "select all" can select, for example layers or keyframes. The entries are tried in order until one returns
 * true.
 */
export const selectAllSteps = new OrderedList<CommandTarget>("Chọn tất cả");

/**
 * All kinds of selections, which the command "deselect everything" clears. If clearing one kind fails, the others are
 * still cleared.
 */
export const deselectSteps = new OrderedList<{ id: string; order: number; run(): void }>("Bỏ chọn");

export function deleteSelected(): void {
  deleteTargets.first((target) => target.run());
}

/** Returns the selected layers. Shows a warning if there are none. */
export function needSelection(): Layer[] {
  const layers = App.getSelectedLayers();
  if (!layers.length) UI.toast("Hãy chọn một lớp trước", "warn");
  return layers;
}

/** Removes the selected keyframes of all layers in one undo step. */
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
