import { answerOf, Database } from "../../core/database";
import type { SoundLength } from "./quick";

const STORE = "lengths";
const database = new Database("kivrel-sounds", 1, (made) => made.createObjectStore(STORE));

/**
 * When the database contains the lengths of this many recordings, it is emptied. Each recording takes some kilobytes.
 */
const MAX_ENTRIES = 500;
/**
 * A file is recognised by its size and by samples of its content. The samples have `SAMPLE_BYTES` bytes each and are
 * spread over the whole file.
 */
const SAMPLE_BYTES = 64;
const SAMPLE_COUNT = 16;

async function keyOf(file: Blob): Promise<IDBValidKey> {
  const samples = Array.from({ length: SAMPLE_COUNT }, (_, i) => {
    const at = Math.floor(((file.size - SAMPLE_BYTES) * i) / (SAMPLE_COUNT - 1));
    return file.slice(at, at + SAMPLE_BYTES);
  });
  return [file.size, await new Blob(samples).arrayBuffer()];
}

/**
 * Returns the length of a recording that was read before, and its marks: places in the file whose time is known.
 * Reading a recording takes seconds, but users want to play a project as soon as it is open.
 */
export async function knownLength(file: Blob): Promise<SoundLength | undefined> {
  const key = await keyOf(file);
  return database
    .run<SoundLength | undefined>(STORE, "readonly", (store) => store.get(key))
    .catch(() => undefined);
}

/**
 * Remembers the length of a recording, and the places at which its playback can start, for the next time the project is
 * opened.
 */
export async function rememberLength(file: Blob, length: SoundLength): Promise<void> {
  const key = await keyOf(file);
  await database
    .transact([STORE], "readwrite", async (transaction) => {
      const store = transaction.objectStore(STORE);
      if ((await answerOf(store.count())) >= MAX_ENTRIES) await answerOf(store.clear());
      await answerOf(store.put(length, key));
    })
    // The browser may refuse to store the length, for example in a private window. The next session then measures the
    // recording again.
    .catch(() => {});
}
