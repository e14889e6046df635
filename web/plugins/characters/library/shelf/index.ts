import type { LibraryItem } from "../../library-api";
import type { LibraryStorage } from "./api";
import { databaseStorage } from "./database";
import { hostStorage } from "./host";

/**
 * Keeps the user's library in memory until the page closes. This is only used if the browser has no database, for
 * example in a private window.
 */
function memoryStorage(): LibraryStorage {
  const items = new Map<string, LibraryItem>();
  return {
    onlyInMemory: true,
    ids: async () => [...items.keys()],
    get: async (id) => items.get(id),
    put: async (item) => items.set(item.id, item),
    remove: async (id) => items.delete(id),
  };
}

async function choose(): Promise<LibraryStorage> {
  const host = globalThis.svlNative?.characters;
  if (host) return hostStorage(host);
  try {
    await databaseStorage.ids();
    return databaseStorage;
  } catch (error) {
    console.warn("[Thư viện]", error);
    return memoryStorage();
  }
}

let chosen: Promise<LibraryStorage> | undefined;

/**
 * Returns the storage of the user's library: files of the desktop program, else a database of the browser, else
 * memory. The first call chooses the storage.
 */
export function libraryStorage(): Promise<LibraryStorage> {
  chosen ??= choose();
  return chosen;
}
