import type { LibraryItem } from "../../library-api";
import type { Shelf } from "./api";
import { databaseShelf } from "./database";
import { hostShelf } from "./host";

/**
 * Keeps the user's library in memory until the page closes. This is only used if the browser has no database, for
 * example in a private window.
 */
function memoryShelf(): Shelf {
  const items = new Map<string, LibraryItem>();
  return {
    passing: true,
    ids: async () => [...items.keys()],
    get: async (id) => items.get(id),
    put: async (item) => items.set(item.id, item),
    remove: async (id) => items.delete(id),
  };
}

async function choose(): Promise<Shelf> {
  const host = globalThis.svlNative?.characters;
  if (host) return hostShelf(host);
  try {
    await databaseShelf.ids();
    return databaseShelf;
  } catch (error) {
    console.warn("[Thư viện]", error);
    return memoryShelf();
  }
}

let chosen: Promise<Shelf> | undefined;

/**
 * Returns the storage of the user's library: files of the desktop program, else a database of the browser, else
 * memory. The first call chooses the storage.
 */
export function shelf(): Promise<Shelf> {
  chosen ??= choose();
  return chosen;
}
