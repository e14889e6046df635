import type { PathPoint } from "../../../../model/path/bezier";
import type { Stroke, Track } from "../../whiteboard-api";

export const distance = ([ax, ay]: PathPoint, [bx, by]: PathPoint): number => Math.hypot(bx - ax, by - ay);

export const between = ([ax, ay]: PathPoint, [bx, by]: PathPoint, u: number): PathPoint => [
  ax + (bx - ax) * u,
  ay + (by - ay) * u,
];

/** Returns the line with the distance of each point from the start. */
export function withDistances(points: Stroke): Track {
  const distances = [0];
  for (let i = 1; i < points.length; i++)
    distances.push(distances[i - 1]! + distance(points[i - 1]!, points[i]!));
  return { pts: points, cum: distances };
}

/** Returns the point at the distance `d` along a line, and the number of the line's points before it. */
export function pointAlong({ pts, cum }: Track, d: number): { k: number; p: PathPoint } {
  if (d <= 0) return { k: 0, p: pts[0]! };
  if (d > cum.at(-1)!) return { k: pts.length, p: pts.at(-1)! };
  let [low, high] = [1, pts.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (cum[middle]! >= d) high = middle;
    else low = middle + 1;
  }
  const [from, to] = [cum[low - 1]!, cum[low]!];
  return { k: low, p: between(pts[low - 1]!, pts[low]!, (d - from) / (to - from)) };
}
