import type { MediaItem } from "../../core/records";
import { notSaved } from "../../model/media-item";
import { currentFile } from "../media/moved";
import { Engine } from "../playback/api";
import { copyPart, fillGaps, indexSound, MAX_SONG_BYTES } from "./orders";
import { neededAddresses } from "./players";
import type { CopyPlace, IndexedSound, SoundLength, SoundMark } from "./quick";

declare module "../../core/records" {
  interface MediaItem {
    /** Known places in the file of a sound that has no index. */
    soundMarks?: SoundMark[];
  }
}
notSaved.add("soundMarks");

/** A copy of a sound for media elements, with an index of all its moments. */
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

type Copies = Map<Blob, KnownCopy>;
/** Copies of files that have no index. */
const indexedCopies: Copies = new Map();
/** Copies of sounds that have gaps. There, the gaps are filled with silence. */
const filledCopies: Copies = new Map();
/** Copies that belong to no file: parts of recordings, and copies that some player couldn't play. */
const otherCopies: Copies = new Map();

/** Milliseconds after which a copy that nobody needs is deleted. */
const KEEP_MS = 30_000;
const CHECK_INTERVAL_MS = 10_000;
let checkTimer: ReturnType<typeof setInterval> | undefined;

/**
 * Copies in memory are ready sooner, so songs are kept there until they take this many bytes together. A song for which
 * the user waits is kept there in any case.
 */
const MAX_MEMORY_BYTES = 96 * 1024 * 1024;

function fitsMemory(file: Blob): boolean {
  const used = [...indexedCopies.values()].reduce((sum, { ready }) => sum + (ready?.memory ?? 0), 0);
  return used + file.size <= MAX_MEMORY_BYTES;
}

const placeFor = (file: Blob, isUrgent: boolean): CopyPlace =>
  file.size <= MAX_SONG_BYTES && (isUrgent || fitsMemory(file)) ? "memory" : "disk";

function withAddress({ copy, ...length }: Partial<IndexedSound>): IndexedCopy | null {
  return copy ? { ...(length as IndexedSound), url: URL.createObjectURL(copy) } : null;
}

/** Finds the copy of a file, also if a save has replaced the file by another one with the same content. */
function knownCopy(copies: Copies, file: Blob): KnownCopy | undefined {
  const known = copies.get(file);
  if (known) return known;
  for (const [earlier, copy] of copies) if (currentFile(earlier) === file) return copy;
  return undefined;
}

function freeUnused(copies: Copies, addresses: ReadonlySet<string>): void {
  for (const [file, copy] of copies) {
    const { ready } = copy;
    if (ready === undefined || (ready && addresses.has(ready.url))) copy.needed = performance.now();
    if (performance.now() - copy.needed < KEEP_MS) continue;
    copies.delete(file);
    if (ready) URL.revokeObjectURL(ready.url);
  }
}

/** Deletes the copies that nobody has needed for a while. A running recording may still come to their clips. */
function freeCopies(): void {
  if (Engine.exporting) return;
  const addresses = neededAddresses();
  const all = [indexedCopies, filledCopies, otherCopies];
  for (const copies of all) freeUnused(copies, addresses);
  if (all.some(({ size }) => size)) return;
  clearInterval(checkTimer);
  checkTimer = undefined;
}

function startChecks(): void {
  checkTimer ??= setInterval(freeCopies, CHECK_INTERVAL_MS);
}

/** If so many copies of a file have failed, the browser probably can't play any, and gets no further one. */
const MAX_FAILURES = 3;
const failures = new WeakMap<Blob, number>();

/**
 * Call this when a player can't play a copy, for example because the place where the copy is kept can't be read any more.
 * Whoever needs a copy of the same file then gets a new one.
 */
export function discardCopy(url: string): void {
  for (const copies of [indexedCopies, filledCopies])
    for (const [file, copy] of copies) {
      if (copy.ready?.url !== url) continue;
      failures.set(file, (failures.get(file) ?? 0) + 1);
      copies.delete(file);
      // Others may still play it.
      otherCopies.set(new Blob(), copy);
    }
}

/** Returns the copy of a file. If there is none yet, `make` makes it. */
function keptCopy(
  copies: Copies,
  file: Blob,
  make: () => Promise<IndexedSound | null>,
): Promise<IndexedCopy | null> {
  const known = knownCopy(copies, file);
  if (known) return known.done;
  if ((failures.get(file) ?? 0) >= MAX_FAILURES) return Promise.resolve(null);
  const copy: KnownCopy = { done: Promise.resolve(null), needed: performance.now() };
  copies.set(file, copy);
  copy.done = make().then(
    (sound) => {
      // Only the length was found, so whoever needs the copy must try again.
      if (sound && !sound.copy) copies.delete(file);
      copy.ready = withAddress(sound ?? {});
      return copy.ready;
    },
    (error) => {
      console.warn("[Tiếng] Không chép được tiếng:", error);
      // The file may only be out of reach for a while, for example on a memory card. The next player tries again.
      copies.delete(file);
      return null;
    },
  );
  startChecks();
  return copy.done;
}

