import { answerOf, Database } from "../../../core/database";
import type { LibraryMediaRecord, LibraryProjectMeta } from "../api";
import type { Shelf, ShelfChange } from "./api";

/**
 * A project is its entry in `meta`, its document in `json`, and a record in `media` for each of its files, so
 * that saving a change writes little more than the document. `pkg` holds whole packages of an older version, and small
 * files that come while a film keeps `media` busy.
 */
export const STORES = ["meta", "json", "media", "pkg"];

export const database = new Database("svl-projects", 1, (db) => {
  for (const name of STORES) if (!db.objectStoreNames.contains(name)) db.createObjectStore(name);
});

const read = <T>(store: string, key: string): Promise<T | undefined> =>
  database.run<T | undefined>(store, "readonly", (one) => one.get(key));

/** Films that are being written. Until they are, nobody else gets at the store of the media. */
let films = 0;

/** The stores that a change writes into. */
const storesFor = ({ files }: ShelfChange): string[] =>
  files?.size && !films ? STORES : STORES.filter((name) => name !== "media");

const droppedKeys = (found: LibraryProjectMeta | undefined, { meta }: ShelfChange): string[] =>
  found?.media.filter((key) => !meta?.media.includes(key)) ?? [];

function apply(
  transaction: IDBTransaction,
  id: string,
  found: LibraryProjectMeta | undefined,
  change: ShelfChange,
): void {
  const { meta, text, pack, files } = change;
  const store = (name: string) => transaction.objectStore(name);
  const beside = !transaction.objectStoreNames.contains("media");
  for (const key of droppedKeys(found, change)) store("pkg").delete(key);
  for (const [key, record] of files ?? []) {
    if (!beside) store("pkg").delete(key);
    store(beside ? "pkg" : "media").put(record, key);
  }
  if (text !== undefined) store("json").put(text, id);
  if (pack) store("pkg").put(pack, id);
  if (meta) store("meta").put(meta, id);
  else for (const name of ["meta", "json", "pkg"]) store(name).delete(id);
  if (meta?.kind === "json" && found?.kind === "pkg") store("pkg").delete(id);
}

function deleteMedia(keys: readonly string[]): void {
  if (!keys.length) return;
  const deleted = database.transact(["media"], "readwrite", (transaction) => {
    for (const key of keys) transaction.objectStore("media").delete(key);
  });
  // What is left is found at a later start.
  deleted.catch((error) => console.warn("[Thư viện dự án]", error));
}

/** Deletes files that no project names: the page was closed before they were noted, or before they were deleted. */
export async function deleteStrays(): Promise<void> {
  const keys = await database.run("media", "readonly", (store) => store.getAllKeys());
  // Asked for afterwards: a project names its files before they come.
  const named = new Set((await databaseShelf.list()).flatMap(({ media }) => media));
  deleteMedia(keys.map(String).filter((key) => !named.has(key)));
}

/** A database of the page, in the browser's own storage. */
export const databaseShelf: Shelf = {
  list: () => database.run<LibraryProjectMeta[]>("meta", "readonly", (store) => store.getAll()),
  get: (id) => read("meta", id),
  text: (id) => read("json", id),
  pack: (id) => read("pkg", id),

  async files(_id, keys) {
    const one = async (key: string) => {
      const from = (store: string) => read<LibraryMediaRecord>(store, key).catch(() => undefined);
      const record = (await from("pkg")) ?? (await from("media"));
      return record ? [[key, record] as const] : [];
    };
    return new Map((await Promise.all(keys.map(one))).flat());
  },

  async change(id, decide) {
    for (;;) {
      const seen = await read<LibraryProjectMeta>("meta", id);
      const change = decide(seen);
      if (!change) return false;
      const done = await database.transact(storesFor(change), "readwrite", async (transaction) => {
        const found: LibraryProjectMeta | undefined = await answerOf(transaction.objectStore("meta").get(id));
        // Another window was quicker: it may change what is to be done.
        if (JSON.stringify(found) !== JSON.stringify(seen)) return false;
        apply(transaction, id, found, change);
        return true;
      });
      if (!done) continue;
      deleteMedia(droppedKeys(seen, change));
      return true;
    }
  },

  async add(id, files) {
    films++;
    try {
      await database.transact(["media"], "readwrite", (transaction) => {
        for (const [key, record] of files) transaction.objectStore("media").put(record, key);
      });
    } finally {
      films--;
    }
    const named = (await databaseShelf.get(id))?.media ?? [];
    deleteMedia([...files.keys()].filter((key) => !named.includes(key)));
  },

  async storage() {
    const { storage } = navigator;
    const figures = await storage?.estimate?.().catch(() => undefined);
    const persisted = await storage?.persisted?.().catch(() => false);
    return { usage: figures?.usage ?? 0, quota: figures?.quota ?? 0, persisted: persisted ?? false };
  },
};
