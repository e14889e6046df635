import { currentFile } from "../media/moved";
import { indexSound } from "./orders";
import { soundPlayers } from "./players";
import type { IndexedSound } from "./quick";

/** A copy of a sound file for media elements. It contains the same encoded sound, and an index of all its moments. */
export interface IndexedCopy extends Omit<IndexedSound, "copy"> {
  url: string;
}

interface KnownCopy {
  /** Resolves to null if the file needs no copy, or if it can't be copied. */
  done: Promise<IndexedCopy | null>;
  ready?: IndexedCopy | null;
  /** When somebody needed the copy last (`performance.now()`). */
  needed: number;
}

const copies = new Map<Blob, KnownCopy>();

/** Milliseconds after which a copy that nobody needs is deleted. */
const KEEP_MS = 30_000;
const CHECK_INTERVAL_MS = 10_000;
let checkTimer: ReturnType<typeof setInterval> | undefined;

async function makeCopy(file: Blob): Promise<IndexedCopy | null> {
  const { copy, ...length } = (await indexSound(file, true)) ?? {};
  return copy ? { ...(length as IndexedSound), url: URL.createObjectURL(copy) } : null;
}

/** Finds the copy of a file, also if a save has replaced the file by another one with the same content. */
function knownCopy(file: Blob): KnownCopy | undefined {
  const known = copies.get(file);
  if (known) return known;
  for (const [earlier, copy] of copies) if (currentFile(earlier) === file) return copy;
  return undefined;
}

/** Deletes the copies that nobody has needed for a while. */
function freeCopies(): void {
  const played = new Set(soundPlayers().map(({ src }) => src));
  for (const [file, copy] of copies) {
    const { ready } = copy;
    if (ready === undefined || (ready && played.has(ready.url))) copy.needed = performance.now();
    if (performance.now() - copy.needed < KEEP_MS) continue;
    copies.delete(file);
    if (ready) URL.revokeObjectURL(ready.url);
  }
  if (copies.size) return;
  clearInterval(checkTimer);
  checkTimer = undefined;
}

/**
 * Returns a copy of the file in which media elements can jump exactly. Resolves to null if the file itself is as good,
 * or if it can't be copied.
 *
 * MP3 and raw AAC files have no index, so browsers guess where a moment is, and may be off by seconds.
 */
export function indexedCopy(file: Blob): Promise<IndexedCopy | null> {
  const known = knownCopy(file);
  if (known) return known.done;
  const made = makeCopy(file).catch((error) => {
    console.warn("[Tiếng] Không lập được mục lục:", error);
    // The file may only be out of reach for a while, for example on a memory card. The next player tries again.
    copies.delete(file);
    return null;
  });
  const copy: KnownCopy = { done: made, needed: performance.now() };
  copies.set(file, copy);
  void made.then((ready) => {
    copy.ready = ready;
  });
  checkTimer ??= setInterval(freeCopies, CHECK_INTERVAL_MS);
  return copy.done;
}

/** Returns the copy if it is ready. */
export const readyCopy = (file: Blob): IndexedCopy | null => knownCopy(file)?.ready ?? null;
