/*
 * Keeps the drawing mode in the app state and derives from it, the selection and the playhead's
 * clip whether a drawing becomes a mask, a group or a layer.
 */
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { shownClip } from "../../../model/moment";
import { Project } from "../../../model/project/api";
import { Shape, type ShapeApi, type ShapeMode } from "../shape-layer-api";

/** Determines what the drawing tools create, and in which layer. */
export const mode = {
  mode: (): ShapeMode => App.state.shapeMode ?? "auto",

  setMode(next: ShapeMode): void {
    App.state.shapeMode = next;
    App.emit("shapemode:changed", next);
  },

  target(): "mask" | "add" | "new" {
    const wanted = Shape.mode();
    if (wanted === "mask") return "mask";
    // A second selected layer rules out adding a group.
    const [selected, other] = App.getSelectedLayers();
    const isOnlyShape = selected?.type === "shape" && !other;
    const layer = isOnlyShape ? shownClip(selected) : null;
    if (layer?.type === "shape" && !layer.locked) return "add";
    const isAway = isOnlyShape && !layer;
    // In auto mode a locked shape layer yields "mask", while mode "shape" yields "new" for it.
    return wanted === "shape" || isAway || !App.state.selection.length ? "new" : "mask";
  },

  create({ pos, toolStyle }: { pos?: [number, number]; toolStyle?: boolean } = {}): Layer {
    const layer = Project.addLayer("shape", { start: 0, dur: App.project.comp.duration });
    // The copy keeps the layer from sharing the caller's array.
    if (pos) layer.pos = [...pos];
    return toolStyle === false ? layer : Shape.applyToolStyle(layer);
  },
} satisfies Partial<ShapeApi>;
