import type { Layer } from "../../../core/records";
import { util } from "../../../core/util";
import { bytesOf, dataOf, encode, rateOf } from "./data";

/**
 * Called before an edit removes time in front of `at`, or inserts time there, on all rows of the timeline. The loudness
 * must then change like the sound that it was measured from. The returned function removes the given number of
 * seconds, or inserts silence if the number is negative. It always starts from the original loudness.
 */
export function removeTime(layer: Layer, at: number): (seconds: number) => void {
  const data = dataOf(layer);
  const bytes = bytesOf(layer);
  const { start, dur } = layer;
  const { values, count, duration = 0 } = data;
  const frameAt = (t: number) =>
    util.clamp(Math.round((t - start + (layer.srcOffset || 0)) * rateOf(layer)), 0, bytes.length);
  const end = frameAt(at);
  return (seconds) => {
    // The layer may begin within the removed time.
    const removed = Math.min(seconds, at - start);
    const before = bytes.subarray(0, removed > 0 ? frameAt(at - removed) : end);
    const silence = new Uint8Array(Math.max(0, Math.round(-seconds * rateOf(layer))));
    const changed = Uint8Array.from([...before, ...silence, ...bytes.subarray(end)]);
    const isSame = changed.length === bytes.length;
    Object.assign(data, {
      values: isSame ? values : encode(changed),
      count: isSame ? count : changed.length,
      duration: duration - removed,
    });
    layer.start = removed === seconds ? start : util.exactTime(at - seconds);
    layer.dur = util.exactTime(dur - removed);
  };
}
