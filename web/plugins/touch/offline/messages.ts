/**
 * Messages between the page and the service worker. This file contains only types, because both are built separately.
 */

export interface WorkerMessage {
  type: "SKIP_WAITING" | "INFO" | "ROLLBACK" | "UNPIN";
}

/** The browser has a separate cache for each version of the app. These fields contain the names of the caches. */
export interface CacheMeta {
  current?: string;
  /** Cache with the version before the current one. */
  previous?: string | null;
  /**
   * Cache with the older version to which the user has gone back. This version is used instead of the current one.
   */
  pinned?: string | null;
}

export interface CacheInfo {
  version: string;
  current: string;
  previous: string | null;
  pinned: string | null;
  caches: string[];
}
