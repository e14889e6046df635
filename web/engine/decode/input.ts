import type { Input } from "mediabunny";
import { noteStep } from "../../core/movement";
import { mayRead } from "../exchange";
import { Media } from "../media/api";
import { currentFile } from "../media/moved";

/**
 * Returns the file behind a URL. Files of the media library are returned directly, since `fetch` would copy them
 * whole.
 */
export async function fileAt(url: string): Promise<Blob> {
  const known = Media.list().find((item) => item.url === url)?.file;
  return known ?? (await fetch(url)).blob();
}

/**
 * Opens a video or audio file of any container format. The caller disposes the returned input.
 *
 * The file is read in parts of a few megabytes and isn't kept open in between, so a save can replace it. Afterwards,
 * the new file with the same content is read.
 */
export async function openInput(file: Blob): Promise<Input> {
  const { ALL_FORMATS, CustomSource, Input } = await import("mediabunny");
  const source = new CustomSource({
    getSize: () => file.size,
    read: async (start, end) => {
      await mayRead();
      const bytes = await currentFile(file).slice(start, end).arrayBuffer();
      noteStep();
      return new Uint8Array(bytes);
    },
    // The page is blocked while the browser opens a part of the file. With this profile, the parts grow while reading
    // goes on, so fewer of them are needed.
    prefetchProfile: "network",
    // Ignore errors while data are read in advance. If the data are needed later, they are read again, and the caller
    // gets the error.
    handleUnhandledError: () => {},
  });
  return new Input({ source, formats: ALL_FORMATS });
}
