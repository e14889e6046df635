import type { PathPoint } from "../../../../model/path/bezier";
import { segDist } from "../../../../model/path/polyline";

/**
 * Finds lines in a picture, so that an animated hand can draw them. The pixels of the lines were marked before. Here,
 * neighbouring marked pixels are connected to lists of points.
 */

type Points = readonly PathPoint[];

/** The eight directions, from east clockwise. */
const DIRECTIONS = [
  [1, 0],
  [1, 1],
  [0, 1],
  [-1, 1],
  [-1, 0],
  [-1, -1],
  [0, -1],
  [1, -1],
] as const;

/**
 * Combines neighbouring marked pixels into lines. Where lines cross, each line continues as straight as possible.
 * Lines with fewer than `minPoints` points are dropped.
 */
export function link(marked: Uint8Array, w: number, h: number, minPoints: number): PathPoint[][] {
  const unvisited = marked.slice();
  const isUnvisited = (x: number, y: number) =>
    x >= 0 && y >= 0 && x < w && y < h && unvisited[y * w + x] === 1;

  const nextDirection = (x: number, y: number, before: number): number => {
    let [best, lowestCost] = [-1, Infinity];
    for (const [direction, [dx, dy]] of DIRECTIONS.entries()) {
      if (!isUnvisited(x + dx, y + dy)) continue;
      const apart = Math.abs(direction - before);
      const turn = before < 0 ? 0 : 2 * Math.min(apart, 8 - apart);
      const score = turn + (direction % 2);
      if (score < lowestCost) [best, lowestCost] = [direction, score];
    }
    return best;
  };

  const walk = (x: number, y: number): PathPoint[] => {
    const line: PathPoint[] = [];
    for (let direction = -1; ; ) {
      line.push([x, y]);
      unvisited[y * w + x] = 0;
      direction = nextDirection(x, y, direction);
      if (direction < 0) return line;
      x += DIRECTIONS[direction]![0];
      y += DIRECTIONS[direction]![1];
    }
  };

  const lines: PathPoint[][] = [];
  // First follow the lines that have an end. The pixels that remain then belong to closed rings.
  for (const ends of [true, false]) {
    for (let y = 0; y < h; y++) {
      for (let x = 0; x < w; x++) {
        if (!unvisited[y * w + x]) continue;
        if (ends && DIRECTIONS.filter(([dx, dy]) => isUnvisited(x + dx, y + dy)).length > 1) continue;
        const line = walk(x, y);
        if (line.length >= minPoints) lines.push(line);
      }
    }
  }
  return lines;
}

/** A line counts as a closed ring if the distance between its first and last point is at most this many pixels. */
const MAX_RING_GAP_PX = 1.5;

/** Smooths the pixel steps of a line. A closed ring stays closed. */
export function smooth(points: Points, passes: number): Points {
  const last = points.length - 1;
  if (last < 3) return points;
  const [[ax, ay], [bx, by]] = [points[0]!, points[last]!];
  const closed = Math.abs(ax - bx) <= MAX_RING_GAP_PX && Math.abs(ay - by) <= MAX_RING_GAP_PX;
  let line = points;
  for (let pass = 0; pass < passes; pass++) {
    const before = line;
    line = before.map((point, i): PathPoint => {
      if (!closed && (i === 0 || i === last)) return point;
      const [px, py] = before[i ? i - 1 : last]!;
      const [nx, ny] = before[i < last ? i + 1 : 0]!;
      return [(px + 2 * point[0] + nx) / 4, (py + 2 * point[1] + ny) / 4];
    });
  }
  return closed ? [...line.slice(0, -1), line[0]!] : line;
}

/**
 * Returns the distance of a point from the infinite line through `a` and `b`. If `a` and `b` coincide, returns the
 * distance from `a`.
 */
function distanceFromLine(a: PathPoint, b: PathPoint, x: number, y: number): number {
  const [dx, dy] = [b[0] - a[0], b[1] - a[1]];
  const length = Math.hypot(dx, dy);
  return length ? Math.abs((x - a[0]) * dy - (y - a[1]) * dx) / length : segDist(a, b, x, y);
}

/** Simplifies a line: drops points as long as the line moves by no more than the tolerance. */
export function rdp(points: Points, tolerance: number): PathPoint[] {
  const last = points.length - 1;
  if (last < 2) return [...points];
  const kept = new Set([0, last]);
  const spans: [number, number][] = [[0, last]];
  for (let span = spans.pop(); span; span = spans.pop()) {
    const [from, to] = span;
    let [farthest, distance] = [-1, tolerance];
    for (let i = from + 1; i < to; i++) {
      const own = distanceFromLine(points[from]!, points[to]!, ...points[i]!);
      if (own > distance) [farthest, distance] = [i, own];
    }
    if (farthest < 0) continue;
    kept.add(farthest);
    spans.push([from, farthest], [farthest, to]);
  }
  return points.filter((_, i) => kept.has(i));
}
