/**
 * The browser writes its key-value store to the disk only after a while: whoever logs out or loses power soon after
 * saving a motion would lose it. A second copy lies where it is on the disk at once, and gives back what was lost.
 */

import type { HostLibrary } from "../../main/bridge-types";
import { Database } from "./database";

interface Copy {
  key: string;
  /** Rises with each value of the key. */
  at: number;
  text: string;
}

interface Keeper {
  /** Copies of a later time than that which the function gives for their keys. */
  newer(than: (key: string) => number): Promise<Copy[]>;
  put(copy: Copy): Promise<unknown>;
}

const STORE = "values";

function databaseKeeper(): Keeper {
  const database = new Database("svl-kept", 1, (db) => void db.createObjectStore(STORE, { keyPath: "key" }));
  return {
    newer: async (than) => {
      const all = await database.run<Copy[]>(STORE, "readonly", (store) => store.getAll());
      return all.filter(({ key, at }) => at > than(key));
    },
    put: (copy) => database.run(STORE, "readwrite", (store) => store.put(copy)),
  };
}

function hostKeeper(library: HostLibrary): Keeper {
  const idOf = (key: string) => key.replace(/\W/g, "_");
  return {
    async newer(than) {
      const notes = (await library.list()) as Omit<Copy, "text">[];
      const found = notes.filter(({ key, at }) => at > than(key));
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
const keeper = host ? hostKeeper(host) : databaseKeeper();

/** When each key was last written, in the store that may lose it. */
const TIMES = "svl.kept.v1";

function times(): Record<string, number> {
  try {
    return JSON.parse(localStorage.getItem(TIMES) ?? "{}") ?? {};
  } catch {
    return {};
  }
}

function setTime(key: string, at: number): void {
  try {
    localStorage.setItem(TIMES, JSON.stringify({ ...times(), [key]: at }));
  } catch {
    // The value has taken the last room. Its copy is compared with it at the next start.
  }
}

const waiting = new Map<string, Copy>();
let writing = false;

async function writeAll(): Promise<void> {
  writing = true;
  for (const [key, copy] of waiting) {
    waiting.delete(key);
    await keeper.put(copy).catch((error) => console.warn("[Bản giữ]", key, error));
  }
  writing = false;
}

/** Copies what the key holds from now on. Of quick changes only the last one is written. */
export function keepCopy(key: string, text: string): void {
  const at = Math.max(Date.now(), (times()[key] ?? 0) + 1);
  setTime(key, at);
  waiting.set(key, { key, at, text });
  if (!writing) void writeAll();
}

/** Puts back what the browser has lost; true when there was something. */
export async function giveBack(): Promise<boolean> {
  const known = times();
  let given = false;
  try {
    for (const { key, at, text } of await keeper.newer((key) => known[key] ?? 0)) {
      const same = localStorage.getItem(key) === text;
      if (!same) localStorage.setItem(key, text);
      given ||= !same;
      setTime(key, at);
    }
  } catch (error) {
    // Locked-down browsers have no store for the copies, and full ones no room to give them back.
    console.warn("[Bản giữ]", error);
  }
  return given;
}
