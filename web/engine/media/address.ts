import type { MediaItem } from "../../core/records";

/** Long enough for layers, probes and thumbnails to end what they have begun to load. */
const GRACE = 10_000;

/** Gives a medium's address back. Whatever still loads from it would fail at once, so it goes a little later. */
export function releaseAddress({ url }: Pick<MediaItem, "url">): void {
  if (url) setTimeout(() => URL.revokeObjectURL(url), GRACE);
}
