import { App } from "../core/app";
import { dragNumber } from "../ui/drag";
import { Media } from "./media/api";
import { hand } from "./seeking";

/**
 * A browser needs its time to open each film, and hundreds opened at once keep the first picture waiting for seconds.
 * Elements therefore get their file one after another while nothing else happens, those near the playhead first, and at
 * once when they are drawn, played soon or sought. Until then the address stands in `data-src`, where releasing the
 * element takes it away.
 *
 * An open film keeps some of its pictures at hand. When all together take too much memory, those used longest ago give
 * their file back and wait for it again.
 */
const waiting = new Map<HTMLMediaElement, number>();
/** When each element with a file was used, the one used longest ago first. */
const open = new Map<HTMLMediaElement, number>();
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
/** Seconds before and behind a clip in which it counts as the playhead's neighbour. */
const NEAR = 5;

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

/** Who comes next: near the playhead others make room, farther away there must be some. */
function nextInTurn(): HTMLMediaElement | null {
  let next: HTMLMediaElement | null = null;
  for (const [element, away] of waiting) {
    // Given back before its turn.
    if (!element.dataset["src"]) waiting.delete(element);
    else if (!next || away < waiting.get(next)!) next = element;
  }
  return next && (waiting.get(next)! < NEAR || excess() + sizeOf(next) < 0) ? next : null;
}

const isBusy = () => closed || opening.size || !hand.rests || App.state.playing || dragNumber();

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

function begin(): void {
  if (running) return;
  running = true;
  // The next frame first asks for what it shows.
  setTimeout(openAll, PAUSE);
}

export function loadInTurn(element: HTMLMediaElement, url: string): void {
  element.dataset["src"] = url;
  waiting.set(element, Number.POSITIVE_INFINITY);
  begin();
}

/** Whether an element has opened its file, so that it needs nothing but a seek. */
export const isOpen = (element: HTMLMediaElement): boolean => open.has(element) && !opening.has(element);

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
    if (close(element)) waiting.set(element, Number.POSITIVE_INFINITY);
  }
}

/** Tells how many seconds a film is away from the playhead: those near it are likely to be shown next. */
export function expectUse(element: HTMLMediaElement, away: number): void {
  const isNear = away < NEAR;
  if (waiting.has(element)) {
    waiting.set(element, away);
    if (isNear) begin();
  } else if (isNear && open.delete(element)) open.set(element, performance.now());
}

/** Gives an element's file back until somebody uses the element again. */
export function putToRest(element: HTMLMediaElement): void {
  if (close(element) || waiting.delete(element)) resting.add(element);
}

export const isResting = (element: HTMLMediaElement): boolean => resting.has(element);

/** Gives an element its file when it still waits for it. Whoever uses an element says so by this. */
export function loadNow(element: HTMLMediaElement): void {
  if (closed) return;
  if (waiting.delete(element) || resting.delete(element)) {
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

App.on("layer:left", ({ video }) => {
  if (video) for (const known of [open, waiting, resting]) known.delete(video);
});

App.on("media:released", () => {
  const heard = [...sounds].flatMap((known) => known.deref() ?? []);
  for (const element of [...open.keys(), ...waiting.keys(), ...resting, ...heard]) {
    if (element.hasAttribute("src")) close(element);
    delete element.dataset["src"];
  }
  for (const known of [open, waiting, resting, sounds]) known.clear();
});
