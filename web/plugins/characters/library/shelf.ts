import { Database } from "../../../core/database";
import type { LibraryItem } from "../library-api";
import { kindOfCategory } from "./kinds";

/** Where the items lie. */
export interface Shelf {
  /** As they were stored, in the order of their ids. */
  all(): Promise<unknown[]>;
  put(item: LibraryItem): Promise<unknown>;
  remove(id: string): Promise<unknown>;
  /** Everything is gone when the page closes. */
  passing?: boolean;
}

const STORE = "items";

/** Version 1 knew characters only, and no favourites. */
function fillIn(store: IDBObjectStore): void {
  const request = store.openCursor();
  request.onsuccess = () => {
    const cursor = request.result;
    if (!cursor) return;
    const { kind, fav, category } = cursor.value;
    if (!kind || fav === undefined) {
      cursor.update({ ...cursor.value, kind: kind ?? kindOfCategory(category), fav: fav ?? false });
    }
    cursor.continue();
  };
}

const database = new Database("svl-charlib", 2, (db, from, transaction) => {
  if (!db.objectStoreNames.contains(STORE)) db.createObjectStore(STORE, { keyPath: "id" });
  else if (from < 2) fillIn(transaction.objectStore(STORE));
});

const databaseShelf: Shelf = {
  all: () => database.run<unknown[]>(STORE, "readonly", (store) => store.getAll()),
  put: (item) => database.run(STORE, "readwrite", (store) => store.put(item)),
  remove: (id) => database.run(STORE, "readwrite", (store) => store.delete(id)),
};

/** Private windows and locked-down browsers have no database. */
function memoryShelf(): Shelf {
  const items = new Map<string, LibraryItem>();
  return {
    passing: true,
    all: async () => [...items.values()].sort((a, b) => (a.id < b.id ? -1 : 1)),
    put: async (item) => items.set(item.id, item),
    remove: async (id) => items.delete(id),
  };
}

async function choose(): Promise<Shelf> {
  try {
    await database.run(STORE, "readonly", (store) => store.count());
    return databaseShelf;
  } catch (error) {
    console.warn("[Thư viện]", error);
    return memoryShelf();
  }
}

let chosen: Promise<Shelf> | undefined;

/** The same one for as long as the page lives. */
export function shelf(): Promise<Shelf> {
  chosen ??= choose();
  return chosen;
}
