/*
 * Keeps single values and backup records in two object stores of one IndexedDB database. Values go
 * through `db`, whose calls all pass through `run`; backups use `database` directly.
 */
import { Database } from "../../../core/database";

const VALUES = "kv";
export const BACKUPS = "backups";

export const database = new Database("svl-ipad", 1, (db) => {
  // This store has no key path, so `put` must pass the key beside the value.
  if (!db.objectStoreNames.contains(VALUES)) db.createObjectStore(VALUES);
  if (!db.objectStoreNames.contains(BACKUPS))
    db.createObjectStore(BACKUPS, { keyPath: "id", autoIncrement: true });
});

async function run<T>(
  mode: "readonly" | "readwrite",
  work: (store: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  if (typeof indexedDB === "undefined") throw new Error("Không có IndexedDB");
  return database.run(VALUES, mode, work);
}

/** Reads and writes single values in the browser's database. */
export const db = {
  get: (key: string) => run<unknown>("readonly", (store) => store.get(key)),
  put: (key: string, value: unknown) => run("readwrite", (store) => store.put(value, key)),
  del: (key: string) => run("readwrite", (store) => store.delete(key)),
};
