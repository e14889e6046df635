import { Media } from "../media/api";
import { Engine } from "./api";

/**
 * If sound needs more than this many seconds to reach the ear, people notice that it is late. Wired devices are faster.
 */
const NOTICEABLE_SECONDS = 0.1;
/**
 * Once the sound was late by more than `NOTICEABLE_SECONDS`, its delay is corrected until it is shorter than this many
 * seconds. If both limits were equal, a slightly varying delay could switch the correction on and off all the time.
 */
const UNNOTICED_SECONDS = 0.07;
/**
 * Browsers measure the delay of the sound output again and again. Without a real change, the results differ by up to
 * this many seconds.
 */
const REPORT_NOISE_SECONDS = 0.08;
/**
 * Browsers measure the delay of the sound output again and again. This is the weight of the newest measurement in the
 * mean.
 */
const NEWEST_SHARE = 0.05;
/**
 * When the delay of the sound output changes, the new value is used after browsers have reported it for this many
 * milliseconds. Devices need a moment to measure it.
 */
const STEADY_MS = 300;

/** The delay of the sound output that playback makes up for, in seconds; 0 if nobody notices the delay. */
let latency = 0;
/** Mean of the delays that the browser has measured since the last clear change, in seconds. */
let meanDelay = 0;
/** When the measured delay last changed clearly, in milliseconds of `performance.now()`. */
let lastChangeAt = 0;

/**
 * Returns how many seconds sound needs to reach the ear, for example through wireless headphones, or 0 if nobody
 * notices the delay. Call this with each frame of playback. Browsers only report the delay while sound is played. Until
 * then, the last known delay counts.
 */
export function soundLatency(): number {
  const { actx } = Engine;
  const reported = actx?.state === "running" && actx.outputLatency;
  if (!reported) return latency;
  const now = performance.now();
  if (Math.abs(reported - meanDelay) > REPORT_NOISE_SECONDS) {
    meanDelay = reported;
    lastChangeAt = now;
  } else meanDelay += (reported - meanDelay) * NEWEST_SHARE;
  if (now - lastChangeAt < STEADY_MS) return latency;
  const isNoticeable = meanDelay >= (latency ? UNNOTICED_SECONDS : NOTICEABLE_SECONDS);
  // To make up for the delay, sound is played before its picture, which takes additional media elements. iPhones and
  // iPads only start them when the user presses something.
  latency = isNoticeable && !Media._isIOS() ? meanDelay : 0;
  return latency;
}
