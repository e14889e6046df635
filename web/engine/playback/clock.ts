import { App } from "../../core/app";
import { Engine } from "./api";
import { soundLatency } from "./latency";

/**
 * Head start of the sound: seconds by which sound is played before its picture, so that both reach the user together. 0
 * if the device is fast enough or nothing can be heard.
 */
let headStart = 0;
/** When the clock was last read, in milliseconds of `performance.now()`. */
let clockReadAt = 0;

/** If the delay of the sound device changes by less than this many seconds, playback isn't interrupted. */
const SMALL_CHANGE_SECONDS = 0.05;

/**
 * Whether playback runs and plays sound before its picture, to make up for a slow device such as wireless headphones.
 */
export const runsAhead = (): boolean => headStart > 0 && Engine.playing;

/**
 * Returns for how many more seconds the playhead waits. It starts to move at the time `_wall0`, when the user hears the
 * first sound.
 */
const secondsToWait = (): number => Math.max(0, Engine._wall0 - clockReadAt) / 1000;

/** Whether sound has begun to play, but the user doesn't hear it yet. The playhead and all pictures wait for it. */
export const awaitsSound = (): boolean => secondsToWait() > 0;

/** Returns how far sound is ahead of the playhead now, in seconds of the composition. */
export const soundAhead = (): number =>
  runsAhead() ? Math.max(0, headStart - secondsToWait()) * Engine.rate : 0;

/**
 * Returns the time of a clock that runs as fast as playback, but doesn't jump when the playhead jumps. Only the
 * difference between two results has a meaning.
 */
export const clockSeconds = (): number =>
  App.state.time - Engine._t0 + (Engine._wall0 / 1000 - secondsToWait()) * Engine.rate;

/**
 * Restarts the playback clock at the composition time `t`. If the sound device is slow, the playhead waits until the
 * user hears the first sound. `soundContinues`: the sound isn't interrupted, so no new wait begins.
 */
export function restartClock(t: number, soundContinues = false): void {
  clockReadAt = performance.now();
  const secondsUntilHeard = runsAhead() && !Engine.startsAtOnce ? headStart : 0;
  const wait = soundContinues ? secondsToWait() : secondsUntilHeard;
  App.state.time = t;
  Engine._wall0 = clockReadAt + wait * 1000;
  Engine._t0 = t;
}

/** Returns the time in the composition to which the playhead must move now. */
export function readClock(): number {
  clockReadAt = performance.now();
  return Engine._t0 + (Math.max(0, clockReadAt - Engine._wall0) / 1000) * Engine.rate;
}

/**
 * With wireless headphones, sound is heard late, so it must be played some time before its picture: the head start.
 * Returns how many seconds are needed now.
 */
function neededHeadStart(): number {
  // A recording takes picture and sound at the moment when they are played, so neither of them may be early.
  if (Engine.exporting || Engine.isRecorded?.()) return 0;
  const latency = soundLatency();
  // If the user mutes the last sound during playback, the head start stays as it is. Otherwise the playhead would jump.
  return latency && (headStart || Engine.hasAudioLayers()) ? latency : 0;
}

/** Decides how many seconds sound will be played before its picture. Call this before playback prepares the clips. */
export function chooseLead(): void {
  headStart = 0;
  headStart = neededHeadStart();
}

/**
 * Follows the delay of the sound while playback runs. Returns true if it has changed much, for example because the user
 * has put on other headphones. All clips must then seek before playback goes on.
 */
export function followLatency(): boolean {
  const needed = neededHeadStart();
  const change = Math.abs(needed - headStart);
  const isSmall = headStart > 0 && needed > 0 && change < SMALL_CHANGE_SECONDS;
  headStart = needed;
  return change > 0 && !isSmall;
}
