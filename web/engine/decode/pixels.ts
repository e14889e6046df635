/**
 * Copy of a video frame in main memory. `data` contains RGBA bytes: first the picture in full size (`width` ×
 * `height`), then a smaller version, which is drawn faster.
 */
export interface Pixels {
  data: ArrayBuffer;
  width: number;
  height: number;
  /** How often the width and height of the smaller version were halved; 0 if there is no smaller version. */
  halved: number;
}

/** Returns the number of bytes for a picture in full size, together with its smaller version. */
export const bytesFor = (width: number, height: number): number => width * height * 4 + width * height;

type Size = readonly [width: number, height: number];

/** Differences below this many pixels come from rounding. */
const ROUNDING_PIXELS = 0.001;
/**
 * To draw a picture at a small size, its width and height are first halved several times. This many halvings are left
 * out, because a picture that is a bit too large looks sharper.
 */
const SHARPENING_HALVINGS = 0.5;

const isWhole = (value: number): boolean => Math.abs(value - Math.round(value)) < ROUNDING_PIXELS;

/**
 * Returns how often to halve the size of a picture so that each of its pixels covers exactly one pixel of the canvas.
 * Returns 0 if no halving is needed, or if the pixels can't match.
 */
function halvingsOntoPixels({ a, b, c, d, e, f }: DOMMatrix, [w, h]: Size, [width, height]: Size): number {
  const halvings = Math.round(Math.log2(width / Math.abs(a * w)));
  const fits = (drawnSide: number, pictureSide: number) =>
    Math.abs(Math.abs(drawnSide) - pictureSide / 2 ** halvings) < ROUNDING_PIXELS;
  const isOnWholePixel = isWhole(e - (a * w) / 2) && isWhole(f - (d * h) / 2);
  return !b && !c && isOnWholePixel && fits(a * w, width) && fits(d * h, height) ? halvings : 0;
}

/**
 * Returns how often the width and height of a picture can be halved without a visible difference, if the matrix then
 * draws the picture at the size `drawnSize` around the origin.
 */
export function halvingsAt(matrix: DOMMatrix, drawnSize: Size, pictureSize: Size): number {
  const { a, b, c, d } = matrix;
  const [x, y] = [drawnSize[0] / pictureSize[0], drawnSize[1] / pictureSize[1]];
  // The largest scale, in any direction, at which the matrix draws the picture: canvas pixels per picture pixel.
  const scale = (Math.hypot(a * x + d * y, b * x - c * y) + Math.hypot(a * x - d * y, b * x + c * y)) / 2;
  return Math.max(
    0,
    Math.floor(-Math.log2(scale) - SHARPENING_HALVINGS),
    halvingsOntoPixels(matrix, drawnSize, pictureSize),
  );
}
