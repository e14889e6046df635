import { App } from "../../core/app";
import type { Layer, MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import { hasPosition } from "../../model/layer";
import type { CompItem } from "../../model/media-item";
import { currentDestination, type Destination } from "../../model/moment";
import { additionLabel } from "../../model/project/add-media";
import { Project } from "../../model/project/api";

/**
 * Adds items to the timeline one after another, each on a new row above the previous one. The first item begins at the
 * time of `destination`: where the playhead was when the user started the import.
 */
export function placeInTurn(items: readonly (MediaItem | CompItem)[], destination: Destination): Layer[] {
  if (!items.length) return [];
  const add = () =>
    Project.addInTurn(items, destination.time, ({ kind }, previous) => {
      // Each item is placed on a new row above the previous one. But sounds usually lie on the lowest rows, so a
      // picture right above a sound would be hidden by the clips on higher rows. Such a picture is placed on top
      // instead.
      const isCovered = previous && !hasPosition(previous) && kind !== "audio";
      return { aboveRow: isCovered ? App.project.layers[0]?.row : previous?.row };
    });
  return destination.edit(additionLabel(items), add) ?? [];
}

App.importFiles = async (files, options = {}) => {
  const { destination = currentDestination() } = options;
  const imported = await Media.importFiles(files, { ...options, destination });
  if (options.add) placeInTurn(imported, destination);
  return imported;
};
