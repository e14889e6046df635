import { App } from "../core/app";
import type { MediaItem } from "../core/records";

/** The media item that a new clip is made from. */
export function importedItem(options: Record<string, unknown>): MediaItem {
  const item = App.Media.get(options.mediaId as string | undefined);
  if (!item) throw new Error("Không tìm thấy tệp media");
  return item;
}
