import type { LibraryItem } from "../../library-api";

/** Storage of the library items: a database of the browser, the desktop host, or memory. */
export interface LibraryStorage {
  /** Returns the ids of all stored items. */
  ids(): Promise<string[]>;
  /** Returns an item as it was stored; undefined if it doesn't exist. */
  get(id: string): Promise<unknown>;
  /** Returns the name of an item that is damaged, so that the user can be told. */
  labelOf?(id: string): Promise<string | undefined>;
  /** Stores an item. An item with the same id is replaced. */
  put(item: LibraryItem): Promise<unknown>;
  remove(id: string): Promise<unknown>;
  /** The IndexedDB database that contains the items, if there is one. */
  database?(): Promise<IDBDatabase>;
  /** True if library items are only stored in memory, so that they are lost when the page closes. */
  onlyInMemory?: boolean;
}
