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
/** Weight of the newest measurement in the mean of all measurements. */
const NEWEST_SHARE = 0.05;
/**
 * When the measured delay changes, the new value is used after browsers have reported it for this many milliseconds.
 * Devices need a moment to measure it.
 */
const STEADY_MS = 300;

/** The delay that is used now, in seconds. */
let latency = 0;
/** Mean of the delays that browsers have reported since the last change, in seconds. */
let meanReport = 0;
/** Time of this change, in milliseconds of `performance.now()`. */
let steadySince = 0;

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
  if (Math.abs(reported - meanReport) > REPORT_NOISE_SECONDS) {
    meanReport = reported;
    steadySince = now;
  } else meanReport += (reported - meanReport) * NEWEST_SHARE;
  if (now - steadySince < STEADY_MS) return latency;
  const isNoticeable = meanReport >= (latency ? UNNOTICED_SECONDS : NOTICEABLE_SECONDS);
  // Playing sound before its picture needs additional media elements. iPhones and iPads only start them when the user
  // presses something.
  latency = isNoticeable && !Media._isIOS() ? meanReport : 0;
  return latency;
}
