import { answerOf } from "../../../core/database";
import { database, STORE } from "./database";
import { isFull } from "./room";

/** Database key of one part of a recording: the recording's start time, and the part's index. */
type Key = [start: number, number: number];

const allOf = (start: number) => IDBKeyRange.bound([start], [start, []]);

/** Name of the browser lock that a page holds while it works on a recording. */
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
    /** Pieces in memory. Once a piece is stored, it is replaced by its stored copy. */
    private readonly pieces: Blob[],
    /** Called when the disk is full. */
    private readonly full: () => void = () => {},
  ) {
    const done = new Promise<void>((resolve) => {
      this.#releaseLock = resolve;
    });
    navigator.locks?.request(lockOf(start), () => done).catch(() => {});
    // When the disk is nearly full, browsers delete data for which no page has requested permanent storage.
    navigator.storage?.persist?.().catch(() => {});
  }

  add(piece: Blob): void {
    this.pieces.push(piece);
    this.#writing ??= this.#write()
      // Pieces that could not be stored stay in memory and are tried again with the next piece.
      .catch((error) => {
        console.warn("[Quay màn hình] không cất được phần đã quay:", error);
        if (isFull(error)) this.full();
      })
      .finally(() => {
        this.#writing = null;
      });
  }

  /** Deletes the stored pieces. Call this once the recording is saved as a file. */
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
    // Only recordings have arrays as keys. Databases sort arrays after all strings.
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
