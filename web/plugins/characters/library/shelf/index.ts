import type { LibraryItem } from "../../library-api";
import type { Shelf } from "./api";
import { databaseShelf } from "./database";
import { hostShelf } from "./host";

/** Keeps the library in memory. Private windows and restricted browsers may have no database. */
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
 * Returns the storage of the library: the desktop host, a database of the browser, or memory. The first call chooses
 * it.
 */
export function shelf(): Promise<Shelf> {
  chosen ??= choose();
  return chosen;
}
