/**
 * RGBA pixels of a picture in main memory: first the picture in full size, then a reduced version of it. The reduced
 * version has the size at which the film's previous picture was drawn.
 */
export interface Pixels {
  data: ArrayBuffer;
  width: number;
  height: number;
  /** Returns the number of bytes for a picture's pixels in full size, together with the reduced version. */
  halved: number;
}

/** Returns the number of bytes for both versions of a picture. */
export const bytesFor = (width: number, height: number): number => width * height * 4 + width * height;

type Size = readonly [width: number, height: number];

/** Differences below this many pixels come from rounding. */
const ROUNDING_PIXELS = 0.001;
/**
 * When browsers scale a picture down, they mix in the next larger version, which looks sharper. So the picture is
 * halved a bit less often than its size allows.
 */
const SHARPENING_HALVINGS = 0.5;

const isWhole = (value: number): boolean => Math.abs(value - Math.round(value)) < ROUNDING_PIXELS;

/**
 * Returns how often to halve the picture so that its pixels match those of the canvas exactly; 0 if they can't match.
 */
function halvingsOntoPixels({ a, b, c, d, e, f }: DOMMatrix, [w, h]: Size, [width, height]: Size): number {
  const halvings = Math.round(Math.log2(width / Math.abs(a * w)));
  const fits = (drawn: number, own: number) =>
    Math.abs(Math.abs(drawn) - own / 2 ** halvings) < ROUNDING_PIXELS;
  const lies = isWhole(e - (a * w) / 2) && isWhole(f - (d * h) / 2);
  return !b && !c && lies && fits(a * w, width) && fits(d * h, height) ? halvings : 0;
}

/**
 * Returns how often a picture can be halved before it looks different, when drawn at the size `drawn` around the
 * origin.
 */
export function halvingsAt(matrix: DOMMatrix, drawn: Size, own: Size): number {
  const { a, b, c, d } = matrix;
  const [x, y] = [drawn[0] / own[0], drawn[1] / own[1]];
  // The scale in the direction in which the picture is stretched most.
  const scale = (Math.hypot(a * x + d * y, b * x - c * y) + Math.hypot(a * x - d * y, b * x + c * y)) / 2;
  return Math.max(
    0,
    Math.floor(-Math.log2(scale) - SHARPENING_HALVINGS),
    halvingsOntoPixels(matrix, drawn, own),
  );
}
