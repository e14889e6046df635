import { access, constants, open, rename, rm } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";

const TRIES = 10;
const BETWEEN = 100;

/**
 * Windows lets nobody replace or delete a file that somebody reads. Virus scanners do that with every new file for a
 * moment, and a browser that has just ended holds its own a little longer.
 */
export async function patiently<T>(work: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await work();
    } catch (error) {
      const held = ["EPERM", "EACCES", "EBUSY", "ENOTEMPTY"].includes(
        (error as NodeJS.ErrnoException).code ?? "",
      );
      if (process.platform !== "win32" || !held || attempt === TRIES) throw error;
      await pause(BETWEEN);
    }
  }
}

/** Windows reports a file that is in use as one that the user may not write. */
async function inUse(error: unknown, target: string): Promise<boolean> {
  if (process.platform !== "win32" || (error as NodeJS.ErrnoException).code !== "EPERM") return false;
  return access(target, constants.W_OK).then(
    () => true,
    () => false,
  );
}

export async function replace(part: string, target: string): Promise<void> {
  try {
    await patiently(() => rename(part, target));
  } catch (error) {
    throw (await inUse(error, target)) ? Object.assign(new Error("In use"), { code: "EBUSY" }) : error;
  }
}

export const removeFolder = (folder: string): Promise<void> =>
  patiently(() => rm(folder, { recursive: true, force: true }));

/** Renaming is certain only once the folder itself is on the disk. */
export async function syncFolder(folder: string): Promise<void> {
  if (process.platform === "win32") return;
  const handle = await open(folder, "r");
  await handle.sync().catch(() => {});
  await handle.close();
}
