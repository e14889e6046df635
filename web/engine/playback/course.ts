import { App } from "../../core/app";
import { util } from "../../core/util";
import { hasPendingSeek, seekInTurn } from "../seeking";
import { Engine } from "./api";

/**
 * How a playing element follows the playhead. The playback speed corrects small differences. After a jump of the
 * playhead, or when the element now serves another place in the composition, the element seeks at once.
 */
interface FollowState {
  /**
   * File time that the element would have had when the clock was at 0. The value changes only when the position
   * jumps.
   */
  origin: number;
  /** File time to which the element was told to seek; null once it plays on from there. */
  seekTarget: number | null;
  tries: number;
  /** Whether the element was started before its file was open. Such an element starts late. */
  isOpening?: boolean;
}

const followStates = new WeakMap<HTMLMediaElement, FollowState>();

/**
 * When the difference between an element's file time and the playback clock changes by more than this many seconds,
 * the playhead has jumped.
 */
const JUMP_SECONDS = 0.05;
/** If an element is off by more than this many seconds after a seek, it seeks once more. */
const MISSED_SECONDS = 0.1;
const MAX_SEEKS = 2;
/** Seconds beyond the seek target at which an element is known to play again. */
const PLAYS_AGAIN_SECONDS = 0.01;
/** Seconds that an element needs to play on after a seek. Each seek improves the estimate. */
let seekDelay = 0.1;
const MAX_SEEK_DELAY = 0.4;

function originOf(target: number, speed: number): number {
  const passed = App.state.time - Engine._t0 + (Engine._wall0 / 1000) * Engine.rate;
  return target - speed * passed;
}

/**
 * Seeks to where the clip will be when the seek is finished. A clip that has just begun seeks to `target` itself, so
 * that its first sound isn't cut off.
 */
function seekAhead(
  element: HTMLMediaElement,
  course: FollowState,
  target: number,
  pace: number,
  isNew: boolean,
): void {
  const ahead = target + (isNew ? 0 : seekDelay * pace);
  course.seekTarget = ahead < element.duration ? ahead : target;
  seekInTurn(element, course.seekTarget);
}

function checkArrival(element: HTMLMediaElement, course: FollowState, target: number, pace: number): void {
  if (hasPendingSeek(element) || element.currentTime < course.seekTarget! + PLAYS_AGAIN_SECONDS) return;
  const behind = (target - element.currentTime) / pace;
  if (!course.isOpening) seekDelay = util.clamp(seekDelay + behind / 2, 0, MAX_SEEK_DELAY);
  course.isOpening = false;
  course.seekTarget = null;
  if (Math.abs(behind) < MISSED_SECONDS || ++course.tries >= MAX_SEEKS) return;
  seekAhead(element, course, target, pace, false);
}

/**
 * Seeks a playing element if its position has jumped since the last frame. Returns true while the element is still on
 * its way. `secondsInView` is how many seconds ago the clip came into view.
 */
export function followJump(
  element: HTMLMediaElement,
  target: number,
  speed: number,
  secondsInView: number,
): boolean {
  const origin = originOf(target, speed);
  const course = followStates.get(element) ?? { origin, seekTarget: null, tries: 0 };
  followStates.set(element, course);
  const jumps = Math.abs(origin - course.origin) > JUMP_SECONDS * speed;
  course.origin = origin;
  const pace = speed * Engine.rate;
  const isNew = secondsInView < seekDelay;
  if (element.paused) {
    course.isOpening = element.readyState < 3 && !isNew;
    course.seekTarget = course.isOpening ? target : null;
    course.tries = 0;
  } else if (jumps && Math.abs(target - element.currentTime) > JUMP_SECONDS * speed) {
    course.tries = isNew ? MAX_SEEKS : 0;
    seekAhead(element, course, target, pace, isNew);
  } else if (course.seekTarget !== null) checkArrival(element, course, target, pace);
  return course.seekTarget !== null && Math.abs(target - element.currentTime) < Math.max(1, speed);
}
