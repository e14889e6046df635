import { App } from "../core/app";
import { dragNumber } from "../ui/drag";
import { openSound } from "./indexed-sound";
import { soundPlayers } from "./indexed-sound/players";
import { Media } from "./media/api";
import { isImporting } from "./media/running-import";
import { playheadMotion } from "./seeking";

/**
 * Elements that wait for their file, with their distance from the playhead in seconds.
 *
 * Browsers need time to open a film. Hundreds of films opened at once would delay the first picture by seconds. So
 * elements get their files one after another while the user does nothing, those nearest to the playhead first. An
 * element that is drawn, sought or about to play gets its file at once. Until then, the file's address is in
 * `data-src`.
 *
 * An open film keeps decoded pictures in memory. When all films together take too much memory, those used longest ago
 * are closed and wait again.
 */
const waiting = new Map<HTMLMediaElement, number>();
/**
 * Elements with an open file, and when each was last used (`performance.now()`). The one used longest ago comes
 * first.
 */
const open = new Map<HTMLMediaElement, number>();
/** Elements whose file was closed because nobody sees them. Only `loadNow` opens it again. */
const closedUntilUsed = new Set<HTMLMediaElement>();
/** Elements whose file is loading and has delivered no picture yet. */
const opening = new Set<HTMLMediaElement>();
let running = false;
/** Whether all files must stay closed, because one is being replaced. */
let areFilesLocked = false;

const MIB = 1 << 20;
/**
 * Estimated memory of an open film: a fixed part in bytes, and the number of decoded pictures that the browser keeps.
 */
const FILM_BASE_BYTES = 10 * MIB;
const PICTURES_PER_FILM = 12;
/**
 * Returns how many bytes all open films may take: an eighth of the computer's memory. Browsers report the memory in
 * gigabytes, or not at all.
 */
const maxFilmBytes = (): number =>
  (((navigator as { deviceMemory?: number }).deviceMemory ?? 4) * 1024 * MIB) / 8;
/** A film that was used within this many milliseconds stays open, since it is visible or soon will be again. */
const IN_USE_MS = 5000;
/** A clip counts as near if it is less than this many seconds from the playhead. */
const NEAR_SECONDS = 5;

/** Milliseconds to wait between opening two files, so that the page can respond to the user. */
const PAUSE_MS = 30;
/** Milliseconds to wait for a film that reports neither a picture nor an error. Then the next film opens. */
const OPEN_TIMEOUT_MS = 3000;

/**
 * Estimates the memory of an element's film in bytes. While the film is opening, its size is unknown and taken as
 * full HD.
 */
function memoryOf(element: HTMLMediaElement): number {
  const { videoWidth = 0, videoHeight = 0 } = element as Partial<HTMLVideoElement>;
  return FILM_BASE_BYTES + PICTURES_PER_FILM * 1.5 * (videoWidth * videoHeight || 1920 * 1080);
}

/** Returns by how many bytes the open films exceed their memory limit; negative if there is memory left. */
const excessBytes = (): number =>
  [...open.keys()].reduce((sum, element) => sum + memoryOf(element), -maxFilmBytes());

function opened(element: HTMLMediaElement): Promise<void> {
  return new Promise((resolve) => {
    for (const event of ["loadeddata", "error", "emptied"]) {
      element.addEventListener(event, () => resolve(), { once: true });
    }
    setTimeout(resolve, OPEN_TIMEOUT_MS);
  });
}

const pause = () => new Promise((resolve) => setTimeout(resolve, PAUSE_MS));

/**
 * Returns the video element whose file should be opened next: the one whose clip is nearest to the playhead. Returns
 * null if there is none, or if its clip is far away and there is no memory left for another video.
 */
function nextInTurn(): HTMLMediaElement | null {
  let nearest: HTMLMediaElement | null = null;
  for (const [element, distance] of waiting) {
    // The element doesn't need its file any more, for example because its clip was deleted.
    if (!element.dataset["src"]) waiting.delete(element);
    else if (!nearest || distance < waiting.get(nearest)!) nearest = element;
  }
  return nearest && (waiting.get(nearest)! < NEAR_SECONDS || excessBytes() + memoryOf(nearest) < 0)
    ? nearest
    : null;
}

const isBusy = () =>
  areFilesLocked ||
  opening.size ||
  !playheadMotion.isStill ||
  App.state.playing ||
  dragNumber() ||
  isImporting();

async function openAll(): Promise<void> {
  for (;;) {
    while (isBusy()) await pause();
    const next = nextInTurn();
    if (!next) break;
    loadNow(next);
    await pause();
  }
  running = false;
}

