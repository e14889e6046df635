import { App } from "../../core/app";
import { util } from "../../core/util";
import { isGoing, seekInTurn } from "../seeking";
import { Engine } from "./api";

/**
 * Small differences of an element that plays are evened out by its speed. What is put elsewhere, by a jump of the playhead
 * or because the element now serves another place of the composition, has to go there at once.
 */
interface Course {
  /** Its file time as it would have been when the clock began: the same as long as nothing jumps. */
  origin: number;
  /** Where it was sent, until it runs on from there. */
  goal: number | null;
  tries: number;
  /** The element was started before its file was open, so it will begin late. */
  opens?: boolean;
}

const courses = new WeakMap<HTMLMediaElement, Course>();

/** Seconds that differ this much are a jump. */
const JUMP = 0.05;
/** An element further off than this after its way is sent once more. */
const MISSED = 0.1;
const TRIES = 2;
/** From so much on it plays again. */
const RUNS = 0.01;
/** What an element needs to play on after it was sent somewhere, in seconds; each arrival tells it better. */
let lag = 0.1;
const LONGEST_LAG = 0.4;

function originOf(target: number, speed: number): number {
  const passed = App.state.time - Engine._t0 + (Engine._wall0 / 1000) * Engine.rate;
  return target - speed * passed;
}

/** Sends it to where the clip will be when it gets there. A clip that has just begun keeps its first sound. */
function send(element: HTMLMediaElement, course: Course, target: number, pace: number, isNew: boolean): void {
  const ahead = target + (isNew ? 0 : lag * pace);
  course.goal = ahead < element.duration ? ahead : target;
  seekInTurn(element, course.goal);
}

function arrive(element: HTMLMediaElement, course: Course, target: number, pace: number): void {
  if (isGoing(element) || element.currentTime < course.goal! + RUNS) return;
  const behind = (target - element.currentTime) / pace;
  if (!course.opens) lag = util.clamp(lag + behind / 2, 0, LONGEST_LAG);
  course.opens = false;
  course.goal = null;
  if (Math.abs(behind) < MISSED || ++course.tries >= TRIES) return;
  send(element, course, target, pace, false);
}

/**
 * Brings an element that plays to where it belongs when that is elsewhere than a frame ago. True while it is on its way.
 * `began`: so many seconds ago the clip came into view.
 */
export function follows(element: HTMLMediaElement, target: number, speed: number, began: number): boolean {
  const origin = originOf(target, speed);
  const course = courses.get(element) ?? { origin, goal: null, tries: 0 };
  courses.set(element, course);
  const jumps = Math.abs(origin - course.origin) > JUMP * speed;
  course.origin = origin;
  const pace = speed * Engine.rate;
  const isNew = began < lag;
  if (element.paused) {
    course.opens = element.readyState < 3 && !isNew;
    course.goal = course.opens ? target : null;
    course.tries = 0;
  } else if (jumps && Math.abs(target - element.currentTime) > JUMP * speed) {
    course.tries = isNew ? TRIES : 0;
    send(element, course, target, pace, isNew);
  } else if (course.goal !== null) arrive(element, course, target, pace);
  return course.goal !== null && Math.abs(target - element.currentTime) < Math.max(1, speed);
}
