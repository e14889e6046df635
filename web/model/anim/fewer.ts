import type { Pair } from "../../core/geometry";

const TINY = 1e-9;

/** The value on the straight way between two others. */
export const between = ([ax, ay]: Pair, [bx, by]: Pair, u: number): Pair => [
  ax + (bx - ax) * u,
  ay + (by - ay) * u,
];

/**
 * Which of these values are enough as keyframes: all others lie no further than the tolerance from the way between
 * them. By distances at equal times, not from the line: a pause on a straight way stays a pause.
 */
export function fewer(times: readonly number[], values: readonly Pair[], tolerance: number): number[] {
  const all = values.map((_, i) => i);
  if (!(tolerance > 0) || values.length < 3) return all;
  const kept = new Set([0, values.length - 1]);
  const ranges: [number, number][] = [[0, values.length - 1]];
  for (const [a, b] of ranges) {
    let [farthest, distance] = [-1, tolerance];
    for (let i = a + 1; i < b; i++) {
      const u = (times[i]! - times[a]!) / Math.max(TINY, times[b]! - times[a]!);
      const [x, y] = between(values[a]!, values[b]!, u);
      const away = Math.hypot(values[i]![0] - x, values[i]![1] - y);
      if (away > distance) [farthest, distance] = [i, away];
    }
    if (farthest < 0) continue;
    kept.add(farthest);
    ranges.push([a, farthest], [farthest, b]);
  }
  return all.filter((i) => kept.has(i));
}
