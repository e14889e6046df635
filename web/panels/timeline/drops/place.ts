import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Project } from "../../../model/project/api";
import type { DropItem } from "../../api";
import type { MediaDropTarget } from "../api";

/** Adds items one after another from the target on; sounds all begin there. */
export function placeMedia(items: readonly DropItem[], target: MediaDropTarget): Layer[] {
  const added: Layer[] = [];
  let start = target.t;
  let row = target.kind === "join" ? target.row : undefined;
  for (const item of items) {
    const layer = Project.addMedia(item, start, row ? { row, aboveRow: row } : { aboveRow: target.above });
    if (!layer) continue;
    added.push(layer);
    // The first clip of an empty composition begins at 0, wherever it was dropped.
    start = item.kind === "audio" ? layer.start : Project.layerEnd(layer);
    row = layer.row;
  }
  if (added.length) App.setSelection(added.map(({ id }) => id));
  return added;
}