function startOpening(): void {
  if (running) return;
  running = true;
  // Wait a moment before opening the first file. Meanwhile, `expectUse` tells how far each clip is from the playhead,
  // so that the nearest videos can be opened first.
  setTimeout(openAll, PAUSE_MS);
}

export function loadInTurn(element: HTMLMediaElement, url: string): void {
  element.dataset["src"] = url;
  waiting.set(element, Number.POSITIVE_INFINITY);
  startOpening();
}

/** Whether the element's file is open, so that a seek is enough to show any picture. */
export const isOpen = (element: HTMLMediaElement): boolean => open.has(element) && !opening.has(element);

/** Returns the URL of the element's file, even if the element still waits for the file. */
export const fileUrlOf = (element: HTMLMediaElement): string => element.dataset["src"] ?? element.src;

/**
 * Closes the element's file and keeps the file's address for the next use. Returns false if the element had no file.
 */
function closeFile(element: HTMLMediaElement): boolean {
  open.delete(element);
  const { src } = element;
  // An element without `src` has no open file: it was released together with its layer.
  if (!element.hasAttribute("src")) return false;
  element.pause();
  element.removeAttribute("src");
  element.load();
  element.dataset["src"] = src;
  return true;
}

function closeUnused(): void {
  let over = excessBytes();
  for (const [element, used] of open) {
    if (over <= 0 || performance.now() - used < IN_USE_MS) return;
    over -= memoryOf(element);
    if (closeFile(element)) waiting.set(element, Number.POSITIVE_INFINITY);
  }
}

/**
 * Notes how many seconds a video's clip is away from the playhead. Files of near clips are opened first and stay
 * open.
 */
export function expectUse(element: HTMLMediaElement, secondsAway: number): void {
  const isNear = secondsAway < NEAR_SECONDS;
  if (waiting.has(element)) {
    waiting.set(element, secondsAway);
    if (isNear) startOpening();
  } else if (isNear && open.delete(element)) open.set(element, performance.now());
}

/** Closes the element's file until `loadNow` is called for the element. */
export function closeUntilUsed(element: HTMLMediaElement): void {
  if (closeFile(element) || waiting.delete(element)) closedUntilUsed.add(element);
}

export const isClosedUntilUsed = (element: HTMLMediaElement): boolean => closedUntilUsed.has(element);

/**
 * Call this before each use of a media element. Opens the element's file if it isn't open, and notes that the file is
 * in use, so that it isn't closed yet.
 */
export function loadNow(element: HTMLMediaElement): void {
  if (areFilesLocked) return;
  if (waiting.delete(element) || closedUntilUsed.delete(element)) {
    const url = element.dataset["src"];
    delete element.dataset["src"];
    if (!url) return;
    element.src = url;
    opening.add(element);
    opened(element).then(() => opening.delete(element));
    const forget = () => element.hasAttribute("src") || open.delete(element);
    element.addEventListener("emptied", forget, { once: true });
  } else if (!open.delete(element)) return;
  open.set(element, performance.now());
  closeUnused();
}

/**
 * Closes all open media files, so that a save can replace them. This includes the files of deleted layers that undo can
 * restore. The returned function opens the files again. It leaves out files that have been replaced and have a new URL.
 */
export function closeFiles(): () => void {
  const closedFilms = [...open.keys()].filter(closeFile);
  // Players of a sound file are closed too, but not those that play a copy of it: they don't keep the file itself open.
  const urls = new Set(Media.list().map(({ url }) => url));
  const closedSounds = soundPlayers().filter((element) => urls.has(element.src) && closeFile(element));
  areFilesLocked = true;
  return () => {
    areFilesLocked = false;
    const addresses = new Set(Media.list().map(({ url }) => url));
    const reopen = (element: HTMLMediaElement, load: typeof loadInTurn) => {
      const url = element.dataset["src"];
      delete element.dataset["src"];
      if (url && addresses.has(url)) load(element, url);
    };
    for (const element of closedFilms) reopen(element, loadInTurn);
    for (const element of closedSounds) reopen(element, openSound);
  };
}

App.on("layer:left", ({ video }) => {
  if (video) for (const known of [open, waiting, closedUntilUsed]) known.delete(video);
});

App.on("media:released", () => {
  for (const element of [...open.keys(), ...waiting.keys(), ...closedUntilUsed, ...soundPlayers()]) {
    if (element.hasAttribute("src")) closeFile(element);
    delete element.dataset["src"];
  }
  for (const known of [open, waiting, closedUntilUsed]) known.clear();
});
