import type { Layer } from "../../core/records";

/**
 * When browsers play a file slowly without changing the pitch, its sound is ahead of the element's `currentTime`: at
 * half speed by this many seconds, at a quarter of the speed by three times as many. Fast sound is early or late by
 * less than anyone notices.
 */
const LEAD_SECONDS = 0.045;
const MAX_DELAY_SECONDS = 1;
/** Browsers can only slow down a sound after they have read this many seconds of it. So slow sound begins late. */
const SECONDS_READ_FIRST = 0.025;

/**
 * Returns how many seconds pass after the start of a media element until it begins to play. Only elements that play in
 * slow motion begin late: browsers first read some of the sound to slow it down.
 */
export const startDelay = (speed: number): number => (speed < 1 ? SECONDS_READ_FIRST / speed : 0);

const delays = new WeakMap<GainNode, DelayNode>();

const delayAt = (speed: number): number =>
  speed < 1 ? Math.min(MAX_DELAY_SECONDS, LEAD_SECONDS * (1 / speed - 1)) : 0;

/**
 * Sound in slow motion is played with a delay. Returns for how many seconds a clip is therefore still heard after its
 * end. For other clips, this is 0.
 */
export const secondsHeardAfterEnd = (speed: number): number =>
  Math.max(0, delayAt(speed) - startDelay(speed));

/** Whether a clip's sound is delayed, so that some of it is still heard after its element has stopped. */
export const isDelayed = ({ rt }: Layer): boolean => Boolean(rt.gain && delays.get(rt.gain)?.delayTime.value);

/**
 * Returns the audio node to which the sound of a clip must be connected: the clip's volume (`gain`), or the delay in
 * front of it. Clips that were played in slow motion have such a delay (see `delaySlowSound`).
 */
export const entranceOf = (gain: GainNode): AudioNode => delays.get(gain) ?? gain;

/** Delays the sound of a clip in slow motion, so that it is heard together with its picture. */
export function delaySlowSound({ rt }: Layer, speed: number): void {
  const { src, gain } = rt;
  if (!(src && gain)) return;
  const seconds = delayAt(speed);
  let delay = delays.get(gain);
  if (!delay) {
    if (!seconds) return;
    delay = new DelayNode(gain.context, { maxDelayTime: MAX_DELAY_SECONDS });
    src.disconnect(gain);
    src.connect(delay).connect(gain);
    delays.set(gain, delay);
  }
  if (delay.delayTime.value !== Math.fround(seconds)) delay.delayTime.value = seconds;
}
