import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { Media } from "../media/api";
import "../sound/api";
import { discardCopy, filledCopy, type IndexedCopy, indexedCopy, readyCopy } from "./copies";
import { giveUpExcerpts, playExcerpt, playedExcerpt } from "./excerpts";
import { corrected } from "./length";
import { hurry, MAX_SONG_BYTES } from "./orders";
import { addPlayer, nextAddresses, soundPlayers } from "./players";

/**
 * Corrects the duration of a sound that was only guessed when the sound was imported. Clips can then be extended to the
 * true end.
 */
function correctLength(item: MediaItem, copy: IndexedCopy): void {
  const duration = corrected(item.duration, copy);
  if (duration === item.duration) return;
  item.duration = duration;
  App.emit("media:changed");
}

/** Whether the element still plays its file, or an excerpt of it. Otherwise it plays a copy of the whole file. */
const playsFileOrExcerpt = (element: HTMLMediaElement, url: string): boolean =>
  element.src === url || playedExcerpt(element) !== null;

/** Makes the element continue at the same moment in another file with the same sound. */
function continueWith(element: HTMLMediaElement, url: string): void {
  const { currentTime } = element;
  element.src = url;
  // Without this seek, the element would first open the sound's beginning, and then start to play late.
  element.currentTime = currentTime;
}

/**
 * Makes the element play the copy of its file as soon as nobody notices the change: when the element pauses or jumps.
 */
function switchUnnoticed(element: HTMLMediaElement, url: string, { url: copy }: IndexedCopy): void {
  const listening = new AbortController();
  const { signal } = listening;
  const change = () => {
    listening.abort();
    if (nextAddresses.get(element) !== copy) return;
    nextAddresses.delete(element);
    if (playsFileOrExcerpt(element, url)) continueWith(element, copy);
  };
  // The element may switch to the copy much later. This entry keeps the copy from being deleted until then.
  nextAddresses.set(element, copy);
  if (element.paused) change();
  else for (const event of ["pause", "seeking"]) element.addEventListener(event, change, { signal });
}

/**
 * The original file, which an element plays until there is a copy with an index. Without an index, browsers only
 * guess where a moment is in the file.
 */
interface OriginalFile {
  item: MediaItem;
  file: Blob;
  src: string;
  /**
   * Whether the element has jumped since it last started at the beginning of the file. It may then be at a wrong place.
   */
  hasJumped: boolean;
}

/** The original files of media elements that play a file without an index, and may get a copy with an index later. */
const originalFiles = new WeakMap<HTMLMediaElement, OriginalFile>();

/** Up to this many seconds from the beginning of a file, browsers find the right place even without an index. */
const MAX_GUESSED_SECONDS = 0.25;
/**
 * On a busy computer, a sound may start late, although it is at the right place in its file. If it is late by less than
 * this many seconds, it is heard nevertheless, and plays faster until it has caught up.
 */
const MAX_LATE_SECONDS = 1;

/**
 * Returns the original file if the element plays it and may jump to a wrong place, because the file has no index.
 * Otherwise returns null.
 */
function unindexed(element: HTMLMediaElement): OriginalFile | null {
  const original = originalFiles.get(element);
  if (!original || !playsFileOrExcerpt(element, original.src)) return null;
  // In MP4 files, browsers jump to a moment less than a tenth of a second from the wanted one. Hearing that is better
  // than waiting in silence for an exact copy.
  return /\/(mp4|quicktime)$/.test(original.file.type) ? null : original;
}

/**
 * Whether an element plays a file without an index and has not jumped in it yet. Its sound is at the right time now,
 * but a jump might lead to a wrong place of the file.
 */
export function mustNotJump(element: HTMLMediaElement): boolean {
  const original = unindexed(element);
  return original !== null && !original.hasJumped && !element.paused && !playedExcerpt(element);
}

function isExactAt(element: HTMLMediaElement, target: number): boolean {
  const excerpt = playedExcerpt(element);
  if (excerpt) return excerpt.begin <= target && target < excerpt.end;
  const late = target - (element.paused ? 0 : element.currentTime);
  return (
    Math.abs(late) < MAX_GUESSED_SECONDS || (mustNotJump(element) && late > 0 && late < MAX_LATE_SECONDS)
  );
}

