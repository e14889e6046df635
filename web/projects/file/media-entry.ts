import type { MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import type { MediaMeta } from "../../model/media-item";

/** What each file was found to contain; saving a project again then need not read its media a second time. */
export const checksums = new WeakMap<Blob, number>();

/** The fields by which a saved medium names its file in a package; null when its file is not there. */
export function mediaEntry(
  item: MediaItem | undefined,
): Required<Pick<MediaMeta, "asset" | "mime" | "fileName">> | null {
  if (!item?.file || item.missing) return null;
  const fileName = (item.file as Partial<File>).name || item.name;
  const ending = /\.[a-z0-9]{1,6}$/i.exec(fileName)?.[0].toLowerCase() ?? "";
  return {
    asset: `media/${item.id}${ending}`,
    mime: item.file.type || Media.mimeOf(fileName, item.kind),
    fileName,
  };
}
