import type { MediaItem } from "../../core/records";
import { notSaved } from "../../model/media-item";
import { currentFile } from "../media/moved";
import { Engine } from "../playback/api";
import { copyPart, fillGaps, indexSound, MAX_SONG_BYTES } from "./orders";
import { neededAddresses } from "./players";
import type { CopyPlace, IndexedSound, SoundLength, SoundMark } from "./quick";

declare module "../../core/records" {
  interface MediaItem {
    /**
     * Places in a sound file whose times the program has found out, because the file has no index that tells them.
     * Playback can start at any of these places.
     */
    soundMarks?: SoundMark[];
  }
}
notSaved.add("soundMarks");

/** A copy of a sound file with an index, so that media elements can jump in it exactly. */
export interface IndexedCopy extends Omit<IndexedSound, "copy"> {
  url: string;
}

interface KnownCopy {
  /** Resolves to null if the file needs no copy, or if it can't be copied. */
  done: Promise<IndexedCopy | null>;
  ready?: IndexedCopy | null;
  /** When the copy was last needed (`performance.now()`). */
  lastNeeded: number;
}

type Copies = Map<Blob, KnownCopy>;
/** Copies of sound files without an index. The copies have one, so that media elements can jump exactly. */
const indexedCopies: Copies = new Map();
/** Copies of sounds with gaps, which are times without any sound data. In the copies, silence fills the gaps. */
const filledCopies: Copies = new Map();
/**
 * Copies that are only kept for the media elements that already play them: copies of short parts of recordings, and
 * copies that another element couldn't play. The keys of this map have no meaning.
 */
const expiringCopies: Copies = new Map();

/** A copy of a sound is deleted after no player has needed it for this many milliseconds. */
const KEEP_MS = 30_000;
const CHECK_INTERVAL_MS = 10_000;
let checkTimer: ReturnType<typeof setInterval> | undefined;

/**
 * Copies of songs are kept in memory until they take this many bytes together, because writing them to the disk takes
 * longer. A copy for which the user waits is kept in memory in any case.
 */
const MAX_MEMORY_BYTES = 96 * 1024 * 1024;

function fitsMemory(file: Blob): boolean {
  const used = [...indexedCopies.values()].reduce((sum, { ready }) => sum + (ready?.memory ?? 0), 0);
  return used + file.size <= MAX_MEMORY_BYTES;
}

const storageFor = (file: Blob, isUrgent: boolean): CopyPlace =>
  file.size <= MAX_SONG_BYTES && (isUrgent || fitsMemory(file)) ? "memory" : "disk";

function withAddress({ copy, ...length }: Partial<IndexedSound>): IndexedCopy | null {
  return copy ? { ...(length as IndexedSound), url: URL.createObjectURL(copy) } : null;
}

/**
 * Returns the copy that was made of a sound file earlier, so that players can jump exactly. Also finds this copy if a
 * save has replaced the file by another one with the same content.
 */
function knownCopy(copies: Copies, file: Blob): KnownCopy | undefined {
  const known = copies.get(file);
  if (known) return known;
  for (const [copiedFile, copy] of copies) if (currentFile(copiedFile) === file) return copy;
  return undefined;
}

function freeUnused(copies: Copies, addresses: ReadonlySet<string>): void {
  for (const [file, copy] of copies) {
    const { ready } = copy;
    if (ready === undefined || (ready && addresses.has(ready.url))) copy.lastNeeded = performance.now();
    if (performance.now() - copy.lastNeeded < KEEP_MS) continue;
    copies.delete(file);
    if (ready) URL.revokeObjectURL(ready.url);
  }
}

/**
 * Deletes copies of sounds that weren't needed for a while. During an export nothing is deleted, because later clips
 * may still need a copy.
 */
function freeCopies(): void {
  if (Engine.exporting) return;
  const addresses = neededAddresses();
  const all = [indexedCopies, filledCopies, expiringCopies];
  for (const copies of all) freeUnused(copies, addresses);
  if (all.some(({ size }) => size)) return;
  clearInterval(checkTimer);
  checkTimer = undefined;
}

function startChecks(): void {
  checkTimer ??= setInterval(freeCopies, CHECK_INTERVAL_MS);
}

/** After this many failed copies of a file, no more copies are made, because the browser probably can't play any. */
const MAX_FAILURES = 3;
const failures = new WeakMap<Blob, number>();

/**
 * Call this when a player can't play the copy of a sound file, for example because the disk with the copy can't be read
 * any more. The next player of the same sound file then gets a new copy.
 */
export function discardCopy(url: string): void {
  for (const copies of [indexedCopies, filledCopies])
    for (const [file, copy] of copies) {
      if (copy.ready?.url !== url) continue;
      failures.set(file, (failures.get(file) ?? 0) + 1);
      copies.delete(file);
      // Other media elements may still play this copy, so it is only deleted later. It must not be found by its file
      // any more, so an empty blob serves as its key.
      expiringCopies.set(new Blob(), copy);
    }
}

/** Returns the copy of a sound file that is stored in `copies`. If there is none yet, `make` makes it. */
function keptCopy(
  copies: Copies,
  file: Blob,
  make: () => Promise<IndexedSound | null>,
): Promise<IndexedCopy | null> {
  const known = knownCopy(copies, file);
  if (known) return known.done;
  if ((failures.get(file) ?? 0) >= MAX_FAILURES) return Promise.resolve(null);
  const copy: KnownCopy = { done: Promise.resolve(null), lastNeeded: performance.now() };
  copies.set(file, copy);
  copy.done = make().then(
    (sound) => {
      // Only the length was found, so the next caller must try again to copy the sound.
      if (sound && !sound.copy) copies.delete(file);
      copy.ready = withAddress(sound ?? {});
      return copy.ready;
    },
    (error) => {
      console.warn("[Tiếng] Không chép được tiếng:", error);
      // The file may be unreachable only for a while, for example on a memory card. So the next player that needs a
      // copy of it tries again to make one.
      copies.delete(file);
      return null;
    },
  );
  startChecks();
  return copy.done;
}

