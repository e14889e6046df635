import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { util } from "../../core/util";
import { hasSound, isVisual } from "../../model/layer";
import { SEEK_OFFSET_SECONDS } from "../exact-picture";
import { mustAwaitCopy, mustNotJump } from "../indexed-sound";
import { expectUse, fileUrlOf, isClosedUntilUsed, isOpen, loadNow } from "../loading";
import { cancelPreview, canPreview, previewTime, requestPreview } from "../previews";
import { Renderer } from "../renderer/api";
import { VideoReverse } from "../reverse/api";
import {
  attempt,
  forgetNextSeek,
  hasPendingSeek,
  notAtPlayhead,
  pausedWhilePlaying,
  pauseElement,
  playheadMotion,
  reachableTime,
  seekInTurn,
  unreachedTime,
} from "../seeking";
import { Engine, type EngineApi } from "./api";
import { awaitsSound, runsAhead } from "./clock";
import { followJump } from "./course";
import { awaitsFilledGaps, filmSoundOf, hasFilledGaps, joinFilmSound } from "./film-sound";
import { followGaps, type GapState } from "./gaps";
import { sharesAtCuts, switchGain } from "./handover";
import { isHeld } from "./held";
import { heardGain, isSilent } from "./layer-gain";
import { delaySlowSound, isDelayed, secondsHeardAfterEnd, startDelay } from "./slow-sound";
import { isStuck } from "./stuck";
import { type ClipOccurrence, clipOccurrences, nextStart, untilEnd, untilStart } from "./walk";

/**
 * A media element seeks if its time differs from the wanted time by more than this many seconds. The three limits are
 * for paused, starting and playing elements.
 */
const PAUSED_TOLERANCE = SEEK_OFFSET_SECONDS / 2;
const START_TOLERANCE = 0.05;
const PLAYING_TOLERANCE = 0.4;
const MIN_SPEED = 0.0625;
const MAX_SPEED = 16;
/**
 * Media elements need a moment to start playing. An element that is late by more than this many seconds plays faster
 * until it has caught up.
 */
const LATE_SECONDS = 0.04;
const CATCH_UP_SPEED = 0.05;
/**
 * People notice if a media element is ahead of the playhead or behind it by more than this many seconds. The element's
 * speed is then changed three times as much to correct this.
 */
const NOTICEABLE_SECONDS = 0.05;
/** A clip loads its first picture this many seconds before it starts, so that no other picture shows at the cut. */
const PRELOAD_SECONDS = 1;
/**
 * If a video has no picture yet, it is loaded this many seconds before its clip starts. In projects with many videos,
 * browsers load a video only on request.
 */
const PRELOAD_EMPTY_SECONDS = 5;
/** Playback waits for the first picture of clips that start within this many seconds after the playhead. */
const AWAITED_SECONDS = 0.5;

function seekIfOff(element: HTMLMediaElement, target: number, tolerance: number): void {
  if (Math.abs(element.currentTime - target) > tolerance) {
    seekInTurn(element, target);
    return;
  }
  forgetNextSeek(element);
  // The element already shows the picture at `target`. It won't fire an event that causes a redraw, so the redraw is
  // requested here.
  if (!element.seeking && element.readyState >= 2 && notAtPlayhead.delete(element)) Renderer.request();
}

/**
 * Makes a paused media element show the picture at `target`, in seconds of its file. If `target` is after the end of
 * the file, the last picture is shown.
 */
function showPaused(element: HTMLMediaElement, target: number, tolerance = PAUSED_TOLERANCE): void {
  if (element.readyState < 1) return;
  const mayBeOff = pausedWhilePlaying.delete(element);
  const wanted = Math.min(target + SEEK_OFFSET_SECONDS, element.duration || target);
  seekIfOff(element, reachableTime(element, wanted), mayBeOff ? -1 : tolerance);
}

/**
 * Pauses the media element of a reversed clip and seeks to the picture at `target`. Once all frames of the clip have
 * been captured (`revReady`), the captured frames are shown instead, so no seek is needed.
 */
function showReversed(layer: Layer, element: HTMLMediaElement, target: number, playing: boolean): void {
  pauseElement(element);
  if (layer.rt.revReady?.() || (playing && element.seeking)) return;
  showPaused(element, target, playing ? util.timeOfFrame(0.5) : PAUSED_TOLERANCE);
}

