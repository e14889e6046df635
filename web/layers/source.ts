import { App } from "../core/app";
import type { Layer, LayerSize, MediaItem } from "../core/records";
import { Media } from "../engine/media/api";

/** Returns the media item that a new clip is created from. */
export function importedItem(options: Record<string, unknown>): MediaItem {
  const item = Media.get(options.mediaId as string | undefined);
  if (!item) throw new Error("Không tìm thấy tệp media");
  return item;
}

/** Sets up a new layer with the item's picture, as large as fits into the open composition. */
export function fillPicture(layer: Layer, item: MediaItem, seconds: number): void {
  const { comp } = App.project;
  const scale =
    100 * Math.min(comp.width / (item.width || comp.width), comp.height / (item.height || comp.height));
  layer.name = item.name;
  layer.data = { mediaId: item.id };
  layer.dur = seconds;
  layer.scale = [scale, scale];
}

/** Returns the size of the layer's medium, or `unknown` if the medium has no size. */
export function mediaSize(layer: Layer, unknown: LayerSize): LayerSize {
  const item = Media.get(layer.data.mediaId);
  return item?.width && item.height ? { w: item.width, h: item.height } : unknown;
}
