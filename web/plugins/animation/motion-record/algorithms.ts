import { interpolate, neededKeyframes } from "../../../model/anim/fewer";
import type { MotionRecApi } from "../motion-record-api";

const MIN_SEGMENT = 1e-9;

/** Converts a drawn movement into few keyframes. */
export const algorithms: MotionRecApi["algo"] = {
  resample(times, values, fps) {
    const [first, last] = [times[0]!, times.at(-1)!];
    const count = Math.max(1, Math.round((last - first) * fps));
    const ts = Array.from({ length: count + 1 }, (_, i) => (i === count ? last : first + i / fps));
    let from = 0;
    const vs = ts.map((t) => {
      while (from < times.length - 2 && times[from + 1]! <= t) from++;
      const next = Math.min(from + 1, times.length - 1);
      const u = (t - times[from]!) / Math.max(MIN_SEGMENT, times[next]! - times[from]!);
      return interpolate(values[from]!, values[next]!, Math.min(1, Math.max(0, u)));
    });
    return { ts, vs };
  },

  smooth(values, radius) {
    const r = Math.round(radius);
    if (!(r > 0) || values.length < 3) return [...values];
    return values.map((value, i) => {
      // Keep the first value, because the movement begins where the layer is.
      if (i === 0) return value;
      const near = values.slice(Math.max(0, i - r), i + r + 1);
      const sum = (axis: 0 | 1) => near.reduce((total, one) => total + one[axis], 0) / near.length;
      return [sum(0), sum(1)];
    });
  },

  rdp: neededKeyframes,
};
