import { answerOf, Database } from "../../../core/database";
import type { LibraryProjectMeta } from "../api";
import type { StoredProjectChange } from "./api";

/**
 * Object stores of the database:
 *
 * - `meta`: description of each project
 *
 * - `json`: document of each project. It is written with every change, so it doesn't contain the media.
 *
 * - `media`: media files and pictures of drawings
 *
 * - `pkg`: project packages of an older version. Also small files that are saved while a film is being written,
 * because the database locks `media` meanwhile.
 */
export const STORES = ["meta", "json", "media", "pkg"];

export const database = new Database("svl-projects", 1, (db) => {
  for (const name of STORES) if (!db.objectStoreNames.contains(name)) db.createObjectStore(name);
});

export const droppedKeys = (found: LibraryProjectMeta | undefined, { meta }: StoredProjectChange): string[] =>
  found?.media.filter((key) => !meta?.media.includes(key)) ?? [];

function apply(
  transaction: IDBTransaction,
  id: string,
  found: LibraryProjectMeta | undefined,
  change: DatabaseChange["change"],
): void {
  const { meta, text, pack, files } = change;
  const store = (name: string) => transaction.objectStore(name);
  const beside = !transaction.objectStoreNames.contains("media");
  for (const [key, record] of files ?? []) {
    if (!beside) store("pkg").delete(key);
    store(beside ? "pkg" : "media").put(record, key);
  }
  if (text !== undefined) store("json").put(text, id);
  if (pack) store("pkg").put(pack, id);
  if (meta) store("meta").put(meta, id);
  else for (const name of ["meta", "json", "pkg"]) store(name).delete(id);
  if (meta?.kind === "json" && found?.kind === "pkg") store("pkg").delete(id);
}

/** A change of one stored project, as it is written to the database. */
export interface DatabaseChange {
  id: string;
  /** The project's stored description on which the change is based; undefined for a new project. */
  seen: LibraryProjectMeta | undefined;
  change: StoredProjectChange & { text?: string };
  /** Names of the object stores into which the change is written. */
  stores: string[];
}

/**
 * Writes a change of a project to the database. `seen`: the project's description when this window last read it. If
 * the description in the database is different, another window has changed the project: returns false and changes
 * nothing.
 */
export const writeChange = ({ id, seen, change, stores }: DatabaseChange): Promise<boolean> =>
  database.transact(stores, "readwrite", async (transaction) => {
    const found: LibraryProjectMeta | undefined = await answerOf(transaction.objectStore("meta").get(id));
    if (JSON.stringify(found) !== JSON.stringify(seen)) return false;
    apply(transaction, id, found, change);
    return true;
  });
