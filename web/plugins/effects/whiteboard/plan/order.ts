import type { PathPoint } from "../../../../model/path/bezier";
import { boundsOf } from "../../../../model/path/polyline";
import type { Stroke } from "../../whiteboard-api";

/** Sorts strokes so that each one begins near the end of the previous one. Strokes may be reversed for this. */
export function order(strokes: readonly Stroke[], from: PathPoint = [0, 0]): Stroke[] {
  // The loop below compares the start and end points of thousands of strokes with each other. Reading them from one
  // flat list of numbers is faster than reading them from the strokes.
  const endPoints = Float64Array.from(strokes.flatMap((stroke) => [...stroke[0]!, ...stroke.at(-1)!]));
  const remaining = strokes.map((_, i) => i);
  const ordered: Stroke[] = [];
  let [x, y] = from;
  while (remaining.length) {
    let [nearest, distance, turned] = [0, Infinity, false];
    for (let i = 0; i < remaining.length; i++) {
      const at = 4 * remaining[i]!;
      const start = (endPoints[at]! - x) ** 2 + (endPoints[at + 1]! - y) ** 2;
      const end = (endPoints[at + 2]! - x) ** 2 + (endPoints[at + 3]! - y) ** 2;
      if (start >= distance && end >= distance) continue;
      nearest = i;
      distance = Math.min(start, end);
      turned = end < start;
    }
    const [index] = remaining.splice(nearest, 1);
    const stroke = strokes[index!]!;
    ordered.push(turned ? stroke.toReversed() : stroke);
    [x, y] = ordered.at(-1)!.at(-1)!;
  }
  return ordered;
}

const BAND_COUNT = 8;

/** Sorts strokes from left to right, in vertical bands. */
export function orderSweep(strokes: readonly Stroke[], width: number, from: PathPoint): Stroke[] {
  const bands = Array.from({ length: BAND_COUNT }, (): Stroke[] => []);
  for (const stroke of strokes) {
    const band = Math.floor((boundsOf(stroke)!.x0 + width / 2) / (width / BAND_COUNT));
    bands[Math.max(0, Math.min(BAND_COUNT - 1, band))]!.push(stroke);
  }
  const ordered: Stroke[] = [];
  for (const band of bands) ordered.push(...order(band, ordered.at(-1)?.at(-1) ?? from));
  return ordered;
}
