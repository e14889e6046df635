import { interpolate, neededKeyframes } from "../../../model/anim/fewer";
import type { MotionRecApi } from "../motion-record-api";

const MIN_SEGMENT = 1e-9;

/** Converts a drawn movement into few keyframes. */
export const algorithms: MotionRecApi["algo"] = {
  resample(times, values, fps) {
    const [first, last] = [times[0]!, times.at(-1)!];
    const count = Math.max(1, Math.round((last - first) * fps));
    const ts = Array.from({ length: count + 1 }, (_, i) => (i === count ? last : first + i / fps));
    let index = 0;
    const vs = ts.map((t) => {
      while (index < times.length - 2 && times[index + 1]! <= t) index++;
      const next = Math.min(index + 1, times.length - 1);
      const u = (t - times[index]!) / Math.max(MIN_SEGMENT, times[next]! - times[index]!);
      return interpolate(values[index]!, values[next]!, Math.min(1, Math.max(0, u)));
    });
    return { ts, vs };
  },

  smooth(values, radius) {
    const r = Math.round(radius);
    if (!(r > 0) || values.length < 3) return [...values];
    return values.map((value, i) => {
      // Keep the first value, because the movement begins where the layer is.
      if (i === 0) return value;
      const neighbours = values.slice(Math.max(0, i - r), i + r + 1);
      const sum = (axis: 0 | 1) =>
        neighbours.reduce((total, one) => total + one[axis], 0) / neighbours.length;
      return [sum(0), sum(1)];
    });
  },

  rdp: neededKeyframes,
};
