import { closeSync, mkdirSync, openSync, rmSync, statSync, utimesSync } from "node:fs";
import { dirname } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

/** Milliseconds after which a lock file is ignored, because the process that created it must have crashed. */
const MAX_LOCK_AGE_MS = 5000;
const RENEWAL_MS = 500;
const RETRY_MS = 200;

/** Creates the lock file and returns true, or returns false if another process holds the lock. */
export function acquireLock(file) {
  try {
    closeSync(openSync(file, "wx"));
    return true;
  } catch (error) {
    if (error.code !== "EEXIST") throw error;
    const age = Date.now() - (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
    // A lock file with a time in the future was created before the clock was set back.
    if (Math.abs(age) > MAX_LOCK_AGE_MS) rmSync(file, { force: true });
    return false;
  }
}

/**
 * Runs the work while no other process runs work with the same lock file. Waits for the others first. The work must not
 * block this process for long, because the lock file is renewed twice a second.
 */
export async function alone(lock, work) {
  mkdirSync(dirname(lock), { recursive: true });
  for (let isTold = false; !acquireLock(lock); isTold = true) {
    if (!isTold) console.log("Waiting for another start of the program …");
    await pause(RETRY_MS);
  }
  const release = () => rmSync(lock, { force: true });
  const renew = () => {
    const now = new Date();
    try {
      utimesSync(lock, now, now);
    } catch {
      // Some network drives refuse to change a file's time. The work is more important than the lock.
    }
  };
  const timer = setInterval(renew, RENEWAL_MS);
  process.once("exit", release);
  try {
    return await work();
  } finally {
    clearInterval(timer);
    process.off("exit", release);
    release();
  }
}
