import type { Point } from "../../../core/geometry";
import { roomBeside } from "../../../layers/drawing/frame";

/** Pixels beyond each side of the composition that can also be painted on. */
export const MARGIN = 64;

export interface WideFrame {
  /** Position of the old bitmap in the new one. */
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * Returns a larger frame that also contains the given points, in pixels of the bitmap. Returns null if the bitmap
 * already contains them.
 */
export function frameAround(
  { width: w, height: h }: { width: number; height: number },
  points: readonly Point[],
  largest: number,
): WideFrame | null {
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  if (![...xs, ...ys].every(Number.isFinite)) return null;
  const [left, right] = roomBeside(w, Math.min(0, ...xs), Math.max(w, ...xs), largest);
  const [above, below] = roomBeside(h, Math.min(0, ...ys), Math.max(h, ...ys), largest);
  if (left + right + above + below < 2) return null;
  return { x: left, y: above, w: w + left + right, h: h + above + below };
}
