import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import type { CompItem } from "../../model/media-item";
import { Project } from "../../model/project/api";

/**
 * Adds items to the timeline from the playhead on. Pictures and videos follow one another. Sounds start together with
 * the item after them.
 */
export function placeInTurn(items: readonly (MediaItem | CompItem)[]): Layer[] {
  let { time } = App.state;
  const placed: Layer[] = [];
  for (const item of items) {
    const layer = Project.addMedia(item, time);
    if (!layer) continue;
    placed.push(layer);
    if (item.kind !== "audio") time = Project.layerEnd(layer);
  }
  return placed;
}

App.importFiles = async (files, options = {}) => {
  const { items } = Media;
  const imported = await Media.importFiles(files, options);
  // The user may have opened another project meanwhile.
  if (options.add && items === Media.items) placeInTurn(imported);
  return imported;
};
