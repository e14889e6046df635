/** Elements that don't show the picture at the playhead yet. They are still seeking, or were not told to seek. */
export const notAtPlayhead = new WeakSet<HTMLMediaElement>();

/**
 * Runs `act` and ignores its failure. Media elements sometimes refuse a call for a moment, and callers repeat it with
 * the next frame.
 */
export function attempt(act: () => unknown): void {
  try {
    const result = act();
    if (result instanceof Promise) result.catch(() => {});
  } catch {
    // Ignore the error, since the caller repeats the call with the next frame.
  }
}

/**
 * Media elements that were paused during playback. Such an element may show a picture that is one frame later than
 * its `currentTime`. So it must seek, even if its `currentTime` is already right.
 */
export const pausedWhilePlaying = new WeakSet<HTMLMediaElement>();

export function pauseElement(element: HTMLMediaElement): void {
  if (element.paused) return;
  attempt(() => element.pause());
  pausedWhilePlaying.add(element);
}

/**
 * How the playhead is being moved. While it moves fast, there is no time to load exact pictures, and previews are
 * shown.
 */
export const playheadMotion = { isFast: false, isStill: true };

function seekEnd(element: HTMLMediaElement): Promise<void> {
  return new Promise((resolve) => {
    const listening = new AbortController();
    for (const event of ["seeked", "emptied", "error"]) {
      const done = () => {
        listening.abort();
        resolve();
      };
      element.addEventListener(event, done, { signal: listening.signal });
    }
  });
}

/**
 * Media elements can't show the beginning of some files. For each element with such a file: the earliest time in
 * seconds that it can show.
 */
const earliestTimes = new WeakMap<HTMLMediaElement, number>();
/** For each element that was last asked for a picture before its earliest time: the time of this picture in seconds. */
const unreachedTimes = new WeakMap<HTMLMediaElement, number>();

/**
 * Call this when the start of a file turns out to be unreachable. `earliest`: the first time in seconds to which the
 * element can go in this file.
 */
export function noteEarliestTime(element: HTMLMediaElement, earliest: number): void {
  earliestTimes.set(element, earliest);
  const forget = () => {
    earliestTimes.delete(element);
    unreachedTimes.delete(element);
  };
  element.addEventListener("emptied", forget, { once: true });
}

/** Returns the time nearest to `time` to which the element can go, and remembers `time` if it can't go there. */
export function reachableTime(element: HTMLMediaElement, time: number): number {
  const earliest = earliestTimes.get(element) ?? 0;
  if (time >= earliest) {
    unreachedTimes.delete(element);
    return time;
  }
  unreachedTimes.set(element, time);
  return earliest;
}

/** If the element can't show the time that was requested last, returns this time; otherwise undefined. */
export const unreachedTime = (element: HTMLMediaElement): number | undefined => unreachedTimes.get(element);

/** The time in seconds to which each element seeks next, after its running seek. */
const nextSeeks = new WeakMap<HTMLMediaElement, number>();
/** Elements that `runSeeks` is moving to their requested times, one after the other. */
const elementsInRunSeeks = new WeakSet<HTMLMediaElement>();
/** When each element began its last seek. */
const seekStarts = new WeakMap<HTMLMediaElement, number>();

/** Returns when the element began its last seek, in milliseconds of `performance.now()`. */
export const lastSeekAt = (element: HTMLMediaElement): number =>
  seekStarts.get(element) ?? Number.NEGATIVE_INFINITY;

async function runSeeks(element: HTMLMediaElement): Promise<void> {
  elementsInRunSeeks.add(element);
  for (let time = nextSeeks.get(element); time !== undefined; time = nextSeeks.get(element)) {
    if (element.seeking) {
      await seekEnd(element);
      continue;
    }
    nextSeeks.delete(element);
    seekStarts.set(element, performance.now());
    attempt(() => {
      element.currentTime = time;
    });
  }
  elementsInRunSeeks.delete(element);
}

/**
 * Seeks an element to a time in seconds. A running seek is finished first, so that its picture is shown. Without this
 * wait, an element that follows a moving playhead would show no new picture until the playhead stops.
 */
export function seekInTurn(element: HTMLMediaElement, time: number): void {
  nextSeeks.set(element, time);
  if (!elementsInRunSeeks.has(element)) runSeeks(element);
}

/** Whether the element is still seeking, or is going to seek as soon as the running seek has finished. */
export const hasPendingSeek = (element: HTMLMediaElement): boolean =>
  element.seeking || nextSeeks.has(element);

/** Returns the time in seconds at which the element is, or will be when it has done all its seeks. */
export const targetOf = (element: HTMLMediaElement): number => nextSeeks.get(element) ?? element.currentTime;

/**
 * An element that is still seeking can have a second seek, which starts when the first one has finished. Cancels this
 * second seek.
 */
export function forgetNextSeek(element: HTMLMediaElement): void {
  nextSeeks.delete(element);
}
