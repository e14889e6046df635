import type { Pair } from "../../../core/geometry";
import type { MotionRecApi } from "../motion-record-api";

const TINY = 1e-9;

const mix = ([ax, ay]: Pair, [bx, by]: Pair, u: number): Pair => [ax + (bx - ax) * u, ay + (by - ay) * u];

/** How a hand's motion becomes few keyframes. */
export const algorithms: MotionRecApi["algo"] = {
  resample(times, values, fps) {
    const [first, last] = [times[0]!, times.at(-1)!];
    const count = Math.max(1, Math.round((last - first) * fps));
    const ts = Array.from({ length: count + 1 }, (_, i) => (i === count ? last : first + i / fps));
    let from = 0;
    const vs = ts.map((t) => {
      while (from < times.length - 2 && times[from + 1]! <= t) from++;
      const next = Math.min(from + 1, times.length - 1);
      const u = (t - times[from]!) / Math.max(TINY, times[next]! - times[from]!);
      return mix(values[from]!, values[next]!, Math.min(1, Math.max(0, u)));
    });
    return { ts, vs };
  },

  smooth(values, radius) {
    const r = Math.round(radius);
    if (!(r > 0) || values.length < 3) return [...values];
    return values.map((value, i) => {
      // The motion begins where the layer is.
      if (i === 0) return value;
      const near = values.slice(Math.max(0, i - r), i + r + 1);
      const sum = (axis: 0 | 1) => near.reduce((total, one) => total + one[axis], 0) / near.length;
      return [sum(0), sum(1)];
    });
  },

  /** By distances at equal times, not from the line: a pause on a straight way stays a pause. */
  rdp(times, values, tolerance) {
    const all = values.map((_, i) => i);
    if (!(tolerance > 0) || values.length < 3) return all;
    const kept = new Set([0, values.length - 1]);
    const ranges: [number, number][] = [[0, values.length - 1]];
    for (const [a, b] of ranges) {
      let [farthest, distance] = [-1, tolerance];
      for (let i = a + 1; i < b; i++) {
        const u = (times[i]! - times[a]!) / Math.max(TINY, times[b]! - times[a]!);
        const [x, y] = mix(values[a]!, values[b]!, u);
        const away = Math.hypot(values[i]![0] - x, values[i]![1] - y);
        if (away > distance) [farthest, distance] = [i, away];
      }
      if (farthest < 0) continue;
      kept.add(farthest);
      ranges.push([a, farthest], [farthest, b]);
    }
    return all.filter((i) => kept.has(i));
  },
};
