import { lastSeekAt } from "../seeking";

/** An element that was playing and has stood still for this many milliseconds and frames is stuck. */
const STUCK_MS = 80;
const STUCK_FRAMES = 3;
/** An element counts as playing when it has moved in this many frames. Slow sound takes a moment to begin after a seek. */
const PLAYING_FRAMES = 3;

interface Progress {
  /** When the element was first seen playing after its last start or seek. */
  from: number;
  /** Number of frames since `from` in which the element has moved. */
  moved: number;
  /** Where it is in its file, since when, and in how many frames it has stood still there. */
  time: number;
  since: number;
  stood: number;
}

const progress = new WeakMap<HTMLMediaElement, Progress>();

/**
 * Whether a slowly playing element stands still although it could go on. Call this with each frame.
 *
 * If the sound of a film begins later than its pictures, browsers that play it in slow motion stop there for up to two
 * seconds. A seek ends this.
 */
export function isStuck(element: HTMLMediaElement): boolean {
  const last = progress.get(element);
  if (element.paused || element.playbackRate >= 1) {
    if (last) progress.delete(element);
    return false;
  }
  const { currentTime: time } = element;
  const now = performance.now();
  if (!last || lastSeekAt(element) >= last.from) {
    progress.set(element, { from: now, moved: 0, time, since: now, stood: 0 });
    return false;
  }
  if (last.time !== time) {
    Object.assign(last, { moved: last.moved + 1, time, since: now, stood: 0 });
    return false;
  }
  last.stood++;
  return last.moved >= PLAYING_FRAMES && last.stood >= STUCK_FRAMES && now - last.since > STUCK_MS;
}
