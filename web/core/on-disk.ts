import { answerOf, Database } from "./database";

const STORE = "parts";
const database = new Database("kivrel-unfinished", 1, (made) => made.createObjectStore(STORE));

/** Database entries that are older than this are remains: the program ended before it could delete them. */
const LEFT_BEHIND_AFTER_MS = 24 * 60 * 60 * 1000;

/** Returns how many more bytes the browser can store for the program, or infinity if that is unknown. */
async function roomLeft(): Promise<number> {
  const { quota, usage = 0 } = (await navigator.storage?.estimate?.()) ?? {};
  return quota ? quota - usage : Number.POSITIVE_INFINITY;
}

/**
 * Moves bytes from memory to the disk. Returns a blob with the same content, which is read from the disk when it is
 * needed, or the given one if the browser can't store it.
 *
 * `reservedBytes` is disk space that must remain free, for example for the file that will contain these bytes.
 *
 * The entry in the database is deleted at once. The browser keeps its content until no blob uses it any more, so nobody
 * has to clean up.
 */
export async function onDisk(blob: Blob, reservedBytes = 0): Promise<Blob> {
  if ((await roomLeft().catch(() => 0)) < blob.size + reservedBytes) return blob;
  const now = Date.now();
  const key = [now, Math.random()];
  try {
    await database.run(STORE, "readwrite", (store) => store.put(blob, key));
    const stored = await database.run<Blob>(STORE, "readonly", (store) => store.get(key));
    return stored?.size === blob.size ? stored : blob;
  } catch {
    return blob;
  } finally {
    void database
      .transact([STORE], "readwrite", (transaction) => {
        const store = transaction.objectStore(STORE);
        store.delete(IDBKeyRange.upperBound([now - LEFT_BEHIND_AFTER_MS]));
        return answerOf(store.delete(key));
      })
      .catch(() => {});
  }
}
