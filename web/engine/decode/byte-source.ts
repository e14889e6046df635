import type { Input } from "mediabunny";

/** Opens a media file of any container format, whose bytes are read with `read`. */
export async function inputOf(
  size: number,
  read: (start: number, end: number) => Promise<Uint8Array>,
): Promise<Input> {
  const { ALL_FORMATS, CustomSource, Input } = await import("mediabunny");
  const source = new CustomSource({
    getSize: () => size,
    read,
    // The page is blocked while the browser opens a part of the file. With this profile, the parts grow while reading
    // goes on, so fewer of them are needed.
    prefetchProfile: "network",
    // Ignore errors while data are read in advance. If the data are needed later, they are read again, and the caller
    // gets the error.
    handleUnhandledError: () => {},
  });
  return new Input({ source, formats: ALL_FORMATS });
}
