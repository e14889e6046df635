import type { LibraryItem } from "../../library-api";

/** Where the items lie. */
export interface Shelf {
  /** The ids of all items. */
  ids(): Promise<string[]>;
  /** An item as it was stored; nothing when it is gone. */
  get(id: string): Promise<unknown>;
  /** What an item that can't be read was called. */
  labelOf?(id: string): Promise<string | undefined>;
  /** In place of one with the same id. */
  put(item: LibraryItem): Promise<unknown>;
  remove(id: string): Promise<unknown>;
  /** The page's database that holds them, if one does. */
  database?(): Promise<IDBDatabase>;
  /** Everything is gone when the page closes. */
  passing?: boolean;
}
