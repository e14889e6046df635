import { bez, type FlatPath, type PathPoint, type PathVertex, verts } from "./bezier";

/** Paths as points: measuring, cutting and hitting them. */

/** Length of one piece of a flattened curve, and the fewest and most pieces of each. */
const PIECE = 5;
const FEWEST = 6;
const MOST = 80;

const isStraight = (a: PathVertex, b: PathVertex) => !a.ox && !a.oy && !b.ix && !b.iy;

function piecesOf(a: PathVertex, b: PathVertex): number {
  if (isStraight(a, b)) return 1;
  const length = Math.hypot(b.x - a.x, b.y - a.y) + Math.hypot(a.ox, a.oy) + Math.hypot(b.ix, b.iy);
  return Math.max(FEWEST, Math.min(MOST, Math.ceil(length / PIECE)));
}

function computed(path: FlatPath, closed: boolean): PathPoint[] {
  const vertices = verts(path);
  const first = vertices[0];
  if (!first) return [];
  const points: PathPoint[] = [[first.x, first.y]];
  const segments = closed ? vertices.length : vertices.length - 1;
  for (let i = 0; i < segments; i++) {
    const a = vertices[i]!;
    const b = vertices[i + 1] ?? first;
    const pieces = piecesOf(a, b);
    for (let k = 1; k < pieces; k++) points.push(bez(a, b, k / pieces));
    points.push([b.x, b.y]);
  }
  return points;
}

const known = [new WeakMap<FlatPath, readonly PathPoint[]>(), new WeakMap<FlatPath, readonly PathPoint[]>()];

/** The path as a polyline, which ends with its first vertex again when closed. Shared: do not change it. */
export function flatten(path: FlatPath, closed: boolean): readonly PathPoint[] {
  const cache = known[Number(closed)]!;
  let points = cache.get(path);
  if (!points) {
    points = computed(path, closed);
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

/** What the points span; null without any. Traced pictures have too many of them for one call of `Math.min`. */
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

const WHOLE = 1 - 1e-9;

/**
 * The parts of a path that stay, as fractions of its length. `start` and `end` in percent, `offset` in degrees, 360
 * being the whole length. On a closed path a part may run over the start: then it comes in two pieces.
 */
export function trimRanges(start: number, end: number, offset: number, closed: boolean): PathRange[] {
  const [a, b] = [start / 100 + offset / 360, end / 100 + offset / 360];
  const [lo, hi] = [Math.min(a, b), Math.max(a, b)];
  const span = hi - lo;
  if (!(span > 1e-6)) return [];
  if (span >= WHOLE) return [[0, 1]];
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

/** The part of a polyline between two fractions of its length. */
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

/** By the even-odd rule; the points are taken as a closed polygon. */
export function inPoly(points: readonly PathPoint[], x: number, y: number): boolean {
  let inside = false;
  let [px, py] = points.at(-1) ?? [0, 0];
  for (const [qx, qy] of points) {
    if (qy > y !== py > y && x < ((px - qx) * (y - qy)) / (py - qy) + qx) inside = !inside;
    [px, py] = [qx, qy];
  }
  return inside;
}

/** From a point to the nearest one of the piece between `a` and `b`. */
export function segDist([ax, ay]: PathPoint, [bx, by]: PathPoint, x: number, y: number): number {
  const [dx, dy] = [bx - ax, by - ay];
  const square = dx * dx + dy * dy;
  const u = square ? Math.max(0, Math.min(1, ((x - ax) * dx + (y - ay) * dy) / square)) : 0;
  return Math.hypot(x - ax - dx * u, y - ay - dy * u);
}
