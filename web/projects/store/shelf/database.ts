import type { LibraryMediaRecord, LibraryProjectMeta } from "../api";
import { writeBeside } from "../text/beside";
import type { ProjectStorage, StoredProjectChange } from "./api";
import { database, droppedKeys, STORES, writeChange } from "./writing";

const read = <T>(store: string, key: string): Promise<T | undefined> =>
  database.run<T | undefined>(store, "readonly", (one) => one.get(key));

/** Number of films being written now. Meanwhile the database blocks all other access to the `media` store. */
let runningFilmWrites = 0;

/**
 * Returns the object stores into which a save writes. While a film is being written, the database locks the store
 * `media`. The save then writes its files into the store `pkg` instead of waiting.
 */
const storesFor = ({ files }: StoredProjectChange): string[] =>
  files?.size && !runningFilmWrites ? STORES : STORES.filter((name) => name !== "media");

async function write(
  id: string,
  seen: LibraryProjectMeta | undefined,
  { text, ...change }: StoredProjectChange,
): Promise<boolean> {
  const stores = storesFor(change);
  const isLong = text !== undefined && typeof text !== "string";
  const done = isLong ? await writeBeside(text, { id, seen, change, stores }) : undefined;
  return done ?? writeChange({ id, seen, change: { ...change, text: text && String(text) }, stores });
}

function deleteMedia(keys: readonly string[]): void {
  if (!keys.length) return;
  const deleted = database.transact(["media"], "readwrite", (transaction) => {
    for (const key of keys) transaction.objectStore("media").delete(key);
  });
  // Files that couldn't be deleted are deleted at a later start.
  deleted.catch((error) => console.warn("[Thư viện dự án]", error));
}

/**
 * Deletes files that no project refers to. They remain if the page was closed in the middle of a save or a deletion.
 */
export async function deleteStrays(): Promise<void> {
  const keys = await database.run("media", "readonly", (store) => store.getAllKeys());
  // Read the projects after the files. A project lists each file before the file is written. If the projects were
  // read first, a file that is written meanwhile would seem to be unused and be deleted.
  const named = new Set((await databaseStorage.list()).flatMap(({ media }) => media));
  deleteMedia(keys.map(String).filter((key) => !named.has(key)));
}

/** Stores the library in the browser's own database. */
export const databaseStorage: ProjectStorage = {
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
      if (!(await write(id, seen, change))) continue;
      deleteMedia(droppedKeys(seen, change));
      return true;
    }
  },

  async add(id, files) {
    runningFilmWrites++;
    try {
      await database.transact(["media"], "readwrite", (transaction) => {
        for (const [key, record] of files) transaction.objectStore("media").put(record, key);
      });
    } finally {
      runningFilmWrites--;
    }
    const named = (await databaseStorage.get(id))?.media ?? [];
    deleteMedia([...files.keys()].filter((key) => !named.includes(key)));
  },

  async storage() {
    const { storage } = navigator;
    const figures = await storage?.estimate?.().catch(() => undefined);
    const persisted = await storage?.persisted?.().catch(() => false);
    return { usage: figures?.usage ?? 0, quota: figures?.quota ?? 0, persisted: persisted ?? false };
  },
};
