import type { Pair } from "../../core/geometry";

const MIN_DURATION = 1e-9;

/**
 * Returns the point on the line from the first point to the second. `u` is the fraction of the distance, from 0 to 1.
 */
export const interpolate = ([ax, ay]: Pair, [bx, by]: Pair, u: number): Pair => [
  ax + (bx - ax) * u,
  ay + (by - ay) * u,
];

/**
 * Chooses the values that must be stored as keyframes, and returns their indices. Interpolation between these
 * keyframes reproduces all other values, with an error of at most `tolerance`.
 */
export function neededKeyframes(
  times: readonly number[],
  values: readonly Pair[],
  tolerance: number,
): number[] {
  const all = values.map((_, i) => i);
  if (!(tolerance > 0) || values.length < 3) return all;
  const keptIndices = new Set([0, values.length - 1]);
  const ranges: [number, number][] = [[0, values.length - 1]];
  for (const [a, b] of ranges) {
    let [farthest, distance] = [-1, tolerance];
    for (let i = a + 1; i < b; i++) {
      const u = (times[i]! - times[a]!) / Math.max(MIN_DURATION, times[b]! - times[a]!);
      const [x, y] = interpolate(values[a]!, values[b]!, u);
      const difference = Math.hypot(values[i]![0] - x, values[i]![1] - y);
      if (difference > distance) [farthest, distance] = [i, difference];
    }
    if (farthest < 0) continue;
    keptIndices.add(farthest);
    ranges.push([a, farthest], [farthest, b]);
  }
  return all.filter((i) => keptIndices.has(i));
}
