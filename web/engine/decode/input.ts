import type { Input } from "mediabunny";
import { noteStep } from "../../core/movement";
import { mayRead } from "../exchange";
import { Media } from "../media/api";
import { currentFile } from "../media/moved";
import { inputOf } from "./byte-source";

/**
 * Returns the file behind a URL. Files of the media library are returned directly, since `fetch` would copy them
 * whole.
 */
export async function fileAt(url: string): Promise<Blob> {
  const known = Media.list().find((item) => item.url === url)?.file;
  return known ?? (await fetch(url)).blob();
}

/** Reads a part of a media file. A save may replace the file before and afterwards, but not meanwhile. */
export async function readBytes(file: Blob, start: number, end: number): Promise<Uint8Array<ArrayBuffer>> {
  await mayRead();
  const bytes = await currentFile(file).slice(start, end).arrayBuffer();
  noteStep();
  return new Uint8Array(bytes);
}

/**
 * Opens a video or audio file of any container format. The caller disposes the returned input.
 *
 * The file is only open while a few megabytes of it are read, so a save can replace it in between. Reading then
 * continues in the new file, which has the same content.
 */
export const openInput = (file: Blob): Promise<Input> =>
  inputOf(file.size, (start, end) => readBytes(file, start, end));

/** Whether the pictures of a film may be transparent. Films that can't be read here count as opaque. */
export async function isTransparentFilm(file: Blob): Promise<boolean> {
  const input = await openInput(file);
  try {
    return Boolean(await (await input.getPrimaryVideoTrack())?.canBeTransparent());
  } catch {
    return false;
  } finally {
    input.dispose();
  }
}
