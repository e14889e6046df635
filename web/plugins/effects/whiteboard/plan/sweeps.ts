import type { PathPoint } from "../../../../model/path/bezier";
import type { FillPath, Rect } from "../../whiteboard-api";
import { withDistances } from "./track";

/**
 * An animated hand colours a rectangle in rows. Each row is higher than the distance to the next row by this factor,
 * so that no gaps remain.
 */
const OVERLAP_FACTOR = 1.45;

function fillPath(points: PathPoint[], spacing: number, rect: Rect): FillPath {
  const track = withDistances(points);
  return { ...track, len: Math.max(1, track.cum.at(-1)!), width: OVERLAP_FACTOR * spacing, rect };
}

/**
 * Returns the path on which an animated hand colours a rectangle, back and forth in rows or columns. `band` is the
 * maximum width of a row or column.
 */
export function zig(rect: Rect, band: number, vertical: boolean): FillPath {
  const { x, y, w, h } = rect;
  const [length, side] = vertical ? [h, w] : [w, h];
  const count = Math.max(1, Math.ceil(side / band));
  const spacing = side / count;
  const points = Array.from({ length: count }, (_, i) => {
    const across = spacing * (i + 0.5);
    const ends = i % 2 ? [length, 0] : [0, length];
    return ends.map((on): PathPoint => (vertical ? [x + across, y + on] : [x + on, y + across]));
  });
  return fillPath(points.flat(), spacing, rect);
}

/**
 * Returns the path on which an animated hand colours a rectangle in diagonal rows, from the top left corner to the
 * bottom right one. `band` is the maximum width of a row.
 */
export function zigDiag(rect: Rect, band: number): FillPath {
  const { x, y, w, h } = rect;
  const count = Math.max(1, Math.ceil((w + h) / (band * Math.SQRT2)));
  const step = (w + h) / count;
  const points = Array.from({ length: count }, (_, i) => {
    const c = step * (i + 0.5);
    const ends: PathPoint[] = [
      [x + Math.min(c, w), y + Math.max(0, c - w)],
      [x + Math.max(0, c - h), y + Math.min(c, h)],
    ];
    return i % 2 ? ends.reverse() : ends;
  });
  return fillPath(points.flat(), step / Math.SQRT2, rect);
}

/**
 * Returns the path on which an animated hand colours a rectangle in a spiral, from the centre outwards. `band` is the
 * distance between two turns of the spiral.
 */
export function zigSpiral(rect: Rect, band: number): FillPath {
  const { x, y, w, h } = rect;
  const end = Math.hypot(w, h) / 2 + band / 2;
  const points: PathPoint[] = [];
  for (let angle = 0; ; ) {
    const r = (angle * band) / (2 * Math.PI);
    if (r >= end) break;
    points.push([x + w / 2 + r * Math.cos(angle), y + h / 2 + r * Math.sin(angle)]);
    angle += Math.max(0.05, Math.min(0.5, 6 / Math.max(1, r)));
  }
  return fillPath(points, band, rect);
}
