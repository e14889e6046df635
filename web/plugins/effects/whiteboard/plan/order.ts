import type { PathPoint } from "../../../../model/path/bezier";
import { boundsOf } from "../../../../model/path/polyline";
import type { Stroke } from "../../whiteboard-api";

/** Always goes on with the stroke that begins or ends nearest to the pen; those reached by their end are turned. */
export function order(strokes: readonly Stroke[], from: PathPoint = [0, 0]): Stroke[] {
  // Thousands of strokes make millions of distances: plain numbers, not points.
  const ends = Float64Array.from(strokes.flatMap((stroke) => [...stroke[0]!, ...stroke.at(-1)!]));
  const left = strokes.map((_, i) => i);
  const ordered: Stroke[] = [];
  let [x, y] = from;
  while (left.length) {
    let [nearest, distance, turned] = [0, Infinity, false];
    for (let i = 0; i < left.length; i++) {
      const at = 4 * left[i]!;
      const start = (ends[at]! - x) ** 2 + (ends[at + 1]! - y) ** 2;
      const end = (ends[at + 2]! - x) ** 2 + (ends[at + 3]! - y) ** 2;
      if (start >= distance && end >= distance) continue;
      nearest = i;
      distance = Math.min(start, end);
      turned = end < start;
    }
    const [index] = left.splice(nearest, 1);
    const stroke = strokes[index!]!;
    ordered.push(turned ? stroke.toReversed() : stroke);
    [x, y] = ordered.at(-1)!.at(-1)!;
  }
  return ordered;
}

const BANDS = 8;

/** From left to right over a picture of that width, band by band. */
export function orderSweep(strokes: readonly Stroke[], width: number, from: PathPoint): Stroke[] {
  const bands = Array.from({ length: BANDS }, (): Stroke[] => []);
  for (const stroke of strokes) {
    const band = Math.floor((boundsOf(stroke)!.x0 + width / 2) / (width / BANDS));
    bands[Math.max(0, Math.min(BANDS - 1, band))]!.push(stroke);
  }
  const ordered: Stroke[] = [];
  for (const band of bands) ordered.push(...order(band, ordered.at(-1)?.at(-1) ?? from));
  return ordered;
}
