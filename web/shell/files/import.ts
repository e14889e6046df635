import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import { hasPosition } from "../../model/layer";
import type { CompItem } from "../../model/media-item";
import { Project } from "../../model/project/api";

/** Adds items to the timeline from the playhead on, each on a new row above the one before. */
export function placeInTurn(items: readonly (MediaItem | CompItem)[]): Layer[] {
  return Project.addInTurn(items, App.state.time, ({ kind }, previous) => {
    // Each item is placed on a new row above the previous one. But sounds usually lie on the lowest rows, so a
    // picture right above a sound would be hidden by the clips on higher rows. Such a picture is placed on top
    // instead.
    const isCovered = previous && !hasPosition(previous) && kind !== "audio";
    return { aboveRow: isCovered ? App.project.layers[0]?.row : previous?.row };
  });
}

App.importFiles = async (files, options = {}) => {
  const { items } = Media;
  const imported = await Media.importFiles(files, options);
  // If the user has opened another project during the import, nothing is added to its timeline.
  if (options.add && items === Media.items) placeInTurn(imported);
  return imported;
};
