import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import { hasPosition } from "../../model/layer";
import type { CompItem } from "../../model/media-item";
import { Project } from "../../model/project/api";

/** Adds items to the timeline from the playhead on, each on a new row above the one before. */
export function placeInTurn(items: readonly (MediaItem | CompItem)[]): Layer[] {
  return Project.addInTurn(items, App.state.time, ({ kind }, before) => {
    // Sounds usually lie on the lowest rows of the timeline. A picture directly above a sound would be hidden by the
    // clips on higher rows, so the picture is added on the top row.
    const isCovered = before && !hasPosition(before) && kind !== "audio";
    return { aboveRow: isCovered ? App.project.layers[0]?.row : before?.row };
  });
}

App.importFiles = async (files, options = {}) => {
  const { items } = Media;
  const imported = await Media.importFiles(files, options);
  // If the user has opened another project during the import, nothing is added to its timeline.
  if (options.add && items === Media.items) placeInTurn(imported);
  return imported;
};
