import { App } from "../core/app";
import { Media } from "./media/api";
import { hand } from "./seeking";

/**
 * A browser needs its time to open each film, and hundreds opened at once keep the first picture waiting for seconds.
 * Elements therefore get their file when the playhead is near, one after another, and at once when they are drawn, played
 * soon or sought. Until then the address stands in `data-src`, where releasing the element takes it away.
 *
 * An open film keeps some of its pictures at hand. When all together take too much memory, those used longest ago give
 * their file back and wait for it again.
 */
const waiting = new Set<HTMLMediaElement>();
/** When each element with a file was used, the one used longest ago first. */
const open = new Map<HTMLMediaElement, number>();
/** Elements far from the playhead. */
const later = new Set<HTMLMediaElement>();
/** Elements that gave their file back because nobody sees them: only use wakes them. */
const resting = new Set<HTMLMediaElement>();
/** Those that need no turn. */
const sounds = new Set<WeakRef<HTMLMediaElement>>();
/** Those whose file was asked for and has shown nothing yet. */
const opening = new Set<HTMLMediaElement>();
let running = false;
/** Nobody may open a file now. */
let closed = false;

const MIB = 1 << 20;
/** What a film takes beside its pictures, and how many of these it keeps. */
const BASE = 10 * MIB;
const PICTURES = 12;
/** The films' share of the computer's memory, in bytes. Browsers tell it in gigabytes, if they do. */
const most = (): number => (((navigator as { deviceMemory?: number }).deviceMemory ?? 4) * 1024 * MIB) / 8;
/** What was used so short ago is on show or will be again. */
const IN_USE = 5000;

/** Room between two files for what the user does. */
const PAUSE = 30;
/** A file that reports neither a picture nor a failure does not hold up the others. */
const PATIENCE = 3000;

/** Of those that are still opening no size is known: most films are in full HD. */
function sizeOf(element: HTMLMediaElement): number {
  const { videoWidth = 0, videoHeight = 0 } = element as Partial<HTMLVideoElement>;
  return BASE + PICTURES * 1.5 * (videoWidth * videoHeight || 1920 * 1080);
}

/** Bytes beyond the films' share. */
const excess = (): number => [...open.keys()].reduce((sum, element) => sum + sizeOf(element), -most());

function opened(element: HTMLMediaElement): Promise<void> {
  return new Promise((resolve) => {
    for (const event of ["loadeddata", "error", "emptied"]) {
      element.addEventListener(event, () => resolve(), { once: true });
    }
    setTimeout(resolve, PATIENCE);
  });
}

const pause = () => new Promise((resolve) => setTimeout(resolve, PAUSE));

async function openAll(): Promise<void> {
  for (const element of waiting) {
    while (closed || !hand.rests || opening.size) await pause();
    // Given back before its turn.
    if (!element.dataset["src"]) waiting.delete(element);
    else if (excess() < 0) {
      loadNow(element);
      await pause();
    }
  }
  running = false;
}

export function loadInTurn(element: HTMLMediaElement, url: string): void {
  element.dataset["src"] = url;
  waiting.add(element);
  if (running) return;
  running = true;
  // The next frame first asks for what it shows.
  setTimeout(openAll, PAUSE);
}

/** The element gets its file as soon as it is expected or used. */
export function loadLater(element: HTMLMediaElement, url: string): void {
  element.dataset["src"] = url;
  later.add(element);
}

/** Where an element's file lies, also while it waits for it. */
export const addressOf = (element: HTMLMediaElement): string => element.dataset["src"] ?? element.src;

/** For sounds, which open quickly. */
export function loadAtOnce(element: HTMLMediaElement, url: string): void {
  for (const known of sounds) if (!known.deref()?.hasAttribute("src")) sounds.delete(known);
  sounds.add(new WeakRef(element));
  element.src = url;
}

/** Releases the decoder; the address waits for the next use. False when there is no file. */
function close(element: HTMLMediaElement): boolean {
  open.delete(element);
  const { src } = element;
  // Released with its layer.
  if (!element.hasAttribute("src")) return false;
  element.pause();
  element.removeAttribute("src");
  element.load();
  element.dataset["src"] = src;
  return true;
}

function closeUnused(): void {
  let over = excess();
  for (const [element, used] of open) {
    if (over <= 0 || performance.now() - used < IN_USE) return;
    over -= sizeOf(element);
    if (close(element)) later.add(element);
  }
}

/** A film near the playhead, which is likely to be shown next. */
export function expectUse(element: HTMLMediaElement): void {
  if (open.delete(element)) open.set(element, performance.now());
  else if (later.delete(element)) loadInTurn(element, addressOf(element));
}

/** The playhead has gone elsewhere before the element's turn came. */
export function expectNoUse(element: HTMLMediaElement): void {
  if (waiting.delete(element)) later.add(element);
}

/** Gives an element's file back until somebody uses the element again. */
export function putToRest(element: HTMLMediaElement): void {
  if (close(element) || waiting.delete(element) || later.delete(element)) resting.add(element);
}

export const isResting = (element: HTMLMediaElement): boolean => resting.has(element);

/** Gives an element its file when it still waits for it. Whoever uses an element says so by this. */
export function loadNow(element: HTMLMediaElement): void {
  if (closed) return;
  if ([waiting, later, resting].some((group) => group.delete(element))) {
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
 * Takes their files from all elements, also from those of layers that only undo steps still know. The answer gives them
 * back to those whose medium still has the same address.
 */
export function closeFiles(): () => void {
  const films = [...open.keys()].filter(close);
  const heard = [...sounds].flatMap((known) => known.deref() ?? []).filter(close);
  closed = true;
  return () => {
    closed = false;
    const addresses = new Set(Media.list().map(({ url }) => url));
    const giveBack = (element: HTMLMediaElement, load: typeof loadInTurn) => {
      const url = element.dataset["src"];
      delete element.dataset["src"];
      if (url && addresses.has(url)) load(element, url);
    };
    for (const element of films) giveBack(element, loadInTurn);
    for (const element of heard) giveBack(element, loadAtOnce);
  };
}

App.on("media:released", () => {
  const heard = [...sounds].flatMap((known) => known.deref() ?? []);
  for (const element of [...open.keys(), ...waiting, ...later, ...resting, ...heard]) {
    if (element.hasAttribute("src")) close(element);
    delete element.dataset["src"];
  }
  for (const known of [open, waiting, later, resting, sounds]) known.clear();
});
