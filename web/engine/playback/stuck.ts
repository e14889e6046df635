import { lastSeekAt } from "../seeking";

/** A playing media element is stuck if its time hasn't advanced for this many milliseconds and frames. */
const STUCK_MS = 80;
const STUCK_FRAMES = 3;
/**
 * An element counts as playing when its `currentTime` has advanced in this many frames. Slow sound takes a moment to
 * begin after a seek.
 */
const PLAYING_FRAMES = 3;

interface Progress {
  /** When the element was first seen playing after its last start or seek. */
  playingSince: number;
  /** Number of frames since `playingSince` in which the element's `currentTime` has advanced. */
  advancedFrames: number;
  /**
   * `time`: the element's time in its file. `reachedAt`: when the element reached this time. `stillFrames`: number of
   * frames since then in which the time hasn't advanced.
   */
  time: number;
  reachedAt: number;
  stillFrames: number;
}

const progress = new WeakMap<HTMLMediaElement, Progress>();

/**
 * Whether a slowly playing element stands still although it could go on. Call this with each frame.
 *
 * If the sound of a film begins later than its pictures, browsers that play the film in slow motion stop for up to two
 * seconds where the sound begins. A seek ends this.
 */
export function isStuck(element: HTMLMediaElement): boolean {
  const last = progress.get(element);
  if (element.paused || element.playbackRate >= 1) {
    if (last) progress.delete(element);
    return false;
  }
  const { currentTime: time } = element;
  const now = performance.now();
  if (!last || lastSeekAt(element) >= last.playingSince) {
    progress.set(element, { playingSince: now, advancedFrames: 0, time, reachedAt: now, stillFrames: 0 });
    return false;
  }
  if (last.time !== time) {
    Object.assign(last, { advancedFrames: last.advancedFrames + 1, time, reachedAt: now, stillFrames: 0 });
    return false;
  }
  last.stillFrames++;
  return (
    last.advancedFrames >= PLAYING_FRAMES &&
    last.stillFrames >= STUCK_FRAMES &&
    now - last.reachedAt > STUCK_MS
  );
}
