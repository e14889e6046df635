import { answerOf, Database } from "../../../core/database";
import type { LibraryMediaRecord, LibraryProjectMeta } from "../api";
import type { Shelf, ShelfChange } from "./api";

/**
 * A project is its entry in `meta`, its document in `json`, and a record in `media` for each of its files, so
 * that saving a change writes little more than the document. `pkg` holds whole packages of an older version.
 */
export const STORES = ["meta", "json", "media", "pkg"];

export const database = new Database("svl-projects", 1, (db) => {
  for (const name of STORES) if (!db.objectStoreNames.contains(name)) db.createObjectStore(name);
});

const read = <T>(store: string, key: string): Promise<T | undefined> =>
  database.run<T | undefined>(store, "readonly", (one) => one.get(key));

function apply(
  transaction: IDBTransaction,
  id: string,
  found: LibraryProjectMeta | undefined,
  { meta, text, pack, files }: ShelfChange,
): void {
  const store = (name: string) => transaction.objectStore(name);
  for (const key of found?.media ?? []) if (!meta?.media.includes(key)) store("media").delete(key);
  for (const [key, record] of files ?? []) store("media").put(record, key);
  if (text !== undefined) store("json").put(text, id);
  if (pack) store("pkg").put(pack, id);
  if (meta) store("meta").put(meta, id);
  else for (const name of ["meta", "json", "pkg"]) store(name).delete(id);
  if (meta?.kind === "json" && found?.kind === "pkg") store("pkg").delete(id);
}

/** A database of the page, in the browser's own storage. */
export const databaseShelf: Shelf = {
  list: () => database.run<LibraryProjectMeta[]>("meta", "readonly", (store) => store.getAll()),
  get: (id) => read("meta", id),
  text: (id) => read("json", id),
  pack: (id) => read("pkg", id),

  async files(_id, keys) {
    const one = async (key: string) => {
      const record = await read<LibraryMediaRecord>("media", key).catch(() => undefined);
      return record ? [[key, record] as const] : [];
    };
    return new Map((await Promise.all(keys.map(one))).flat());
  },

  change: (id, decide) =>
    database.transact(STORES, "readwrite", async (transaction) => {
      const found: LibraryProjectMeta | undefined = await answerOf(transaction.objectStore("meta").get(id));
      const change = decide(found);
      if (change) apply(transaction, id, found, change);
      return Boolean(change);
    }),

  async storage() {
    const { storage } = navigator;
    const figures = await storage?.estimate?.().catch(() => undefined);
    const persisted = await storage?.persisted?.().catch(() => false);
    return { usage: figures?.usage ?? 0, quota: figures?.quota ?? 0, persisted: persisted ?? false };
  },
};
