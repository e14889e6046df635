import { App } from "../../core/app";
import { Database } from "../../core/database";
import type { MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import type { AutoSaveApi, RecoverySnapshot } from "./api";

const STORE = "snap";
const KEY = "current";

const database = new Database("kivrel-autosave", 1, (db) => {
  if (!db.objectStoreNames.contains(STORE)) db.createObjectStore(STORE);
});

let writing = false;
/**
 * `App.state.revision` of the project when this page wrote its recovery copy; null while this page has no recovery
 * copy.
 */
let copiedRevision: number | null = null;
/**
 * Time of the recovery copy that belongs to the open project, in milliseconds since 1970. All windows store their
 * copy in the same place. If the stored copy has another time, another window has written it.
 */
let copiedAt = 0;

let writtenAt = Number.NEGATIVE_INFINITY;

/** Returns the time of `performance.now()` when this page last wrote a recovery copy. */
export const lastCopy = (): number => writtenAt;

/** Whether the recovery copy contains the newest changes. */
export const isCopied = (): boolean => copiedRevision === App.state.revision;

/** Treats a recovery copy from an earlier session as the copy of the open project. */
export function adoptCopy({ at }: RecoverySnapshot): void {
  copiedRevision = App.state.revision;
  copiedAt = at;
}

App.on("project:changed", ({ reset }) => {
  // The recovery copy belongs to the previous project. Storing the new project must not delete this copy.
  if (reset) copiedRevision = null;
});

/**
 * Deletes the recovery copy of the open project, if the project library has stored all changes that the copy
 * contains. If another window has replaced the copy by its own one, the copy stays.
 */
export async function dropCopy(storedRevision: number): Promise<void> {
  if (copiedRevision === null || copiedRevision > storedRevision) return;
  if ((await App.AutoSave.get())?.at === copiedAt) await App.AutoSave.clear();
}

async function storeWithout(without: readonly MediaItem[]): Promise<void> {
  const idsToOmit = new Set(without.map(({ id }) => id));
  const { blob, revision } = await App.ProjectFile.buildPackage(undefined, { without: idsToOmit });
  const name = App.project.comp.name || "Dự án";
  const record: RecoverySnapshot = { at: Date.now(), name, size: blob.size, blob, version: App.version };
  await database.run(STORE, "readwrite", (store) => store.put(record, KEY));
  copiedRevision = revision;
  copiedAt = record.at;
  writtenAt = performance.now();
}

/**
 * Writes a recovery copy of the project without the media that can't be read. If this fails, for example because the
 * storage is full, writes a copy without any media.
 */
async function storeWhatFits(): Promise<void> {
  try {
    await storeWithout(await App.ProjectFile.rescueMedia());
  } catch (error) {
    const media = Media.list();
    if (!media.length) throw error;
    await storeWithout(media);
  }
}

export const copy = {
  async write(force = false) {
    if (writing || (!force && !App.state.dirty)) return false;
    writing = true;
    try {
      await storeWhatFits();
      return true;
    } catch (error) {
      console.warn("[Tự lưu dự phòng]", error);
      return false;
    } finally {
      writing = false;
    }
  },

  async clear() {
    try {
      await database.run(STORE, "readwrite", (store) => store.delete(KEY));
      copiedRevision = null;
      return true;
    } catch {
      return false;
    }
  },

  async get() {
    try {
      const found = await database.run<RecoverySnapshot>(STORE, "readonly", (store) => store.get(KEY));
      return found ?? null;
    } catch {
      return null;
    }
  },
} satisfies Partial<AutoSaveApi>;
