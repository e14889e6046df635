import type { MediaKind } from "../../model/media-item";
import { Media } from "./api";
import { hasOnlySound } from "./film-facts";

/**
 * Returns the kind of a file by what it contains. Voice recorders and downloads give sounds the same names and types as
 * films, such as "voice.webm", so `Media.kindOf` takes them for films.
 */
export async function trueKindOf(file: Blob): Promise<MediaKind | undefined> {
  const { name = "" } = file as Partial<File>;
  const kind = Media.kindOf({ name, type: file.type });
  if (kind !== "video") return kind;
  return (await hasOnlySound(file).catch(() => false)) ? "audio" : "video";
}
