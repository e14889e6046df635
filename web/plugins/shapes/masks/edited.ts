import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { History } from "../../../model/history/api";
import { vertexCount } from "../../../model/path/bezier";
import { Viewer } from "../../../panels/viewer/api";
import { pickEntry } from "../../../shell/commands/list-entry";
import { type EditablePath, Masks, type MasksApi } from "../masks-api";

/** Keeps track of the path whose vertices are visible. */
export const edited = {
  state: { layerId: null, maskId: null, sel: [], picked: false },

  setActive(layerId: string | null, maskId: string | null = null, selectedVertices?: number[]): void {
    const { state } = Masks;
    state.picked = maskId !== null;
    if (!selectedVertices && state.layerId === layerId && state.maskId === maskId) return;
    Object.assign(state, { layerId, maskId, sel: selectedVertices ?? [] });
    App.emit("mask:active", { layerId, maskId });
    Viewer.drawOverlay();
  },

  choose(layerId, maskId) {
    Masks.setActive(layerId, maskId);
    const run = (command: string) => () => App.runCommand(command);
    const actions = { delete: run("mask.deleteActive"), copy: run("path.copy"), cut: run("path.cut") };
    pickEntry(actions, ".props-panel");
    History.announce({ structure: true });
  },

  getActive(layer: Layer | null | undefined): EditablePath | null {
    const { layerId, maskId } = Masks.state;
    return layer && layer.id === layerId ? Masks.find(layer, maskId) : null;
  },
} satisfies Partial<MasksApi>;

/** When a layer is selected, its last path is chosen for editing. */
App.on("selection:changed", () => {
  const { state } = Masks;
  const layer = App.getSelectedLayer();
  state.picked = false;
  if (!layer || state.layerId !== layer.id) {
    Object.assign(state, { layerId: layer?.id ?? null, maskId: null, sel: [] });
  }
  if (layer) state.maskId ??= Masks.editables(layer).at(-1)?.id ?? null;
});

/** Updates the selection of paths and vertices, because undo and other edits may have removed the selected ones. */
App.on("project:changed", ({ structure, restored, reset }) => {
  const { state } = Masks;
  if (!state.maskId || !(structure || restored || reset)) return;
  const path = Masks.getActive(App.getLayer(state.layerId));
  if (!path) Object.assign(state, { maskId: null, sel: [] });
  else if (state.sel.length) state.sel = state.sel.filter((i) => i < vertexCount(path.path));
});
