/** A region of a bitmap. `x1` and `y1` are exclusive. Coordinates may be fractions. */
export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** Returns the smallest box that contains both boxes. A missing box is ignored. */
export function union<T extends Box | null>(a: T, b: Box): Box;
export function union(a: Box | null, b: Box | null): Box | null;
export function union(a: Box | null, b: Box | null): Box | null {
  if (!a || !b) return a ?? b;
  return {
    x0: Math.min(a.x0, b.x0),
    y0: Math.min(a.y0, b.y0),
    x1: Math.max(a.x1, b.x1),
    y1: Math.max(a.y1, b.y1),
  };
}

/** Returns the intersection of two boxes, or null if they don't overlap. */
export function overlap(a: Box, b: Box): Box | null {
  const [x0, y0] = [Math.max(a.x0, b.x0), Math.max(a.y0, b.y0)];
  const [x1, y1] = [Math.min(a.x1, b.x1), Math.min(a.y1, b.y1)];
  return x1 > x0 && y1 > y0 ? { x0, y0, x1, y1 } : null;
}

/** Converts a corner and a size into a box. */
export const boxAt = ({ x, y, w, h }: { x: number; y: number; w: number; h: number }): Box => ({
  x0: x,
  y0: y,
  x1: x + w,
  y1: y + h,
});

export const around = (x: number, y: number, r: number): Box => ({
  x0: x - r,
  y0: y - r,
  x1: x + r,
  y1: y + r,
});

/** Rounds a box outwards to whole pixels, adds a margin and clips it to `limits`. Returns null if nothing is left. */
export function wholeWithin(box: Box | null, limits: Box, margin = 1): Box | null {
  if (!box) return null;
  const x0 = Math.max(limits.x0, Math.floor(box.x0) - margin);
  const y0 = Math.max(limits.y0, Math.floor(box.y0) - margin);
  const x1 = Math.min(limits.x1, Math.ceil(box.x1) + margin);
  const y1 = Math.min(limits.y1, Math.ceil(box.y1) + margin);
  return x1 > x0 && y1 > y0 ? { x0, y0, x1, y1 } : null;
}

/**
 * Rounds a box outwards to whole pixels, adds a margin and clips it to a picture of the given size. Returns null if
 * nothing is left.
 */
export const wholePixels = (box: Box | null, width: number, height: number, margin = 1): Box | null =>
  wholeWithin(box, { x0: 0, y0: 0, x1: width, y1: height }, margin);
