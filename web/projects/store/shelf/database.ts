import { answerOf } from "../../../core/database";
import type { LibraryMediaRecord, LibraryProjectMeta } from "../api";
import { roomLeft } from "../shortage";
import { writeInWorker } from "../text/beside";
import type { ProjectStorage, StoredProjectChange } from "./api";
import { copyForBackups, deleteDropped, deleteStrays, heldKeys, keepFromDeletion } from "./unused";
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
  const done = isLong ? await writeInWorker(text, { id, seen, change, stores }) : undefined;
  return done ?? writeChange({ id, seen, change: { ...change, text: text && String(text) }, stores });
}

const files: ProjectStorage["files"] = async (_id, keys) => {
  const one = async (key: string) => {
    const from = (store: string) => read<LibraryMediaRecord>(store, key).catch(() => undefined);
    const record = (await from("pkg")) ?? (await from("media"));
    return record ? [[key, record] as const] : [];
  };
  return new Map((await Promise.all(keys.map(one))).flat());
};

const readFiles = (keys: readonly string[]) => files("", keys);

/**
 * Call this before large files (`added`) are written into the store `media`. Deletes older files with the same keys
 * from the store `pkg`, because they would be found first. Returns the large files, without those that the user has
 * already replaced by others.
 */
const makeWay = (id: string, added: ReadonlyMap<string, LibraryMediaRecord>) =>
  database.transact(["meta", "pkg"], "readwrite", async (transaction) => {
    const meta: LibraryProjectMeta | undefined = await answerOf(transaction.objectStore("meta").get(id));
    const wanted = [...added].filter(([key, { size }]) => (meta?.msize?.[key] ?? size) === size);
    for (const [key] of wanted) transaction.objectStore("pkg").delete(key);
    return wanted;
  });

/** Stores the library in the browser's own database. */
export const databaseStorage: ProjectStorage = {
  list: () => database.run<LibraryProjectMeta[]>("meta", "readonly", (store) => store.getAll()),
  get: (id) => read("meta", id),
  text: (id) => read("json", id),
  pack: (id) => read("pkg", id),

  files,
  held: (keys) => heldKeys(keys),

  async change(id, decide) {
    for (;;) {
      const seen = await read<LibraryProjectMeta>("meta", id);
      const change = decide(seen);
      if (!change) return false;
      keepFromDeletion(change.files?.keys() ?? []);
      if (!(await write(id, seen, change))) continue;
      deleteDropped(droppedKeys(seen, change));
      return true;
    }
  },

  async add(id, added) {
    const keys = [...added.keys()];
    runningFilmWrites++;
    try {
      await copyForBackups(added, readFiles, roomLeft(await databaseStorage.storage()));
      keepFromDeletion(keys);
      const wanted = await makeWay(id, added);
      await database.transact(["media"], "readwrite", (transaction) => {
        for (const [key, record] of wanted) transaction.objectStore("media").put(record, key);
      });
    } finally {
      runningFilmWrites--;
    }
    const named = (await databaseStorage.get(id))?.media ?? [];
    deleteDropped(keys.filter((key) => !named.includes(key)));
  },

  async clearHeld() {
    if (runningFilmWrites) return;
    await deleteStrays(true).catch((error) => console.warn("[Thư viện dự án]", error));
  },

  async storage() {
    const { storage } = navigator;
    const figures = await storage?.estimate?.().catch(() => undefined);
    const persisted = await storage?.persisted?.().catch(() => false);
    return { usage: figures?.usage ?? 0, quota: figures?.quota ?? 0, persisted: persisted ?? false };
  },
};
