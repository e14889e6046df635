import { type Point, pointAt } from "../../../core/geometry";
import type { Matrix } from "../../../core/records";
import { util } from "../../../core/util";
import { bez, type FlatPath, verts } from "../../../model/path/bezier";
import type { MotionApi, PathPolyline, PathSample } from "../motion-path-api";

/** Number of straight segments for the curve between two vertices. */
const SEGMENTS_PER_CURVE = 24;
const MIN_SEGMENT = 1e-9;

function pointsOf(flat: FlatPath, closed: boolean): [number, number][] {
  const vertices = verts(flat);
  const count = closed ? vertices.length : vertices.length - 1;
  const points = Array.from({ length: count }, (_, i) => {
    const [a, b] = [vertices[i]!, vertices[(i + 1) % vertices.length]!];
    return Array.from(
      { length: SEGMENTS_PER_CURVE },
      (_, k) => bez(a, b, k / SEGMENTS_PER_CURVE) as [number, number],
    );
  });
  const last = closed ? vertices[0]! : vertices.at(-1)!;
  return [...points.flat(), [last.x, last.y]];
}

/** Returns the index of the path's segment that lies at the distance `d` from the path's start. */
function indexAt(cum: readonly number[], d: number): number {
  let [low, high] = [0, cum.length - 2];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (cum[middle]! <= d) low = middle;
    else high = middle - 1;
  }
  return low;
}

const step = (a: Point, b: Point): [number, number] => [b.x - a.x, b.y - a.y];

/**
 * Returns the direction of the segment that begins at the point `from`. If the segment has no length, returns the
 * direction of the next one that has.
 */
function directionFrom(pts: readonly Point[], from: number): [number, number] {
  for (let i = from; i < pts.length - 1; i++) {
    const [dx, dy] = step(pts[i]!, pts[i + 1]!);
    if (Math.hypot(dx, dy) > MIN_SEGMENT) return [dx, dy];
  }
  return step(pts[from]!, pts[from + 1]!);
}

/** Measures paths by their length, so that objects move along them with an even speed. */
export const measuring = {
  polyline(flat: FlatPath, closed: boolean, matrix: Readonly<Matrix>): PathPolyline | null {
    if (flat.length < 12) return null;
    const pts = pointsOf(flat, closed).map(([x, y]) => pointAt(matrix, x, y));
    const cum = [0];
    for (let i = 1; i < pts.length; i++) cum.push(cum[i - 1]! + Math.hypot(...step(pts[i - 1]!, pts[i]!)));
    return { pts, cum, len: cum.at(-1)!, closed };
  },

  sampleAt({ pts, cum, len }: PathPolyline, f: number): PathSample {
    const d = util.clamp(f, 0, 1) * len;
    const i = indexAt(cum, d);
    const [a, b] = [pts[i]!, pts[i + 1]!];
    const length = cum[i + 1]! - cum[i]!;
    const u = length > MIN_SEGMENT ? (d - cum[i]!) / length : 0;
    const [tx, ty] = directionFrom(pts, i);
    return { x: a.x + (b.x - a.x) * u, y: a.y + (b.y - a.y) * u, tx, ty };
  },
} satisfies Partial<MotionApi>;
