import { App } from "../../../../core/app";
import type { ToolEvent } from "../../../../core/defs";
import type { Layer } from "../../../../core/records";
import { Renderer } from "../../../../engine/renderer/api";
import type { FlatPath } from "../../../../model/path/bezier";
import { editable, now } from "../../../../tools/edited-layers";
import { type EditablePath, Masks } from "../../masks-api";

/** Where the next path is added: to a new shape layer, to a new group of a shape layer, or to a layer's masks. */
export type DrawTarget = { kind: "new" } | { kind: "add" | "mask"; layer: Layer };

/** Returns the selected layer. If there is none, selects and returns the layer under the pointer. */
function maskedLayer(event: ToolEvent): Layer | null {
  const selected = App.getSelectedLayers();
  if (selected.length === 1 && editable(selected[0])) return selected[0];
  const hit = Renderer.hitTest(event.x, event.y, now());
  if (!editable(hit)) return null;
  App.setSelection([hit.id]);
  return hit;
}

/**
 * Returns what the user's next drawn path belongs to: a mask of a layer ("mask"), the selected shape layer ("add"),
 * or a new shape layer ("new"). Returns null if no path can be drawn at the pointer.
 */
export function drawTarget(event: ToolEvent): DrawTarget | null {
  const kind = App.Shape?.target() ?? "mask";
  if (kind === "new") return { kind };
  const layer = kind === "add" ? App.getSelectedLayer() : maskedLayer(event);
  return editable(layer) ? { kind, layer } : null;
}

/** Returns the layer for the new path. Creates a shape layer if necessary. */
export const layerOf = (target: DrawTarget): Layer =>
  target.kind === "new" ? App.Shape!.create() : target.layer;

export function addPath({ kind }: DrawTarget, layer: Layer, path: FlatPath, closed: boolean): EditablePath {
  if (kind === "mask") return Masks.add(layer, path, { closed });
  const group = kind === "add" ? App.Shape!.addGroup(layer) : undefined;
  return App.Shape!.addPath(layer, path, { closed, group });
}
