import { util } from "../../core/util";
import { hasPendingSeek, seekInTurn } from "../seeking";
import { Engine } from "./api";
import { clockSeconds } from "./clock";

/**
 * State of a media element that follows the playhead during playback. Small differences are corrected by changing the
 * playback speed. When the playhead jumps, the element seeks.
 */
interface FollowState {
  /**
   * How far the clip's time in its media file is ahead of the playback clock. While the clip plays, both advance
   * together, so this value changes only when the playhead jumps.
   */
  clockOffset: number;
  /** Time in the media file to which the element is seeking, in seconds; null if it plays normally. */
  seekTarget: number | null;
  /**
   * How many seeks in a row have missed the wanted time. If a seek misses it and this number reaches `MAX_SEEKS`, the
   * element gives up. A clip that has just begun may only seek once, so its number begins with `MAX_SEEKS`.
   */
  missedSeeks: number;
  /**
   * Estimated seconds from the start of a seek until this element plays again. A long film needs many times longer than
   * a short sound. Each seek improves the estimate.
   */
  seekDelay: number;
  /**
   * Whether the element was told to play before its media file had loaded, so it starts late. This delay isn't caused
   * by a seek. So it must not change `seekDelay`.
   */
  isOpening?: boolean;
}

const followStates = new WeakMap<HTMLMediaElement, FollowState>();

/**
 * While a clip plays, its time in the media file advances evenly with the computer's clock. If the time suddenly
 * deviates by more than this many seconds, the playhead has jumped.
 */
const JUMP_SECONDS = 0.05;
/** If an element is off by more than this many seconds after a seek, it seeks once more. */
const MISSED_SECONDS = 0.1;
const MAX_SEEKS = 2;
/**
 * After a seek, a media element counts as playing again when its time is this many seconds past the time to which it
 * was told to seek.
 */
const PLAYS_AGAIN_SECONDS = 0.01;
/** The newest estimate of how many seconds a seek takes. Elements that haven't sought yet begin with this value. */
let latestSeekDelay = 0.06;
const MAX_SEEK_DELAY = 0.4;

/**
 * Returns how far a clip's time in its media file (`target`) is ahead of the playback clock. The result changes only
 * when the playhead jumps. `speed`: the clip's playback speed.
 */
function clockOffsetOf(target: number, speed: number): number {
  return target - speed * clockSeconds();
}

/**
 * Seeks to where the clip will be when the seek is finished. A clip that has just begun seeks to `target` itself, so
 * that its first sound isn't cut off.
 */
function seekAhead(
  element: HTMLMediaElement,
  state: FollowState,
  target: number,
  pace: number,
  isNew: boolean,
): void {
  const ahead = target + (isNew ? 0 : state.seekDelay * pace);
  state.seekTarget = ahead < element.duration ? ahead : target;
  seekInTurn(element, state.seekTarget);
}

function checkArrival(element: HTMLMediaElement, state: FollowState, target: number, pace: number): void {
  if (hasPendingSeek(element) || element.currentTime < state.seekTarget! + PLAYS_AGAIN_SECONDS) return;
  const behind = (target - element.currentTime) / pace;
  const isMissed = Math.abs(behind) >= MISSED_SECONDS;
  if (!state.isOpening) {
    // `seekDelay` is the expected duration of a seek. If the element must seek again, the new seek will take about as
    // long as this one, so the full difference is added. Otherwise, half of it is enough.
    const correction = isMissed ? behind : behind / 2;
    state.seekDelay = util.clamp(state.seekDelay + correction, 0, MAX_SEEK_DELAY);
    latestSeekDelay = state.seekDelay;
  }
  state.isOpening = false;
  state.seekTarget = null;
  if (!isMissed || ++state.missedSeeks >= MAX_SEEKS) return;
  seekAhead(element, state, target, pace, false);
}

/**
 * Makes a media element seek if the playhead has jumped since the last frame. The element may still be paused, if the
 * playhead has jumped to its clip just now. Returns true until the element has finished seeking.
 *
 * `target`: the wanted time in the media file. `secondsInView`: seconds since the clip has started. `mustSeek`: seek
 * even without a jump.
 */
export function followJump(
  element: HTMLMediaElement,
  target: number,
  speed: number,
  secondsInView: number,
  mustSeek: boolean,
): boolean {
  const clockOffset = clockOffsetOf(target, speed);
  const state = followStates.get(element) ?? {
    clockOffset,
    seekTarget: null,
    missedSeeks: 0,
    seekDelay: latestSeekDelay,
  };
  followStates.set(element, state);
  const jumps = Math.abs(clockOffset - state.clockOffset) > JUMP_SECONDS * speed;
  state.clockOffset = clockOffset;
  const pace = speed * Engine.rate;
  const isNew = secondsInView < state.seekDelay;
  if (element.paused) {
    state.isOpening = element.readyState < 3 && !isNew;
    state.seekTarget = state.isOpening ? target : null;
    state.missedSeeks = 0;
    const isElsewhere = Math.abs(target - element.currentTime) > JUMP_SECONDS;
    if (isNew || state.isOpening || !isElsewhere) return false;
    seekAhead(element, state, target, pace, false);
    return true;
  }
  if (mustSeek || (jumps && Math.abs(target - element.currentTime) > JUMP_SECONDS * speed)) {
    state.missedSeeks = isNew ? MAX_SEEKS : 0;
    seekAhead(element, state, target, pace, isNew);
  } else if (state.seekTarget !== null) checkArrival(element, state, target, pace);
  return state.seekTarget !== null && Math.abs(target - element.currentTime) < Math.max(1, speed);
}
