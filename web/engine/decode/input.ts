import type { Input } from "mediabunny";
import { Media } from "../media/api";

/** The file behind an address. Those of the media library are at hand: fetching would copy them whole. */
export async function fileAt(url: string): Promise<Blob> {
  const known = Media.list().find((item) => item.url === url)?.file;
  return known ?? (await fetch(url)).blob();
}

/** Reads the tracks of a film or a sound of any container, a few megabytes at a time. Whoever opens it disposes it. */
export async function openInput(file: Blob): Promise<Input> {
  const { ALL_FORMATS, BlobSource, Input } = await import("mediabunny");
  return new Input({ source: new BlobSource(file), formats: ALL_FORMATS });
}
