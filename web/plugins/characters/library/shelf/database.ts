import { Database } from "../../../../core/database";
import { kindOfCategory } from "../kinds";
import type { LibraryStorage } from "./api";

const STORE = "items";

/** Adds the fields that items of database version 1 lack. Version 1 had only characters and no favourites. */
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

export function databaseAt(name: string): LibraryStorage {
  const database = new Database(name, 2, (db, from, transaction) => {
    if (!db.objectStoreNames.contains(STORE)) db.createObjectStore(STORE, { keyPath: "id" });
    else if (from < 2) fillIn(transaction.objectStore(STORE));
  });
  return {
    database: () => database.open(),
    ids: () => database.run(STORE, "readonly", (store) => store.getAllKeys()) as Promise<string[]>,
    get: (id) => database.run<unknown>(STORE, "readonly", (store) => store.get(id)),
    put: (item) => database.run(STORE, "readwrite", (store) => store.put(item)),
    remove: (id) => database.run(STORE, "readwrite", (store) => store.delete(id)),
  };
}

/** Stores the user's library of characters and media in the browser's IndexedDB. */
export const databaseStorage = databaseAt("svl-charlib");
