import { bez, type FlatPath, type PathPoint, type PathVertex, verts } from "./bezier";

/** Paths as lists of points, for measuring, cutting and hit testing. */

/** Length in pixels of one segment of a flattened curve, and the minimum and maximum number of segments per curve. */
const SEGMENT_LENGTH = 5;
const MIN_SEGMENTS = 6;
const MAX_SEGMENTS = 80;

const isStraight = (a: PathVertex, b: PathVertex) => !a.ox && !a.oy && !b.ix && !b.iy;

function segmentCount(a: PathVertex, b: PathVertex): number {
  if (isStraight(a, b)) return 1;
  const length = Math.hypot(b.x - a.x, b.y - a.y) + Math.hypot(a.ox, a.oy) + Math.hypot(b.ix, b.iy);
  return Math.max(MIN_SEGMENTS, Math.min(MAX_SEGMENTS, Math.ceil(length / SEGMENT_LENGTH)));
}

function pointsOf(path: FlatPath, closed: boolean): PathPoint[] {
  const vertices = verts(path);
  const first = vertices[0];
  if (!first) return [];
  const points: PathPoint[] = [[first.x, first.y]];
  const segments = closed ? vertices.length : vertices.length - 1;
  for (let i = 0; i < segments; i++) {
    const a = vertices[i]!;
    const b = vertices[i + 1] ?? first;
    const pieces = segmentCount(a, b);
    for (let k = 1; k < pieces; k++) points.push(bez(a, b, k / pieces));
    points.push([b.x, b.y]);
  }
  return points;
}

const cachedPoints = [
  new WeakMap<FlatPath, readonly PathPoint[]>(),
  new WeakMap<FlatPath, readonly PathPoint[]>(),
];

/** Converts a path to points. A closed path ends with its first point. The result is cached, so don't modify it. */
export function flatten(path: FlatPath, closed: boolean): readonly PathPoint[] {
  const cache = cachedPoints[Number(closed)]!;
  let points = cache.get(path);
  if (!points) {
    points = pointsOf(path, closed);
    cache.set(path, points);
  }
  return points;
}

export interface PathBox {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/**
 * Returns the bounding box of the points; null if there are none. Uses a loop because traced pictures have too many
 * points for `Math.min(...)`.
 */
export function boundsOf(points: readonly (readonly [number, number])[]): PathBox | null {
  if (!points.length) return null;
  const box = { x0: Infinity, y0: Infinity, x1: -Infinity, y1: -Infinity };
  for (const [x, y] of points) {
    if (x < box.x0) box.x0 = x;
    if (x > box.x1) box.x1 = x;
    if (y < box.y0) box.y0 = y;
    if (y > box.y1) box.y1 = y;
  }
  return box;
}

export type PathRange = [from: number, to: number];

const FULL_LENGTH = 1 - 1e-9;

/**
 * Returns the visible parts of a trimmed path as fractions of its length.
 *
 * `start` and `end` are in percent, `offset` is in degrees (360 is the whole length). On a closed path, a part that
 * crosses the start is returned as two ranges.
 */
export function trimRanges(start: number, end: number, offset: number, closed: boolean): PathRange[] {
  const [a, b] = [start / 100 + offset / 360, end / 100 + offset / 360];
  const [lo, hi] = [Math.min(a, b), Math.max(a, b)];
  const span = hi - lo;
  if (!(span > 1e-6)) return [];
  if (span >= FULL_LENGTH) return [[0, 1]];
  if (!closed) {
    const range: PathRange = [Math.max(0, lo), Math.min(1, hi)];
    return range[1] > range[0] ? [range] : [];
  }
  const from = lo - Math.floor(lo);
  const to = from + span;
  return to <= 1
    ? [[from, to]]
    : [
        [from, 1],
        [0, to - 1],
      ];
}

/** Returns the part of a polyline between two fractions of its length. */
export function slice(points: readonly PathPoint[], [from, to]: PathRange): PathPoint[] {
  const lengths = points.slice(1).map(([x, y], i) => Math.hypot(x - points[i]![0], y - points[i]![1]));
  const total = lengths.reduce((sum, length) => sum + length, 0);
  const [start, end] = [from * total, to * total];
  const kept: PathPoint[] = [];
  let done = 0;
  for (const [i, length] of lengths.entries()) {
    const [p, q] = [points[i]!, points[i + 1]!];
    const at = (s: number): PathPoint => {
      const u = (s - done) / length;
      return [p[0] + (q[0] - p[0]) * u, p[1] + (q[1] - p[1]) * u];
    };
    if (length && done + length > start && done < end) {
      if (!kept.length) kept.push(at(Math.max(start, done)));
      kept.push(at(Math.min(end, done + length)));
    }
    done += length;
  }
  return kept;
}

/** Whether the point is inside the closed polygon, by the even-odd rule. */
export function inPoly(points: readonly PathPoint[], x: number, y: number): boolean {
  let inside = false;
  let [px, py] = points.at(-1) ?? [0, 0];
  for (const [qx, qy] of points) {
    if (qy > y !== py > y && x < ((px - qx) * (y - qy)) / (py - qy) + qx) inside = !inside;
    [px, py] = [qx, qy];
  }
  return inside;
}

/** Returns the distance from a point to the line segment between `a` and `b`. */
export function segDist([ax, ay]: PathPoint, [bx, by]: PathPoint, x: number, y: number): number {
  const [dx, dy] = [bx - ax, by - ay];
  const square = dx * dx + dy * dy;
  const u = square ? Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / square)) : 0;
  return Math.hypot(x - ax - dx * u, y - ay - dy * u);
}
