import { answerOf, Database } from "../../core/database";
import type { LibraryMediaRecord, LibraryProjectMeta } from "./api";

/**
 * A project is its entry in `meta`, its document in `json`, and a record in `media` for each of its files, so
 * that saving a change writes little more than the document. `pkg` holds whole packages of an older version.
 */
export const STORES = ["meta", "json", "media", "pkg"];

export const database = new Database("svl-projects", 1, (db) => {
  for (const name of STORES) if (!db.objectStoreNames.contains(name)) db.createObjectStore(name);
});

export interface Stores {
  meta: IDBObjectStore;
  json: IDBObjectStore;
  media: IDBObjectStore;
  pkg: IDBObjectStore;
}

/** One transaction over everything: a project is written, copied or removed as a whole or not at all. */
export function change<T>(work: (stores: Stores) => T | Promise<T>): Promise<T> {
  return database.transact(STORES, "readwrite", (transaction) => {
    const store = (name: string) => transaction.objectStore(name);
    return work({ meta: store("meta"), json: store("json"), media: store("media"), pkg: store("pkg") });
  });
}

export function read<T>(store: string, key: string): Promise<T | undefined> {
  return database.run<T | undefined>(store, "readonly", (one) => one.get(key));
}

export const metaIn = ({ meta }: Stores, id: string): Promise<LibraryProjectMeta | undefined> =>
  answerOf(meta.get(id));

export const mediaKey = (projectId: string, mediaId: string): string => `${projectId}|${mediaId}`;

export const readMedium = (projectId: string, mediaId: string) =>
  read<LibraryMediaRecord>("media", mediaKey(projectId, mediaId));

const random = () => Math.random().toString(36).slice(2, 6);

export const newProjectId = (): string => `p${Date.now().toString(36)}${random()}`;

export const newStamp = (): string => random() + random() + Date.now().toString(36);
