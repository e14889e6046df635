/**
 * Messages between the page and the service worker. This file contains only types, because both are built separately.
 */

export interface WorkerMessage {
  type: "SKIP_WAITING" | "INFO" | "ROLLBACK" | "UNPIN";
}

/** Names of the browser's caches. Each cache contains one version of the app. */
export interface CacheMeta {
  current?: string;
  /** The app's version before the current one. */
  previous?: string | null;
  /** Version of the app that is served instead of the current one, because the user has gone back to it. */
  pinned?: string | null;
}

export interface CacheInfo {
  version: string;
  current: string;
  previous: string | null;
  pinned: string | null;
  caches: string[];
}
