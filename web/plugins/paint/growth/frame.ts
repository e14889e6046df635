import type { Point } from "../../../core/geometry";
import { roomBeside } from "../../../layers/drawing/frame";

/** Width in pixels of the area around the composition that can also be painted on. */
export const MARGIN = 64;

export interface WideFrame {
  /** Position of the old bitmap within the enlarged bitmap, in pixels. */
  x: number;
  y: number;
  /** Size of the enlarged bitmap in pixels. */
  w: number;
  h: number;
}

/**
 * Calculates an enlarged frame for a bitmap with the given size, so that the frame contains all `points`. The points
 * are in pixels of the bitmap. Returns null if the bitmap already contains all points.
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
