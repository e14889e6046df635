import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { bytesOf, dataOf, encode, rateOf } from "./data";

/**
 * Changes the stored loudness of a sound in the same way as an edit that removes time from the sound or inserts some.
 * The time is removed directly before `at`, or directly after `at` if `isAfter` is set.
 *
 * The returned function removes the given number of seconds, or inserts silence if the number is negative. It can be
 * called several times, for example during a drag, because it always starts from the original loudness.
 */
export function removeTime(layer: Layer, at: number, isAfter: boolean): (seconds: number) => void {
  const data = dataOf(layer);
  const levels = bytesOf(layer);
  const { start, dur } = layer;
  const { values, count, duration = 0 } = data;
  const indexAt = (t: number) =>
    util.clamp(Math.round((t - start + (layer.srcOffset || 0)) * rateOf(layer)), 0, levels.length);
  return (seconds) => {
    const from = isAfter ? at : at - Math.max(0, seconds);
    const to = from + Math.max(0, seconds);
    const silence = new Uint8Array(Math.max(0, Math.round(-seconds * rateOf(layer))));
    // The layer may begin or end within the time that the edit removes. Only the time inside the layer counts.
    const [first, last] = [Math.max(from, start), Math.min(to, start + dur)];
    const changed = Uint8Array.from([
      ...levels.subarray(0, indexAt(first)),
      ...silence,
      ...levels.subarray(indexAt(last)),
    ]);
    const removed = seconds > 0 ? last - first : seconds;
    const isSame = changed.length === levels.length;
    Object.assign(data, {
      values: isSame ? values : encode(changed),
      count: isSame ? count : changed.length,
      duration: duration - removed,
    });
    layer.start = seconds > 0 && from < start ? util.exactTime(from) : start;
    layer.dur = util.exactTime(dur - removed);
  };
}