const secondsToClip = ({ start, dur }: Layer, t: number): number => Math.max(start - t, t - start - dur);

/**
 * Loads the first picture of a clip that starts within `ahead` seconds. Returns false while the picture is loading.
 */
function preloadStart(layer: Layer, occurrence: ClipOccurrence, ahead: number): boolean {
  const { element } = occurrence;
  const { wait, startsAt } = nextStart(layer, occurrence);
  if (wait <= 0 || wait > ahead * Engine.rate || startsAt >= layer.start + layer.dur) return true;
  loadNow(element);
  const target = App.mediaTimeAt(layer, startsAt);
  if (layer.reverse && layer.rt.revReady?.()) {
    VideoReverse.frame(layer, target);
    return true;
  }
  showPaused(element, target);
  const sound = filmSoundOf(layer, occurrence);
  if (sound) showPaused(sound, target);
  if (mustAwaitCopy(element, target)) return false;
  return isLoaded(element);
}

const isImperceptible = (layer: Layer, { context }: ClipOccurrence): boolean =>
  isVisual(layer) ? !layer.visible && !heardGain(layer, context) : isSilent(layer, context);

/** Whether the element can play at once from the requested time. Also true if its file can't be played at all. */
const isLoaded = (element: HTMLMediaElement): boolean =>
  Boolean(element.error) || (element.readyState >= 2 && !hasPendingSeek(element));

/**
 * Whether a clip at the playhead can be heard from the right moment as soon as it plays. Some files must be copied
 * first, because browsers would play a wrong moment of them (`mustAwaitCopy`).
 */
const isAudible = (layer: Layer, { element, context }: ClipOccurrence): boolean =>
  layer.reverse || (!mustAwaitCopy(element, App.mediaTimeAt(layer, context.t)) && isLoaded(element));

/**
 * Whether all clips at the playhead are ready to be heard, and all that start right after it have loaded their first
 * picture. Clips that can neither be seen nor heard don't matter.
 */
export function areClipsReady(): boolean {
  const clips = [...clipOccurrences()].filter(([layer, occurrence]) => !isImperceptible(layer, occurrence));
  // `map` calls `preloadStart` for every clip, so that all of them start loading. `every` alone would stop at the
  // first clip that isn't ready.
  return clips
    .map(([layer, occurrence]) =>
      occurrence.context.active
        ? isAudible(layer, occurrence)
        : preloadStart(layer, occurrence, AWAITED_SECONDS),
    )
    .every(Boolean);
}

/**
 * Returns the gain for a clip that doesn't play now. In slow motion, the sound of a clip is delayed, so during playback
 * its last moments are heard after the clip's end. At all other times, such a clip is muted.
 */
function gainWhileNotPlaying(layer: Layer, occurrence: ClipOccurrence, playing: boolean): number {
  const time = App.state.time + (occurrence.ahead ?? 0);
  const secondsToEnd = untilEnd(layer, occurrence);
  // `secondsToEnd` is negative after the clip's end. With looped playback, a clip at the end of the film is followed by
  // the clips at its start.
  const endedBeforeRestart = Engine.loop && secondsToEnd > 0 && time + secondsToEnd >= Engine.maxTime();
  const secondsSinceEnd = endedBeforeRestart ? time : -secondsToEnd;
  const isStillHeard =
    playing &&
    secondsSinceEnd >= 0 &&
    secondsSinceEnd < secondsHeardAfterEnd(Engine.rate * App.clipSpeed(layer)) * Engine.rate;
  return isDelayed(layer) && !isStillHeard ? 0 : heardGain(layer, occurrence.context);
}

/**
 * Sets the gain of a playing clip. If the element can't be connected to the audio graph, the element's own volume is
 * set, which can't exceed 1.
 */
function setClipGain(layer: Layer, element: HTMLMediaElement, gain: number): void {
  const wired = Boolean(layer.rt.gain);
  Engine.ensureAudio(layer);
  if (layer.rt.gain) {
    delaySlowSound(layer, Engine.rate * App.clipSpeed(layer));
    Engine.applyGain(layer.rt.gain, gain, wired);
  } else {
    element.muted = gain === 0;
    element.volume = Math.min(1, gain);
  }
}

