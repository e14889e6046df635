import { answerOf } from "../../../core/database";
import { database, STORE } from "./database";
import { isFull } from "./room";

/** Database key of one part of a recording: the recording's start time, and the part's index. */
type Key = [start: number, number: number];

const allOf = (start: number) => IDBKeyRange.bound([start], [start, []]);

/**
 * Returns the name of the browser lock that a page holds while it records or saves. If nobody holds the lock of an
 * unsaved recording, the page has crashed or was closed, and the recording can be restored.
 */
const lockOf = (start: number) => `svl-record-${start}`;

/**
 * Stores a recording piece by piece in the browser's database. A crash then loses only the last moment, and long
 * recordings don't fill the memory.
 */
export class PieceKeeper {
  #stored = 0;
  #writing: Promise<void> | null = null;
  #releaseLock = () => {};

  constructor(
    private readonly start: number,
    /**
     * Parts of the recording. Each part is replaced by its copy in the database as soon as it is stored, which frees
     * memory.
     */
    private readonly pieces: Blob[],
    /** Called when a part can't be stored because the disk is full. */
    private readonly onDiskFull: () => void = () => {},
  ) {
    const done = new Promise<void>((resolve) => {
      this.#releaseLock = resolve;
    });
    navigator.locks?.request(lockOf(start), () => done).catch(() => {});
    // Request permanent storage. Otherwise browsers may delete the stored recording when the disk is nearly full.
    navigator.storage?.persist?.().catch(() => {});
  }

  add(piece: Blob): void {
    this.pieces.push(piece);
    this.#writing ??= this.#write()
      // Pieces of the recording that could not be stored stay in memory. They are stored together with the next
      // piece.
      .catch((error) => {
        console.warn("[Quay màn hình] không cất được phần đã quay:", error);
        if (isFull(error)) this.onDiskFull();
      })
      .finally(() => {
        this.#writing = null;
      });
  }

  /** Deletes the recording's pieces from the database. Call this once the recording is saved as a file. */
  async drop(): Promise<void> {
    await this.#writing;
    await deletePieces(this.start).catch((error) => console.warn("[Quay màn hình]", error));
    this.#releaseLock();
  }

  /** Stores the pieces of the recording strictly in order, because a recording with a gap can't be played. */
  async #write(): Promise<void> {
    for (; this.#stored < this.pieces.length; this.#stored++) {
      const key: Key = [this.start, this.#stored];
      const piece = this.pieces[this.#stored]!;
      await database.run(STORE, "readwrite", (store) => store.put(piece, key));
      const stored = await database.run<Blob>(STORE, "readonly", (store) => store.get(key));
      if (stored?.size === piece.size) this.pieces[this.#stored] = stored;
    }
  }
}

export interface LostRecording {
  start: number;
  film: Blob;
}

export const deletePieces = (start: number): Promise<undefined> =>
  database.run(STORE, "readwrite", (store) => store.delete(allOf(start)));

/** Returns recordings whose page was closed before their file was saved. */
export async function lostRecordings(): Promise<LostRecording[]> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return database.transact([STORE], "readonly", async (transaction) => {
    const store = transaction.objectStore(STORE);
    // Only recordings have arrays as keys, and databases sort arrays after all strings. So this query returns only
    // recordings.
    const keys = (await answerOf(store.getAllKeys(IDBKeyRange.lowerBound([])))) as Key[];
    const starts = [...new Set(keys.map(([start]) => start))];
    const lost = starts.filter((start) => !held.some(({ name }) => name === lockOf(start)));
    const found: LostRecording[] = [];
    for (const start of lost) {
      const pieces = (await answerOf(store.getAll(allOf(start)))) as Blob[];
      found.push({ start, film: new Blob(pieces, { type: pieces[0]?.type }) });
    }
    return found;
  });
}
