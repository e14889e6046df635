/**
 * Keeps backup copies of `localStorage` values in a second store. Browsers write `localStorage` to disk with a delay,
 * so a new value could be lost if the computer loses power. At the next start, lost values are restored from the
 * backup copies.
 */

import type { HostLibrary } from "../../main/bridge-types";
import { Database } from "./database";

interface Copy {
  key: string;
  /** Time when the value was written, in milliseconds. Always larger than for earlier values of the key. */
  at: number;
  text: string;
}

interface CopyStore {
  /**
   * Returns the backup copies that are newer than the values in `localStorage`. `lastWriteOf` returns when the value
   * with a key was last written there, in milliseconds.
   */
  newer(lastWriteOf: (key: string) => number): Promise<Copy[]>;
  put(copy: Copy): Promise<unknown>;
}

const STORE = "values";

function databaseKeeper(): CopyStore {
  const database = new Database("svl-kept", 1, (db) => void db.createObjectStore(STORE, { keyPath: "key" }));
  return {
    newer: async (lastWriteOf) => {
      const all = await database.run<Copy[]>(STORE, "readonly", (store) => store.getAll());
      return all.filter(({ key, at }) => at > lastWriteOf(key));
    },
    put: (copy) => database.run(STORE, "readwrite", (store) => store.put(copy)),
  };
}

function hostKeeper(library: HostLibrary): CopyStore {
  const idOf = (key: string) => key.replace(/\W/g, "_");
  return {
    async newer(lastWriteOf) {
      const notes = (await library.list()) as Omit<Copy, "text">[];
      const found = notes.filter(({ key, at }) => at > lastWriteOf(key));
      const read = async ({ key, at }: Omit<Copy, "text">): Promise<Copy[]> => {
        const { text } = await library.files(idOf(key), ["text"]);
        return text ? [{ key, at, text: await text.text() }] : [];
      };
      return (await Promise.all(found.map(read))).flat();
    },
    put: ({ key, at, text }) =>
      library.write(idOf(key), { note: { key, at }, keep: [] }, new Map([["text", new Blob([text])]])),
  };
}

const host = globalThis.svlNative?.values;
const copyStore = host ? hostKeeper(host) : databaseKeeper();

/** Name of the `localStorage` entry that tells when each of the other entries was last written. */
const TIMES_KEY = "svl.kept.v1";

function readWriteTimes(): Record<string, number> {
  try {
    return JSON.parse(localStorage.getItem(TIMES_KEY) ?? "{}") ?? {};
  } catch {
    return {};
  }
}

function storeWriteTime(key: string, at: number): void {
  try {
    localStorage.setItem(TIMES_KEY, JSON.stringify({ ...readWriteTimes(), [key]: at }));
  } catch {
    // If `localStorage` is full, the write time can't be stored. At the next start, the copy in the database then
    // counts as newer and replaces the value in `localStorage`.
  }
}

const unwritten = new Map<string, Copy>();
let writing = false;

async function writeAll(): Promise<void> {
  writing = true;
  for (const [key, copy] of unwritten) {
    unwritten.delete(key);
    await copyStore.put(copy).catch((error) => console.warn("[Bản giữ]", key, error));
  }
  writing = false;
}

/**
 * Stores a second copy of a `localStorage` value in a database. If the value changes quickly, only the last one is
 * written.
 */
export function keepCopy(key: string, text: string): void {
  const at = Math.max(Date.now(), (readWriteTimes()[key] ?? 0) + 1);
  storeWriteTime(key, at);
  unwritten.set(key, { key, at, text });
  if (!writing) void writeAll();
}

/**
 * Restores `localStorage` values that were lost, for example in a power failure, from their backup copies. Returns
 * true if any value was restored.
 */
export async function restoreLost(): Promise<boolean> {
  const lastWrites = readWriteTimes();
  let hasRestored = false;
  try {
    for (const { key, at, text } of await copyStore.newer((key) => lastWrites[key] ?? 0)) {
      const same = localStorage.getItem(key) === text;
      if (!same) localStorage.setItem(key, text);
      hasRestored ||= !same;
      storeWriteTime(key, at);
    }
  } catch (error) {
    // Don't disturb the user: if the backup copies can't be read, the program uses the values that are in
    // `localStorage`.
    console.warn("[Bản giữ]", error);
  }
  return hasRestored;
}
