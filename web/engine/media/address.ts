import type { MediaItem } from "../../core/records";

/** Milliseconds before a URL is revoked, so that layers, probes and thumbnails can finish loading from it. */
const REVOKE_DELAY_MS = 10_000;

/** Revokes a medium's URL after a delay. Without the delay, everything that still loads from the URL would fail. */
export function releaseAddress({ url }: Pick<MediaItem, "url">): void {
  if (url) setTimeout(() => URL.revokeObjectURL(url), REVOKE_DELAY_MS);
}
