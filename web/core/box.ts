/** A region of a bitmap; the right and the lower edge no longer belong to it. Fractions are allowed. */
export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

/** The smallest box around both; one that is missing adds nothing. */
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

/** What both have in common; null when that is nothing. */
export function overlap(a: Box, b: Box): Box | null {
  const [x0, y0] = [Math.max(a.x0, b.x0), Math.max(a.y0, b.y0)];
  const [x1, y1] = [Math.min(a.x1, b.x1), Math.min(a.y1, b.y1)];
  return x1 > x0 && y1 > y0 ? { x0, y0, x1, y1 } : null;
}

/** The box of a region that is given by its corner and size. */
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

/** The whole pixels that the box touches, with a margin around, inside of others; null when there are none. */
export function wholeWithin(box: Box | null, limits: Box, margin = 1): Box | null {
  if (!box) return null;
  const x0 = Math.max(limits.x0, Math.floor(box.x0) - margin);
  const y0 = Math.max(limits.y0, Math.floor(box.y0) - margin);
  const x1 = Math.min(limits.x1, Math.ceil(box.x1) + margin);
  const y1 = Math.min(limits.y1, Math.ceil(box.y1) + margin);
  return x1 > x0 && y1 > y0 ? { x0, y0, x1, y1 } : null;
}

/** The same inside of a picture. */
export const wholePixels = (box: Box | null, width: number, height: number, margin = 1): Box | null =>
  wholeWithin(box, { x0: 0, y0: 0, x1: width, y1: height }, margin);
