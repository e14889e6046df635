/**
 * Messages between the page and the service worker. This file contains only types, because both are built separately.
 */

export interface WorkerMessage {
  type: "SKIP_WAITING" | "INFO" | "ROLLBACK" | "UNPIN";
}

/** The browser has a separate cache for each version of the app. These fields contain the names of the caches. */
export interface CacheMeta {
  current?: string;
  /** Name of the cache with the app's previous version. */
  previous?: string | null;
  /**
   * Name of the cache with an older version to which the user has gone back. The app is then loaded from this cache
   * instead of `current`.
   */
  pinned?: string | null;
  /**
   * Pages that were already open when the app changed to another version go on getting their files from their old
   * cache. This field maps the id of each such page in the browser to the name of its cache.
   */
  pages?: Record<string, string>;
}

export interface CacheInfo {
  version: string;
  current: string;
  previous: string | null;
  pinned: string | null;
  caches: string[];
}
