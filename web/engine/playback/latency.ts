import { Media } from "../media/api";
import { Engine } from "./api";

/** Sound that reaches the ear later than this many seconds after it was played seems to be late. Wired devices are faster. */
const NOTICEABLE_SECONDS = 0.1;
/** A delay that was noticeable counts until it is less than this many seconds. Otherwise it could come and go all the time. */
const UNNOTICED_SECONDS = 0.07;
/** Reports of the same delay differ by less than this many seconds. */
const WAVER_SECONDS = 0.08;
/** Share of the newest report in the mean of all. */
const NEWEST_SHARE = 0.05;
/** A new delay counts after it has been reported for this many milliseconds. Devices need a moment to find it out. */
const STEADY_MS = 300;

let known = 0;
let mean = 0;
let steadySince = 0;

/**
 * Returns how many seconds sound needs to reach the ear, for example through wireless headphones, or 0 if nobody notices
 * it. Call this with each frame of playback. Browsers only report it while sound flows. Until then, the last known delay
 * counts.
 */
export function soundLatency(): number {
  const { actx } = Engine;
  const reported = actx?.state === "running" && actx.outputLatency;
  if (!reported) return known;
  const now = performance.now();
  if (Math.abs(reported - mean) > WAVER_SECONDS) {
    mean = reported;
    steadySince = now;
  } else mean += (reported - mean) * NEWEST_SHARE;
  if (now - steadySince < STEADY_MS) return known;
  const isNoticeable = mean >= (known ? UNNOTICED_SECONDS : NOTICEABLE_SECONDS);
  // Early sound needs further players, which these devices only start when the user presses something.
  known = isNoticeable && !Media._isIOS() ? mean : 0;
  return known;
}
