import type { Box } from "../../../../core/box";
import type { Picture } from "../../../../layers/drawing/flood";

/** Minimum alpha (0 to 255) of pixels whose colour is compared. More transparent pixels count as empty. */
const MIN_ALPHA = 8;
/** Maximum distance from the brush's centre at which the quick selection selects pixels, in radii of the brush. */
export const REACH_RADII = 4;

type Colour = readonly [r: number, g: number, b: number, a: number];

export interface Dab {
  /** Centre and radius of the brush, in pixels of the picture. */
  x: number;
  y: number;
  r: number;
  tolerance: number;
}

/** Returns the mean colour under the brush. For large brushes, only some of the pixels are read. */
function colourUnder({ data, width }: Picture, { x, y, r }: Dab, brush: Box): Colour {
  const step = Math.max(1, Math.floor(r / 10));
  const sum = [0, 0, 0, 0];
  let count = 0;
  const add = (px: number, py: number) => {
    const at = (py * width + px) * 4;
    for (let c = 0; c < 4; c++) sum[c]! += data[at + c]!;
    count++;
  };
  for (let py = brush.y0; py < brush.y1; py += step) {
    for (let px = brush.x0; px < brush.x1; px += step) {
      if ((px - x) ** 2 + (py - y) ** 2 <= r * r) add(px, py);
    }
  }
  if (!count) {
    const clampTo = (v: number, from: number, to: number) => Math.min(to - 1, Math.max(from, Math.round(v)));
    add(clampTo(x, brush.x0, brush.x1), clampTo(y, brush.y0, brush.y1));
  }
  return sum.map((v) => v / count) as unknown as Colour;
}

/** Returns how much each pixel differs from a colour: the largest difference of any channel. */
function distances({ data, width, height }: Picture, [r, g, b, a]: Colour): Uint8Array {
  const differences = new Uint8Array(width * height);
  for (let i = 0, at = 0; i < differences.length; i++, at += 4) {
    const alpha = data[at + 3]!;
    if (a < MIN_ALPHA && alpha < MIN_ALPHA) continue;
    const colour = Math.max(
      Math.abs(data[at]! - r),
      Math.abs(data[at + 1]! - g),
      Math.abs(data[at + 2]! - b),
    );
    differences[i] = Math.ceil(Math.max(colour, Math.abs(alpha - a)));
  }
  return differences;
}

/**
 * Returns a mask of the pixels that the quick selection brush selects at one point. These are the pixels under the
 * brush that resemble their mean colour, and connected similar ones up to the next edge. Returns null if the brush is
 * outside the picture.
 */
export function quickDab(picture: Picture, dab: Dab): Uint8Array | null {
  const { width, height } = picture;
  const { x, y, r, tolerance } = dab;
  const brush = {
    x0: Math.max(0, Math.floor(x - r)),
    y0: Math.max(0, Math.floor(y - r)),
    x1: Math.min(width, Math.ceil(x + r) + 1),
    y1: Math.min(height, Math.ceil(y + r) + 1),
  };
  if (brush.x0 >= brush.x1 || brush.y0 >= brush.y1) return null;
  const differences = distances(picture, colourUnder(picture, dab, brush));
  const marks = new Uint8Array(differences.length);
  const stack = new Int32Array(differences.length);
  let stackSize = 0;
  const mark = (i: number) => {
    marks[i] = 255;
    stack[stackSize++] = i;
  };
  for (let py = brush.y0; py < brush.y1; py++) {
    for (let px = brush.x0; px < brush.x1; px++) {
      const i = py * width + px;
      if ((px - x) ** 2 + (py - y) ** 2 <= r * r && differences[i]! <= 2 * tolerance) mark(i);
    }
  }
  const maxSquaredDistance = (REACH_RADII * r) ** 2;
  const markIfSimilar = (i: number, px: number, py: number) => {
    if (!marks[i] && differences[i]! <= tolerance && (px - x) ** 2 + (py - y) ** 2 <= maxSquaredDistance)
      mark(i);
  };
  while (stackSize) {
    const i = stack[--stackSize]!;
    const px = i % width;
    const py = (i - px) / width;
    if (px > 0) markIfSimilar(i - 1, px - 1, py);
    if (px < width - 1) markIfSimilar(i + 1, px + 1, py);
    if (py > 0) markIfSimilar(i - width, px, py - 1);
    if (py < height - 1) markIfSimilar(i + width, px, py + 1);
  }
  return marks;
}
