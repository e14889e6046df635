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
/** `App.state.revision` of the project in this page's copy; null while there is none. */
let copied: number | null = null;
/** The time that this copy bears: other windows write theirs to the same place. */
let copiedAt = 0;

let writtenAt = 0;

/** When this page wrote its last copy. */
export const lastCopy = (): number => writtenAt;

/** The copy holds the project as it is now. */
export const isCopied = (): boolean => copied === App.state.revision;

/** The copy that was found is that of the open project from now on. */
export function adoptCopy({ at }: RecoverySnapshot): void {
  copied = App.state.revision;
  copiedAt = at;
}

App.on("project:changed", ({ reset }) => {
  // The copy is that of the project before; what is stored from now on doesn't stand for it.
  if (reset) copied = null;
});

/** Deletes this page's copy once all that is in it has been stored elsewhere. Another window's stays. */
export async function dropCopy(storedRevision: number): Promise<void> {
  if (copied === null || copied > storedRevision) return;
  if ((await App.AutoSave.get())?.at === copiedAt) await App.AutoSave.clear();
}

async function store(without: readonly MediaItem[]): Promise<void> {
  const left = new Set(without.map(({ id }) => id));
  const { blob, revision } = await App.ProjectFile.buildPackage(undefined, { without: left });
  const name = App.project.comp.name || "Dự án";
  const record: RecoverySnapshot = { at: Date.now(), name, size: blob.size, blob, version: App.version };
  await database.run(STORE, "readwrite", (store) => store.put(record, KEY));
  copied = revision;
  copiedAt = writtenAt = record.at;
}

/** One lost file must not cost the whole copy, nor media for which there is no room: they are left out. */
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
      copied = null;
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
