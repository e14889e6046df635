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
/** `App.state.revision` of the project when this page wrote its copy; null while this page has no copy. */
let copiedRevision: number | null = null;
/**
 * Time at which this page wrote its recovery copy. All windows write to the same place, so another time in the stored
 * copy means that another window has written it.
 */
let copiedAt = 0;

let writtenAt = 0;

/** When this page wrote its last copy, in milliseconds since 1970. */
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
 * Deletes the recovery copy that this page has written, if the library has stored all changes in it. A copy of
 * another window stays.
 */
export async function dropCopy(storedRevision: number): Promise<void> {
  if (copiedRevision === null || copiedRevision > storedRevision) return;
  if ((await App.AutoSave.get())?.at === copiedAt) await App.AutoSave.clear();
}

async function store(without: readonly MediaItem[]): Promise<void> {
  const left = new Set(without.map(({ id }) => id));
  const { blob, revision } = await App.ProjectFile.buildPackage(undefined, { without: left });
  const name = App.project.comp.name || "Dự án";
  const record: RecoverySnapshot = { at: Date.now(), name, size: blob.size, blob, version: App.version };
  await database.run(STORE, "readwrite", (store) => store.put(record, KEY));
  copiedRevision = revision;
  copiedAt = writtenAt = record.at;
}

/**
 * Writes a recovery copy without the media that can't be read. If there isn't enough space for this copy, writes one
 * without any media.
 */
async function storeWhatFits(): Promise<void> {
  try {
    await store(await App.ProjectFile.rescueMedia());
  } catch (error) {
    const media = Media.list();
    if (!media.length) throw error;
    await store(media);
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
