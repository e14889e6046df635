import type { PathPoint } from "../../../../model/path/bezier";
import { boundsOf } from "../../../../model/path/polyline";
import type { Stroke } from "../api";

const squared = ([ax, ay]: PathPoint, [bx, by]: PathPoint): number => (bx - ax) ** 2 + (by - ay) ** 2;

/** Always goes on with the stroke that begins or ends nearest to the pen; those reached by their end are turned. */
export function order(strokes: readonly Stroke[], from: PathPoint = [0, 0]): Stroke[] {
  const left = [...strokes];
  const ordered: Stroke[] = [];
  let pen = from;
  while (left.length) {
    let [nearest, distance, turned] = [0, Infinity, false];
    for (const [i, stroke] of left.entries()) {
      const start = squared(stroke[0]!, pen);
      const end = squared(stroke.at(-1)!, pen);
      if (Math.min(start, end) >= distance) continue;
      [nearest, distance, turned] = [i, Math.min(start, end), end < start];
    }
    const [stroke] = left.splice(nearest, 1);
    const next = turned ? stroke!.toReversed() : stroke!;
    ordered.push(next);
    pen = next.at(-1)!;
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
