import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { INTO_PICTURE } from "../exact-picture";
import { canGlimpse, glimpseTime, lookAt, lookAway } from "../glimpses";
import { addressOf, expectUse, isOpen, isResting, loadNow } from "../loading";
import { Renderer } from "../renderer/api";
import { VideoReverse } from "../reverse/api";
import { attempt, away, forgetNextSeek, hand, isGoing, seekInTurn } from "../seeking";
import { Engine, type EngineApi } from "./api";
import { follows } from "./course";
import { isHeld } from "./held";
import { heardGain } from "./layer-gain";
import { type MediaVisit, mediaVisits, untilStart } from "./walk";

/** How far an element may be off before it is sent to its place: parked, about to start, playing. */
const PARKED = INTO_PICTURE / 2;
const STARTING = 0.05;
const DRIFT = 0.4;
const MIN_SPEED = 0.0625;
const MAX_SPEED = 16;
/** Elements need a moment to start, each its own. A later one than this runs faster until it has caught up. */
const LATE = 0.04;
const CAUGHT_UP = 0.01;
const CATCH_UP_SPEED = 0.05;
/** Seconds before its start in which a clip gets its first picture ready, so that a cut shows no other. */
const AHEAD = 1;
/** The same for an element without any picture yet: among many, the browser loads one only when it is asked to. */
const AHEAD_UNLOADED = 5;
/** Clips that begin earlier than this after the playhead get it before playback starts. */
const SOON = 0.5;

/** Stopped while they played: what they show then may already be the picture after their time. */
const stopped = new WeakSet<HTMLMediaElement>();

export function stop(element: HTMLMediaElement): void {
  if (element.paused) return;
  attempt(() => element.pause());
  stopped.add(element);
}

function sendTo(element: HTMLMediaElement, target: number, tolerance: number): void {
  if (Math.abs(element.currentTime - target) > tolerance) {
    seekInTurn(element, target);
    return;
  }
  forgetNextSeek(element);
  // Nothing new will come from an element that stands there already.
  if (!element.seeking && element.readyState >= 2 && away.delete(element)) Renderer.request();
}

/** Shows exactly the picture of that time, beyond the file's end its last one. */
function park(element: HTMLMediaElement, target: number, tolerance = PARKED): void {
  if (element.readyState < 1) return;
  const wherever = stopped.delete(element);
  sendTo(element, Math.min(target + INTO_PICTURE, element.duration || target), wherever ? -1 : tolerance);
}

/** The picture comes from the prepared frames; until they exist the parked element stands in. */
function parkReversed(layer: Layer, element: HTMLMediaElement, target: number, playing: boolean): void {
  stop(element);
  if (layer.rt.revReady?.() || (playing && element.seeking)) return;
  park(element, target, playing ? util.timeOfFrame(0.5) : PARKED);
}

const secondsTo = ({ start, dur }: Layer, t: number): number => Math.max(start - t, t - start - dur);

/** When a clip begins next, in seconds from now, and the time in its own composition then. */
function nextStart(layer: Layer, visit: MediaVisit): { wait: number; first: number } {
  const wait = untilStart(layer, visit);
  const { t } = visit.context;
  if (wait > 0 || !Engine.loop) return { wait, first: t + wait };
  // After the last frame comes the first one.
  const { time } = App.state;
  const later = Math.max(0, wait + time);
  return { wait: Engine.maxTime() - time + later, first: t - time + later };
}

/** A clip that plays soon waits on its first picture. False while that is still on its way. */
function standBy(layer: Layer, visit: MediaVisit, ahead: number): boolean {
  const { element } = visit;
  const { wait, first } = nextStart(layer, visit);
  if (wait <= 0 || wait > ahead * Engine.rate || first >= layer.start + layer.dur) return true;
  loadNow(element);
  const target = App.mediaTimeAt(layer, first);
  if (layer.reverse && layer.rt.revReady?.()) {
    VideoReverse.frame(layer, target);
    return true;
  }
  park(element, target);
  return Boolean(element.error) || (element.readyState >= 2 && !isGoing(element));
}

const isUnnoticed = (layer: Layer, { context }: MediaVisit): boolean =>
  !layer.visible && !heardGain(layer, context);

