import { answerOf } from "../../../core/database";
import { database, STORE } from "./database";
import { isFull } from "./room";

/** The key of a piece: when its recording began, and its number. */
type Key = [start: number, number: number];

const allOf = (start: number) => IDBKeyRange.bound([start], [start, []]);

/** Held while a page still works on a recording. */
const lockOf = (start: number) => `svl-record-${start}`;

/**
 * Puts a recording into the browser's database as it comes: a crash costs no more than its last moment, and an hour
 * takes no more memory than a minute.
 */
export class PieceKeeper {
  #stored = 0;
  #writing: Promise<void> | null = null;
  #letGo = () => {};

  constructor(
    private readonly start: number,
    /** Pieces that are stored take the place of those in memory. */
    private readonly pieces: Blob[],
    /** There is no room for more. */
    private readonly full: () => void = () => {},
  ) {
    const done = new Promise<void>((resolve) => {
      this.#letGo = resolve;
    });
    navigator.locks?.request(lockOf(start), () => done).catch(() => {});
    // Where the disk is nearly full, browsers throw away what nobody asked them to keep.
    navigator.storage?.persist?.().catch(() => {});
  }

  add(piece: Blob): void {
    this.pieces.push(piece);
    this.#writing ??= this.#write()
      // They stay in memory; with the next piece they are tried again.
      .catch((error) => {
        console.warn("[Quay màn hình] không cất được phần đã quay:", error);
        if (isFull(error)) this.full();
      })
      .finally(() => {
        this.#writing = null;
      });
  }

  /** The file is safe elsewhere. */
  async drop(): Promise<void> {
    await this.#writing;
    await forget(this.start).catch((error) => console.warn("[Quay màn hình]", error));
    this.#letGo();
  }

  /** One after another: a recording with a hole can't be read. */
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

export const forget = (start: number): Promise<undefined> =>
  database.run(STORE, "readwrite", (store) => store.delete(allOf(start)));

/** Recordings whose page went away before their file was saved. */
export async function lostRecordings(): Promise<LostRecording[]> {
  const { held = [] } = (await navigator.locks?.query()) ?? {};
  return database.transact([STORE], "readonly", async (transaction) => {
    const store = transaction.objectStore(STORE);
    // Behind all keys that are texts.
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
