import { Database } from "../../../core/database";

export const STORE = "kv";

/** Stores the recording folder, and the pieces of recordings until their files are saved. */
export const database = new Database("svl-record", 1, (db) => {
  if (!db.objectStoreNames.contains(STORE)) db.createObjectStore(STORE);
});
