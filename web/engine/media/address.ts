import type { MediaItem } from "../../core/records";

/**
 * Milliseconds for which the URL of a media file stays valid after the project stops using the file. Layers and
 * thumbnails may still be loading from the URL.
 */
const REVOKE_DELAY_MS = 10_000;

/** Revokes a medium's URL after a delay. Without the delay, everything that still loads from the URL would fail. */
export function releaseAddress({ url }: Pick<MediaItem, "url">): void {
  if (url) setTimeout(() => URL.revokeObjectURL(url), REVOKE_DELAY_MS);
}
