/** Deletes files in the browser's database that no project contains any more, unless a backup still needs them. */
import { sameBytes } from "../../../engine/media/arrivals";
import type { LibraryMediaRecord, LibraryProjectMeta } from "../api";
import { mediaHolders, replacedKey } from "./api";
import { database } from "./writing";

/**
 * The tables of the database that contain files of projects. The keys of these files contain "|". Keys without "|"
 * belong to whole project packages.
 */
const FILE_STORES = ["media", "pkg"];

/**
 * Returns the keys of those files that are still needed, for example by a backup. Rejects if that can't be found out.
 */
export async function heldKeys(keys: readonly string[], isSpaceShort = false): Promise<readonly string[]> {
  return (await Promise.all([...mediaHolders].map((holder) => holder.held(keys, isSpaceShort)))).flat();
}

/** For each running deletion, the keys that it is going to delete. */
const deletions = new Set<Set<string>>();

/** Call this right before files are stored, so that a deletion that was decided earlier doesn't hit the new files. */
export function keepFromDeletion(keys: Iterable<string>): void {
  const stored = [...keys];
  for (const doomed of deletions) for (const key of stored) doomed.delete(key);
}

/** Deletes the files, except those whose keys `findNeeded` returns. If `findNeeded` fails, all files stay. */
async function deleteUnless(
  keys: readonly string[],
  findNeeded: () => Promise<Iterable<string>>,
): Promise<void> {
  if (!keys.length) return;
  const doomed = new Set(keys);
  deletions.add(doomed);
  try {
    for (const key of await findNeeded()) doomed.delete(key);
    // The files are in two stores, `media` and `pkg`, and each store gets a transaction of its own. While a film is
    // being written, the database locks `media`. A common transaction would wait for the film, and other saves, which
    // need `pkg`, would wait for this transaction.
    const deleteFrom = (name: string) =>
      database.transact([name], "readwrite", (transaction) => {
        for (const key of doomed) transaction.objectStore(name).delete(key);
      });
    if (doomed.size) await Promise.all(FILE_STORES.map(deleteFrom));
  } finally {
    deletions.delete(doomed);
  }
}

/** Deletes files that were removed from a project. Files that can't be deleted now are deleted at a later start. */
export function deleteDropped(keys: readonly string[]): void {
  deleteUnless(keys, () => heldKeys(keys)).catch((error) => console.warn("[Thư viện dự án]", error));
}

async function storedKeys(): Promise<string[]> {
  const keysIn = (name: string) => database.run(name, "readonly", (store) => store.getAllKeys());
  const keys = (await Promise.all(FILE_STORES.map(keysIn))).flat().map(String);
  return keys.filter((key) => key.includes("|"));
}

async function keysOfProjects(): Promise<string[]> {
  const all = await database.run<LibraryProjectMeta[]>("meta", "readonly", (store) => store.getAll());
  return all.flatMap(({ media }) => media);
}

/**
 * Deletes files that neither a project nor a backup needs. Such files remain if the page was closed in the middle of a
 * save or a deletion, or if the backup that needed them was deleted.
 */
export async function deleteStrays(isSpaceShort = false): Promise<void> {
  const keys = await storedKeys();
  // Read the projects after the files. A project lists each file before the file is written. If the projects were
  // read first, a file that is written meanwhile would seem to be unused and be deleted.
  await deleteUnless(keys, async () => {
    const named = new Set(await keysOfProjects());
    const others = keys.filter((key) => !named.has(key));
    return [...named, ...(await heldKeys(others, isSpaceShort))];
  });
}

type ReadFiles = (keys: readonly string[]) => Promise<Map<string, LibraryMediaRecord>>;

/**
 * The files in `added` are about to replace stored films. Copies those films that a backup still needs, and stores the
 * copies under other keys. If the free space (`room`, in bytes) isn't enough for a copy and the new files, leaves out
 * the copy.
 */
export async function copyForBackups(
  added: ReadonlyMap<string, LibraryMediaRecord>,
  read: ReadFiles,
  room: number,
): Promise<void> {
  let left = room;
  for (const { size } of added.values()) left -= size;
  try {
    for (const [key, record] of await read(await heldKeys([...added.keys()]))) {
      const copy = replacedKey(key, record.size);
      if (!(await heldKeys([copy])).length || (await read([copy])).size) continue;
      // No copy is needed if the new file contains the same film as the stored one, for example after an undo.
      if (record.size > left || (await sameBytes(record.blob, added.get(key)!.blob))) continue;
      left -= record.size;
      await database.run("media", "readwrite", (store) => store.put(record, copy));
    }
  } catch (error) {
    console.warn("[Thư viện dự án]", error);
  }
}
