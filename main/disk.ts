import { access, constants, type FileHandle, open, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

const MAX_ATTEMPTS = 10;
const RETRY_PAUSE_MS = 100;

/**
 * Runs a file operation and, on Windows, repeats it while another program has the file open. Windows refuses to
 * replace or delete an open file. Virus scanners open each new file for a moment, and a browser keeps its files open
 * for a short time after it ends.
 */
export async function retryWhileInUse<T>(work: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work();
    } catch (error) {
      const mayBeInUse = ["EPERM", "EACCES", "EBUSY", "ENOTEMPTY"].includes(
        (error as NodeJS.ErrnoException).code ?? "",
      );
      if (process.platform !== "win32" || !mayBeInUse || attempt === MAX_ATTEMPTS) throw error;
      await pause(RETRY_PAUSE_MS);
    }
  }
}

/**
 * Tells whether a file could not be replaced because another program has it open. Windows reports the same error for
 * a missing write permission.
 */
async function inUse(error: unknown, target: string): Promise<boolean> {
  if (process.platform !== "win32" || (error as NodeJS.ErrnoException).code !== "EPERM") return false;
  return access(target, constants.W_OK).then(
    () => true,
    () => false,
  );
}

export async function replaceFile(part: string, target: string): Promise<void> {
  try {
    await retryWhileInUse(() => rename(part, target));
  } catch (error) {
    throw (await inUse(error, target)) ? Object.assign(new Error("In use"), { code: "EBUSY" }) : error;
  }
}

/** Opens a file for writing. A virus scanner may still be reading what was written before. */
export const openWhenFree = (path: string, flags: string, mode?: number): Promise<FileHandle> =>
  retryWhileInUse(() => open(path, flags, mode));

/** Deletes a file or folder, if it exists. */
export const remove = (path: string): Promise<void> =>
  retryWhileInUse(() => rm(path, { recursive: true, force: true }));

/**
 * Flushes a folder to the disk. Without the flush, a power cut may undo the renaming or creation of files in the
 * folder. Some folders can be written but not opened; their files still count as saved.
 */
export async function syncFolder(folder: string): Promise<void> {
  if (process.platform === "win32") return;
  const handle = await open(folder, "r").catch(() => undefined);
  await handle?.sync().catch(() => {});
  await handle?.close();
}

/**
 * Makes sure that a power cut doesn't undo the renaming of a file. Windows can't flush folders, but flushing the file
 * also writes the changes of names that were made before.
 */
export async function syncName(path: string): Promise<void> {
  if (process.platform !== "win32") return syncFolder(dirname(path));
  const file = await open(path, "r+").catch(() => undefined);
  await file?.sync().catch(() => {});
  await file?.close();
}
