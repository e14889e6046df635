import type { Point } from "../../../core/geometry";
import { roomBeside } from "../../../layers/drawing/frame";

/** Width in pixels of the area around the composition that can also be painted on. */
export const MARGIN = 64;

export interface WideFrame {
  /** Position of the old bitmap in the enlarged one, in pixels. */
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * Returns the size of an enlarged bitmap that also contains the given points. They are in pixels of the present
 * bitmap. Returns null if it already contains them.
 */
export function frameAround(
  { width: w, height: h }: { width: number; height: number },
  points: readonly Point[],
  maxSide: number,
): WideFrame | null {
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  if (![...xs, ...ys].every(Number.isFinite)) return null;
  const [left, right] = roomBeside(w, Math.min(0, ...xs), Math.max(w, ...xs), maxSide);
  const [above, below] = roomBeside(h, Math.min(0, ...ys), Math.max(h, ...ys), maxSide);
  if (left + right + above + below < 2) return null;
  return { x: left, y: above, w: w + left + right, h: h + above + below };
}