/** Whether all clips have their first picture that begin right after the playhead. */
export function isNextReady(): boolean {
  const next = [...mediaVisits()].filter(
    ([layer, visit]) => !visit.context.active && !isUnnoticed(layer, visit),
  );
  // Each is asked, so that all are on their way.
  return next.map(([layer, visit]) => standBy(layer, visit, SOON)).every(Boolean);
}

/** A clip that the graph cannot take is heard through its element alone, at the same gain up to full volume. */
function hear(layer: Layer, element: HTMLMediaElement, gain: number): void {
  const wired = Boolean(layer.rt.gain);
  Engine.ensureAudio(layer);
  if (layer.rt.gain) Engine.applyGain(layer.rt.gain, gain, wired);
  else {
    element.muted = gain === 0;
    element.volume = Math.min(1, gain);
  }
}

function setSpeed(element: HTMLMediaElement, wanted: number, behind: number): void {
  const differs = (speed: number) => Math.abs(element.playbackRate - speed) > 0.000001;
  const plain = util.clamp(wanted, MIN_SPEED, MAX_SPEED);
  const tolerance = differs(plain) ? CAUGHT_UP : LATE;
  const correct = !element.paused && !element.seeking && Math.abs(behind) > tolerance * wanted;
  const speed = correct ? plain * (1 + Math.sign(behind) * CATCH_UP_SPEED) : plain;
  if (!differs(speed)) return;
  attempt(() => {
    element.playbackRate = util.clamp(speed, MIN_SPEED, MAX_SPEED);
  });
}

function run(layer: Layer, visit: MediaVisit, target: number): void {
  const { element } = visit;
  const speed = App.clipSpeed(layer);
  const isOnItsWay = follows(element, target, speed, -untilStart(layer, visit));
  setSpeed(element, Engine.rate * speed, target - element.currentTime);
  // A clip may outlast its file by a few frames. Starting the element there would play from the beginning.
  const end = element.ended ? element.currentTime - STARTING : element.duration;
  if (target >= end) {
    stop(element);
    sendTo(element, element.duration, STARTING);
  } else if (element.paused) {
    sendTo(element, target, STARTING);
    attempt(() => element.play());
  } else if (!isOnItsWay) sendTo(element, target, DRIFT * Math.max(1, speed));
}

/**
 * Whether a clip is seen in passing: its element stays where it is while the playhead is dragged, and until it has got
 * to its place small pictures stand in.
 */
function passes(layer: Layer, element: HTMLMediaElement, target: number): boolean {
  if (!(element instanceof HTMLVideoElement && (hand.hurries || !isOpen(element)))) return false;
  const url = addressOf(element);
  if (layer.rt.revReady?.() || !canGlimpse(url)) return false;
  away.add(element);
  lookAt(element, url, glimpseTime(layer, target));
  const waits = hand.hurries || (!hand.rests && !element.hasAttribute("src"));
  if (waits) forgetNextSeek(element);
  return waits;
}

function steer(layer: Layer, visit: MediaVisit, playing: boolean): void {
  const { element, context } = visit;
  // Nobody sees or hears it: it gets its file back when that changes.
  if (isResting(element) && isUnnoticed(layer, visit)) return;
  const target = App.mediaTimeAt(layer, context.t);
  const sounds = context.active && playing && !layer.reverse;
  if (sounds) hear(layer, element, heardGain(layer, context));
  else if (layer.rt.gain) Engine.applyGain(layer.rt.gain, heardGain(layer, context), playing);

  if (!context.active || playing) lookAway(element);
  else if (passes(layer, element, target)) return;
  if (context.active) loadNow(element);
  if (!context.active) {
    stop(element);
    expectUse(element, secondsTo(layer, context.t));
    if (playing) standBy(layer, visit, element.readyState < 2 ? AHEAD_UNLOADED : AHEAD);
    else if (hand.rests && !Engine.exporting) standBy(layer, visit, AHEAD);
  } else if (layer.reverse) parkReversed(layer, element, target, playing);
  else if (playing) run(layer, visit, target);
  else {
    stop(element);
    park(element, target);
  }
}

export const sync = {
  syncMedia(playing) {
    const runs = playing && !isHeld();
    for (const [layer, visit] of mediaVisits()) steer(layer, visit, runs);
  },
} satisfies Partial<EngineApi>;