function setSpeed(element: HTMLMediaElement, wanted: number, behind: number): void {
  const differs = (speed: number) => Math.abs(element.playbackRate - speed) > 0.000001;
  const plain = util.clamp(wanted, MIN_SPEED, MAX_SPEED);
  const isOff = differs(plain)
    ? behind * (element.playbackRate - plain) > 0
    : Math.abs(behind) > LATE_SECONDS * wanted;
  const mustCorrect = isOff && !element.paused && !element.seeking;
  const effort = Math.abs(behind) > NOTICEABLE_SECONDS * wanted ? 3 * CATCH_UP_SPEED : CATCH_UP_SPEED;
  const speed = mustCorrect ? plain * (1 + Math.sign(behind) * effort) : plain;
  if (!differs(speed)) return;
  attempt(() => {
    element.playbackRate = util.clamp(speed, MIN_SPEED, MAX_SPEED);
  });
}

/**
 * Starts a media element.
 *
 * Browsers update the picture of a video while a frame callback is waiting, but for one second at most. If this second
 * ends just when the video starts, the picture stands still for a quarter of a second. So an empty callback is added,
 * which starts a new second.
 */
function start(element: HTMLMediaElement): void {
  if (element instanceof HTMLVideoElement) element.requestVideoFrameCallback(() => {});
  attempt(() => element.play());
}

function playClip(layer: Layer, occurrence: ClipOccurrence, target: number, mustSeek: boolean): void {
  const { element } = occurrence;
  if (mustAwaitCopy(element, target)) {
    pauseElement(element);
    return;
  }
  // Browsers can't show the beginning of some films. In such a film, the element waits at the earliest time that it can
  // show.
  if (reachableTime(element, target) !== target) {
    pauseElement(element);
    showPaused(element, target);
    return;
  }
  const speed = App.clipSpeed(layer);
  if (mustNotJump(element)) {
    setSpeed(element, Engine.rate * speed, target - element.currentTime);
    return;
  }
  const seeks = isStuck(element) || mustSeek;
  const isSeeking = followJump(element, target, speed, -untilStart(layer, occurrence), seeks);
  setSpeed(element, Engine.rate * speed, target - element.currentTime);
  // A clip may be a few frames longer than its file. Starting the element at the file's end would play the file from
  // the beginning.
  const end = element.ended ? element.currentTime - START_TOLERANCE : element.duration;
  if (target >= end) {
    pauseElement(element);
    seekIfOff(element, element.duration, START_TOLERANCE);
  } else if (element.paused) {
    if (!isSeeking) seekIfOff(element, target, START_TOLERANCE);
    start(element);
  } else if (!isSeeking) seekIfOff(element, target, PLAYING_TOLERANCE * Math.max(1, speed));
}

/**
 * Plays a clip. Video elements leave out gaps in a film's sound, and then play the rest too early. The sound of such a
 * film is played by a separate audio element.
 */
function playWithSound(layer: Layer, occurrence: ClipOccurrence, target: number, mustSeek: boolean): void {
  const { element } = occurrence;
  const sound = filmSoundOf(layer, occurrence);
  if (sound && joinFilmSound(layer, element, target))
    playClip(layer, { ...occurrence, element: sound }, target, false);
  playClip(layer, occurrence, target, mustSeek);
}

/**
 * Browsers need a moment before they begin to play sound in slow motion. So this function starts such a clip shortly
 * before its time. Returns whether the clip plays.
 */
function startEarly(layer: Layer, occurrence: ClipOccurrence): boolean {
  const { element, context } = occurrence;
  const delay = startDelay(Engine.rate * App.clipSpeed(layer)) * Engine.rate;
  // Other clips begin to play at once, so they needn't be started early.
  if (!delay || layer.reverse || !hasSound(layer)) return false;
  const { wait: secondsToStart, startsAt } = nextStart(layer, occurrence);
  if (secondsToStart <= 0 || secondsToStart > delay || startsAt >= layer.start + layer.dur) return false;
  const isAtStart = Math.abs(App.mediaTimeAt(layer, startsAt) - element.currentTime) < START_TOLERANCE;
  if (!(isAtStart && isLoaded(element))) return false;
  setClipGain(layer, element, heardGain(layer, context));
  if (element.paused)
    playWithSound(layer, occurrence, Math.max(0, App.mediaTimeAt(layer, startsAt - secondsToStart)), false);
  return !element.paused;
}

