import type { Point } from "../../../core/geometry";

/** Pixels beyond each side of the composition that can be painted on. */
export const MARGIN = 64;

export interface WideFrame {
  /** Where the old bitmap lies in the new one. */
  x: number;
  y: number;
  w: number;
  h: number;
}

/** What has to be added before and after a side, within the largest one. */
function room(size: number, least: number, most: number, largest: number): [before: number, after: number] {
  const before = Math.max(0, Math.ceil(-least));
  const after = Math.max(0, Math.ceil(most - size));
  if (size + before + after <= largest) return [before, after];
  const free = Math.max(0, largest - size);
  const share = before / (before + after);
  return [Math.floor(free * share), Math.floor(free - free * share)];
}

/** The frame that also holds these points, in pixels of the bitmap; null when the bitmap has room enough. */
export function frameAround(
  { width: w, height: h }: { width: number; height: number },
  points: readonly Point[],
  largest: number,
): WideFrame | null {
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  if (![...xs, ...ys].every(Number.isFinite)) return null;
  const [left, right] = room(w, Math.min(0, ...xs), Math.max(w, ...xs), largest);
  const [above, below] = room(h, Math.min(0, ...ys), Math.max(h, ...ys), largest);
  if (left + right + above + below < 2) return null;
  return { x: left, y: above, w: w + left + right, h: h + above + below };
}
