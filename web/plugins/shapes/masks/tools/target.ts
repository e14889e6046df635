import { App } from "../../../../core/app";
import type { ToolEvent } from "../../../../core/defs";
import type { Layer } from "../../../../core/records";
import { shownClip } from "../../../../model/moment";
import type { FlatPath } from "../../../../model/path/bezier";
import { editable, targetAt } from "../../../../tools/edited-layers";
import { type EditablePath, Masks } from "../../masks-api";

/** Where the next path is added: to a new shape layer, to a new group of a shape layer, or to a layer's masks. */
export type DrawTarget = { kind: "new" } | { kind: "add" | "mask"; layer: Layer };

/**
 * Returns the selected shape layer. If it was cut into several clips, selects and returns the clip that is visible now.
 */
function shownShape(): Layer | null {
  const selected = App.getSelectedLayer();
  const layer = selected && shownClip(selected);
  if (!editable(layer)) return null;
  App.setSelection([layer.id]);
  return layer;
}

/**
 * Returns what the user's next drawn path belongs to: a mask of a layer ("mask"), the selected shape layer ("add"),
 * or a new shape layer ("new"). If no layer can take the path, for example because only a sound is selected, it
 * belongs to a new shape layer, unless the user has chosen to draw only masks: then the result is null.
 */
export function drawTarget(event: ToolEvent): DrawTarget | null {
  const kind = App.Shape?.target() ?? "mask";
  if (kind === "new") return { kind };
  const onlyMasks = !App.Shape || App.Shape.mode() === "mask";
  const options = { single: true, reason: onlyMasks ? undefined : null };
  const layer = kind === "add" ? shownShape() : targetAt(event, editable, options)[0];
  if (layer) return { kind, layer };
  return onlyMasks ? null : { kind: "new" };
}

/** Returns the layer for the new path. Creates a shape layer if necessary. */
export const layerOf = (target: DrawTarget): Layer =>
  target.kind === "new" ? App.Shape!.create() : target.layer;

export function addPath({ kind }: DrawTarget, layer: Layer, path: FlatPath, closed: boolean): EditablePath {
  if (kind === "mask") return Masks.add(layer, path, { closed });
  const group = kind === "add" ? App.Shape!.addGroup(layer) : undefined;
  return App.Shape!.addPath(layer, path, { closed, group });
}