/**
 * Copying a whole recording keeps the disk busy, so the copying begins this many milliseconds late. Meanwhile, the part
 * that the user wants to hear is copied.
 */
const EXCERPT_FIRST_MS = 1000;

/**
 * Finds places in a recording at which playback can start, with their times. The first places can be used while the
 * others are still being found.
 */
async function findMarks(item: MediaItem, file: Blob): Promise<void> {
  const marks: SoundMark[] = [];
  item.soundMarks = marks;
  const sound = await indexSound(file, () => "none", { onStep: (more) => void marks.push(...more) });
  item.soundMarks = sound?.marks;
}

/**
 * Returns a copy of the file in which media elements can jump exactly. Resolves to null if media elements can jump
 * exactly in the file itself, or if it can't be copied.
 *
 * MP3, raw AAC and Ogg Vorbis files have no index, so browsers guess where a moment is, and may be off by seconds.
 */
export const indexedCopy = (item: MediaItem, file: Blob): Promise<IndexedCopy | null> =>
  keptCopy(indexedCopies, file, async () => {
    // Copying a whole recording takes seconds. So it begins a little later, and the player first gets a copy of a short
    // part (an excerpt). `findMarks` finds the places of the file at which an excerpt can begin.
    if (file.size > MAX_SONG_BYTES) {
      if (!item.soundMarks) await findMarks(item, file);
      await new Promise((resolve) => setTimeout(resolve, EXCERPT_FIRST_MS));
    }
    return indexSound(file, (isUrgent) => storageFor(file, isUrgent));
  });

/**
 * An excerpt begins this many seconds before the wanted moment, because the first frames can't be decoded without
 * earlier ones.
 */
const LEAD_SECONDS = 1;

export interface Excerpt extends IndexedCopy {
  /** Time in the whole sound at which the excerpt begins. */
  begin: number;
}

/**
 * Marks are known places in a sound file. Returns the last one from which the sound at `time` can be decoded, or null
 * if none is known yet.
 */
export function markBefore(marks: readonly SoundMark[], time: number): SoundMark | null {
  const i = Math.max(
    0,
    marks.findLastIndex((mark) => mark.time <= time - LEAD_SECONDS),
  );
  return i < marks.length - 1 ? marks[i]! : null;
}

/**
 * Copies the part of a recording that begins at a mark, which is a known place in the file. Resolves to null if that
 * isn't possible.
 */
export async function excerptFrom(file: Blob, mark: SoundMark): Promise<Excerpt | null> {
  const sound = await copyPart(file, mark).catch(() => null);
  const copy = withAddress(sound ?? {});
  if (!(sound?.copy && copy)) return null;
  expiringCopies.set(sound.copy, {
    done: Promise.resolve(copy),
    ready: copy,
    lastNeeded: performance.now(),
  });
  startChecks();
  return { ...copy, begin: mark.time };
}

/**
 * Finds the length of the sound in a new file. Resolves to null if browsers can tell the length themselves.
 *
 * To find the length, the file is read to its end. Most songs are put on the timeline soon, and then need a copy in
 * which players can jump exactly. So this copy is made at the same time.
 */
export function soundLength(file: Blob): Promise<SoundLength | null> {
  if (storageFor(file, false) === "disk") return indexSound(file, () => "none", {});
  return new Promise((resolve) => {
    const make = async () => {
      const sound = await indexSound(file, () => "memory", { onLength: resolve });
      resolve(sound);
      return sound;
    };
    void keptCopy(indexedCopies, file, make).then(resolve);
  });
}

/**
 * Result for a sound in which no gaps were found. This result isn't remembered, so a copy can still be made if gaps are
 * found later.
 */
const NOTHING_FOUND: IndexedSound = { end: 0, noted: 0 };

/**
 * Returns a copy of the sound of a film or sound file in which gaps are filled with silence, because media elements
 * leave out gaps. Resolves to null if there are no gaps, or if the sound can't be copied. `hasKnownGaps`: whether the
 * sound is known to have gaps. If not, it is searched for gaps first.
 */
export async function filledCopy(file: Blob, hasKnownGaps: boolean): Promise<IndexedCopy | null> {
  // An earlier call may still be searching this file for gaps. Wait for it: if it finds the gaps, its copy is used. If
  // it overlooks them, the sound is copied below.
  if (hasKnownGaps) await knownCopy(filledCopies, file)?.done;
  return keptCopy(filledCopies, file, async () => {
    const sound = await fillGaps(file, hasKnownGaps);
    return sound ?? (hasKnownGaps ? null : NOTHING_FOUND);
  });
}

/** Returns the copy of a sound file that has an index, if this copy is ready. */
export const readyCopy = (file: Blob): IndexedCopy | null => knownCopy(indexedCopies, file)?.ready ?? null;

/**
 * If a sound has gaps, a copy is made in which silence fills them. Returns the address of this copy if it is ready.
 */
export const readyFilledCopy = (file: Blob): string | null =>
  knownCopy(filledCopies, file)?.ready?.url ?? null;

/**
 * Whether this is the address of a copy in which silence fills the gaps of a sound. If one media element couldn't play
 * such a copy, others may still play it, so `expiringCopies` is searched too.
 */
export const isFilledCopy = (url: string): boolean =>
  [...filledCopies.values(), ...expiringCopies.values()].some(({ ready }) => ready?.url === url);