/** Copying a recording keeps the disk busy, so it begins this many milliseconds after the wanted part could be copied. */
const EXCERPT_FIRST_MS = 1000;

/** Finds places all over a recording. Those at its beginning can be used while the others are still being found. */
async function findMarks(item: MediaItem, file: Blob): Promise<void> {
  const marks: SoundMark[] = [];
  item.soundMarks = marks;
  const sound = await indexSound(file, () => "none", { onStep: (more) => void marks.push(...more) });
  item.soundMarks = sound?.marks;
}

/**
 * Returns a copy of the file in which media elements can jump exactly. Resolves to null if the file itself is as good,
 * or if it can't be copied.
 *
 * MP3, raw AAC and Ogg Vorbis files have no index, so browsers guess where a moment is, and may be off by seconds.
 */
export const indexedCopy = (item: MediaItem, file: Blob): Promise<IndexedCopy | null> =>
  keptCopy(indexedCopies, file, async () => {
    // Copying a recording takes seconds. With its marks, each part can already be heard meanwhile.
    if (file.size > MAX_SONG_BYTES) {
      if (!item.soundMarks) await findMarks(item, file);
      await new Promise((resolve) => setTimeout(resolve, EXCERPT_FIRST_MS));
    }
    return indexSound(file, (isUrgent) => placeFor(file, isUrgent));
  });

/** Seconds before the wanted moment at which an excerpt begins. The first frames can't be decoded without earlier ones. */
const LEAD_SECONDS = 1;

export interface Excerpt extends IndexedCopy {
  /** Time in the whole sound at which the excerpt begins. */
  begin: number;
}

/** Returns the last mark from which the moment at `time` can be decoded, or null if this place isn't known yet. */
export function markBefore(marks: readonly SoundMark[], time: number): SoundMark | null {
  const i = Math.max(
    0,
    marks.findLastIndex((mark) => mark.time <= time - LEAD_SECONDS),
  );
  return i < marks.length - 1 ? marks[i]! : null;
}

/** Copies the part of a recording that begins at a mark. Resolves to null if that isn't possible. */
export async function excerptFrom(file: Blob, mark: SoundMark): Promise<Excerpt | null> {
  const sound = await copyPart(file, mark).catch(() => null);
  const copy = withAddress(sound ?? {});
  if (!(sound?.copy && copy)) return null;
  otherCopies.set(sound.copy, { done: Promise.resolve(copy), ready: copy, needed: performance.now() });
  startChecks();
  return { ...copy, begin: mark.time };
}

/**
 * Finds the length of the sound in a new file. Resolves to null if browsers know it themselves.
 *
 * The file is read to its end for this. Most songs are put on the timeline soon, so they are copied on this occasion.
 */
export function soundLength(file: Blob): Promise<SoundLength | null> {
  if (placeFor(file, false) === "disk") return indexSound(file, () => "none", {});
  return new Promise((resolve) => {
    const make = async () => {
      const sound = await indexSound(file, () => "memory", { onLength: resolve });
      resolve(sound);
      return sound;
    };
    void keptCopy(indexedCopies, file, make).then(resolve);
  });
}

/** Without a copy, this isn't kept. When gaps are found later, the copy must be made after all. */
const NOTHING_FOUND: IndexedSound = { end: 0, noted: 0 };

/**
 * Returns a copy of a film's or file's sound whose gaps are filled with silence, because media elements leave them out.
 * Resolves to null if there are no gaps, or if the sound can't be copied. `areKnown`: whether gaps are known. Otherwise
 * they are looked for.
 */
export async function filledCopy(file: Blob, areKnown: boolean): Promise<IndexedCopy | null> {
  // A search that is still running may find nothing, because it is less thorough than the reader that knows the gaps.
  if (areKnown) await knownCopy(filledCopies, file)?.done;
  return keptCopy(filledCopies, file, async () => {
    const sound = await fillGaps(file, areKnown);
    return sound ?? (areKnown ? null : NOTHING_FOUND);
  });
}

/** Returns the copy with an index if it is ready. */
export const readyCopy = (file: Blob): IndexedCopy | null => knownCopy(indexedCopies, file)?.ready ?? null;

/** Returns the address of the copy without gaps if it is ready. */
export const readyFilledCopy = (file: Blob): string | null =>
  knownCopy(filledCopies, file)?.ready?.url ?? null;

/** Whether this is the address of a copy without gaps. */
export const isFilledCopy = (url: string): boolean =>
  [...filledCopies.values(), ...otherCopies.values()].some(({ ready }) => ready?.url === url);