/**
 * Requests preview pictures for a clip while the playhead moves fast or the clip's file isn't open. Returns true if
 * the element shouldn't seek until the playhead slows down.
 */
function previewInstead(layer: Layer, element: HTMLMediaElement, target: number): boolean {
  if (!(element instanceof HTMLVideoElement && (playheadMotion.isFast || !isOpen(element)))) return false;
  const url = fileUrlOf(element);
  if (layer.rt.revReady?.() || !canPreview(url)) return false;
  notAtPlayhead.add(element);
  requestPreview(element, url, previewTime(layer, target));
  const waits = playheadMotion.isFast || (!playheadMotion.isStill && !element.hasAttribute("src"));
  if (waits) forgetNextSeek(element);
  return waits;
}

function gapStateOf(layer: Layer, element: HTMLMediaElement, target: number): GapState {
  if (hasFilledGaps(element) || (runsAhead() && isVisual(layer))) return "none";
  const { mediaId } = layer.data;
  return followGaps(element, mediaId, target, awaitsFilledGaps(mediaId));
}

/**
 * Makes the media element of a clip follow the playhead. `volumeShare` is only given near a cut, while the sound
 * changes from one piece of the cut clip to the next: the clip is heard with this fraction of its volume.
 */
function syncClip(layer: Layer, occurrence: ClipOccurrence, playing: boolean, volumeShare?: number): void {
  const { element, context } = occurrence;
  // The clip's file was closed to save memory. It stays closed as long as nobody sees or hears the clip.
  if (isClosedUntilUsed(element) && isImperceptible(layer, occurrence)) return;
  const target = App.mediaTimeAt(layer, context.t);
  const isSounding = context.active && playing && !layer.reverse;
  const gapState = isSounding ? gapStateOf(layer, element, target) : "none";
  if (isSounding) setClipGain(layer, element, gapState === "gap" ? 0 : heardGain(layer, context));
  else if (layer.rt.gain) {
    // Sound in slow motion is delayed to fit its picture. The slower the clip, the longer the delay, and the clip's
    // speed may have changed since it was last heard.
    if (playing) delaySlowSound(layer, Engine.rate * App.clipSpeed(layer));
    Engine.applyGain(layer.rt.gain, gainWhileNotPlaying(layer, occurrence, playing), playing);
  }
  if (volumeShare !== undefined) switchGain(layer.rt.gain, heardGain(layer, context) * volumeShare);

  if (!context.active || playing) cancelPreview(element);
  else if (previewInstead(layer, element, target)) return;
  if (context.active) loadNow(element);
  if (!context.active) {
    if (playing && (volumeShare !== undefined || startEarly(layer, occurrence))) return;
    pauseElement(element);
    expectUse(element, secondsToClip(layer, context.t));
    if (playing)
      preloadStart(layer, occurrence, element.readyState < 2 ? PRELOAD_EMPTY_SECONDS : PRELOAD_SECONDS);
    else if (playheadMotion.isStill && !Engine.exporting) preloadStart(layer, occurrence, PRELOAD_SECONDS);
  } else if (layer.reverse) showReversed(layer, element, target, playing);
  else if (playing) playWithSound(layer, occurrence, target, gapState === "early");
  else {
    pauseElement(element);
    showPaused(element, target);
    // Browsers can play some sound files from an exact time only after the program has copied them. `mustAwaitCopy`
    // also starts the copying, so that the copy is ready when the user plays.
    if (playheadMotion.isStill) mustAwaitCopy(element, target);
    const sound = playheadMotion.isStill ? filmSoundOf(layer, occurrence) : null;
    if (sound) showPaused(sound, target);
  }
  // Media elements can't show the beginning of some films. The right picture is then shown in another way.
  if (unreachedTime(element) !== undefined) layer.rt.showRightPicture?.();
}

export const sync = {
  syncMedia(playing) {
    const runs = playing && !isHeld();
    const clips = clipOccurrences();
    const shares = runs ? sharesAtCuts(clips) : null;
    const picturesWait = awaitsSound();
    for (const [layer, occurrence] of clips)
      syncClip(layer, occurrence, runs && !(picturesWait && isVisual(layer)), shares?.get(layer));
  },
} satisfies Partial<EngineApi>;
