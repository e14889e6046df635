import type { MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import type { MediaMeta } from "../../model/media-item";

/** Checksum of each media file that was read completely. With it, the next save need not read the file twice. */
export const checksums = new WeakMap<Blob, number>();

/**
 * Returns what a saved document stores about the file of a medium: its path in the project package, its type and its
 * original name. Returns null if the medium has no readable file.
 */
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
