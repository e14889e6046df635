/** A picture in main memory: whole, and behind that once more as small as it was last seen. */
export interface Pixels {
  data: ArrayBuffer;
  width: number;
  height: number;
  /** How often the small form was halved; 0 without one. */
  halved: number;
}

/** Bytes of both forms. */
export const roomFor = (width: number, height: number): number => width * height * 4 + width * height;

type Size = readonly [width: number, height: number];

/** In pixels. */
const ROUNDING = 0.001;
/** Browsers shrink pictures a little sharper than their size asks for, by mixing in the form above it. */
const SHARPER = 0.5;

const isWhole = (value: number): boolean => Math.abs(value - Math.round(value)) < ROUNDING;

/** How often to halve the picture so that its pixels fall on those of the canvas; 0 when they don't. */
function halvingsOntoPixels({ a, b, c, d, e, f }: DOMMatrix, [w, h]: Size, [width, height]: Size): number {
  const halvings = Math.round(Math.log2(width / Math.abs(a * w)));
  const fits = (drawn: number, own: number) => Math.abs(Math.abs(drawn) - own / 2 ** halvings) < ROUNDING;
  const lies = isWhole(e - (a * w) / 2) && isWhole(f - (d * h) / 2);
  return !b && !c && lies && fits(a * w, width) && fits(d * h, height) ? halvings : 0;
}

/** How often a picture can be halved before it looks different, drawn at that size around the origin. */
export function halvingsAt(matrix: DOMMatrix, drawn: Size, own: Size): number {
  const { a, b, c, d } = matrix;
  const [x, y] = [drawn[0] / own[0], drawn[1] / own[1]];
  // The direction in which the picture is stretched most.
  const scale = (Math.hypot(a * x + d * y, b * x - c * y) + Math.hypot(a * x - d * y, b * x + c * y)) / 2;
  return Math.max(0, Math.floor(-Math.log2(scale) - SHARPER), halvingsOntoPixels(matrix, drawn, own));
}