/**
 * Whether an element must stay silent until its file was copied into one with an index. In a file without an index,
 * browsers guess where a moment is, so the element might play a wrong one. `target`: the wanted time in the file. An
 * element that plays from the beginning needn't wait.
 */
export function mustAwaitCopy(element: HTMLMediaElement, target: number): boolean {
  const original = unindexed(element);
  if (!original || isExactAt(element, target)) return false;
  hurry(original.file);
  // Copying a long recording takes a while, so the wanted part is copied separately. A song is copied fast enough as a
  // whole.
  if (original.file.size > MAX_SONG_BYTES) void playExcerpt(element, original.item, target);
  return true;
}

/** Each promise resolves when a media element plays the indexed copy of its file, or doesn't need one. */
const pendingCopies = new Set<Promise<void>>();

/** Resolves when all sounds that the project uses can be heard at the right place. */
export async function soundsReady(): Promise<void> {
  const soundsWithGaps = Media.list().filter(({ id, hasSoundGaps }) => hasSoundGaps && Media.inUse(id));
  await Promise.all([...pendingCopies, ...soundsWithGaps.map(({ file }) => file && filledCopy(file, true))]);
}

async function followCopy(element: HTMLMediaElement, item: MediaItem, file: Blob): Promise<void> {
  const { src } = element;
  const original: OriginalFile = { item, file, src, hasJumped: false };
  originalFiles.set(element, original);
  const listening = new AbortController();
  const noteJump = () => {
    original.hasJumped = element.currentTime > MAX_GUESSED_SECONDS;
  };
  element.addEventListener("seeking", noteJump, { signal: listening.signal });
  const copy = await indexedCopy(item, file);
  listening.abort();
  // While the copy was being made, the element may have been closed, or may have opened another file.
  if (originalFiles.get(element) !== original || !playsFileOrExcerpt(element, src)) return;
  originalFiles.delete(element);
  if (!copy) return;
  correctLength(item, copy);
  switchUnnoticed(element, src, copy);
}

/**
 * Media elements leave out the gaps of a sound. If the sound is known to have gaps, makes the element play a copy in
 * which they are filled with silence.
 */
async function fillKnownGaps(element: HTMLMediaElement, { file, hasSoundGaps }: MediaItem): Promise<void> {
  if (!(file && hasSoundGaps)) return;
  const { src } = element;
  const copy = await filledCopy(file, true);
  if (copy && element.src === src) switchUnnoticed(element, src, copy);
}

/**
 * Media elements can't play files without an index, or sounds with gaps, at exactly the right time. Makes the element
 * play a copy of such a file as soon as it exists.
 */
function awaitCopies(element: HTMLMediaElement, item: MediaItem): void {
  if (!item.file) return;
  const pendingCopy = followCopy(element, item, item.file).finally(() => pendingCopies.delete(pendingCopy));
  pendingCopies.add(pendingCopy);
  void fillKnownGaps(element, item);
}

/**
 * Call this if an element can't play the copy of a sound file. Makes the element play the original file, whose address
 * is `url`, until there is a new copy.
 */
function replaceFailedCopy(element: HTMLMediaElement, url: string): void {
  const { src } = element;
  if (!element.hasAttribute("src") || src === url) return;
  const isExcerpt = playedExcerpt(element) !== null;
  continueWith(element, url);
  if (isExcerpt) {
    giveUpExcerpts(element);
    return;
  }
  discardCopy(src);
  const item = Media.list().find((one) => one.url === url);
  if (item) awaitCopies(element, item);
}

/**
 * Opens a sound file for playback. If browsers can't jump exactly in this kind of file, the element plays an indexed
 * copy of it, as soon as there is one.
 */
export function openSound(element: HTMLMediaElement, url: string): void {
  const item = Media.list().find((one) => one.url === url);
  const copy = item?.file && readyCopy(item.file);
  element.src = copy?.url ?? url;
  addPlayer(element);
  element.addEventListener("error", () => replaceFailedCopy(element, url));
  if (copy) correctLength(item, copy);
  else if (item) awaitCopies(element, item);
}

// This event tells that a sound was read for its waveform. Only then is it known whether the sound has gaps.
App.on("wavex:peaks", ({ media }) => {
  const item = Media.get(media);
  if (!item) return;
  for (const element of soundPlayers()) if (element.src === item.url) void fillKnownGaps(element, item);
});
