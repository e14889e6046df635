import type { Input } from "mediabunny";
import { mayRead } from "../exchange";
import { Media } from "../media/api";
import { whereNow } from "../media/moved";

/** The file behind an address. Those of the media library are at hand: fetching would copy them whole. */
export async function fileAt(url: string): Promise<Blob> {
  const known = Media.list().find((item) => item.url === url)?.file;
  return known ?? (await fetch(url)).blob();
}

/**
 * Reads the tracks of a film or a sound of any container, a few megabytes at a time. Whoever opens it disposes it.
 * In between the file is not held, so that it can be replaced; reading goes on where the medium lies then.
 */
export async function openInput(file: Blob): Promise<Input> {
  const { ALL_FORMATS, CustomSource, Input } = await import("mediabunny");
  const source = new CustomSource({
    getSize: () => file.size,
    read: async (start, end) => {
      await mayRead();
      return new Uint8Array(await whereNow(file).slice(start, end).arrayBuffer());
    },
    // The page stands still while the browser opens a piece: whoever reads on gets larger and larger ones.
    prefetchProfile: "network",
    // Nobody waits for what is read ahead of them: whoever needs it asks again, and hears that the file has gone.
    handleUnhandledError: () => {},
  });
  return new Input({ source, formats: ALL_FORMATS });
}
