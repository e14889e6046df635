import { Database } from "../../../core/database";

export const STORE = "kv";

/** The browser's database for the recording folder, and for parts of recordings that aren't saved as files yet. */
export const database = new Database("svl-record", 1, (db) => {
  if (!db.objectStoreNames.contains(STORE)) db.createObjectStore(STORE);
});
