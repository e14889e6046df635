/** What the page and the service worker agree on. Types only: both are built apart. */

export interface WorkerMessage {
  type: "SKIP_WAITING" | "INFO" | "ROLLBACK" | "UNPIN";
}

/** Names of caches, which hold a version each. */
export interface CacheMeta {
  current?: string;
  /** The version before. */
  previous?: string | null;
  /** Served in place of the current one, after the user has gone back to it. */
  pinned?: string | null;
}

export interface CacheInfo {
  version: string;
  current: string;
  previous: string | null;
  pinned: string | null;
  caches: string[];
}
