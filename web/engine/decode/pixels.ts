/**
 * Copy of a video frame in main memory. `data` contains RGBA bytes: first the picture in full size (`width` ×
 * `height`), then a smaller version, which is drawn faster.
 */
export interface Pixels {
  data: ArrayBuffer;
  width: number;
  height: number;
  /**
   * `data` also contains a smaller version of the picture. This number tells how often the picture's width and height
   * were halved to make it; 0 if there is no smaller version.
   */
  halved: number;
}

/**
 * Returns the number of bytes that `Pixels.data` needs for a picture in full size and a smaller version of it. The
 * full size takes 4 bytes for each pixel. The smaller version has at most a quarter of the pixels, so it adds at most
 * 1 byte for each pixel of the full size.
 */
export const bytesFor = (width: number, height: number): number => width * height * 4 + width * height;

/** Whether the frame has HDR colours, which only the browser itself can convert. */
export const isHdr = ({ colorSpace }: VideoFrame): boolean =>
  ["pq", "hlg"].includes(colorSpace.transfer ?? "");

type Size = readonly [width: number, height: number];

/** Differences below this many pixels come from rounding. */
const ROUNDING_PIXELS = 0.001;
/**
 * Before a picture is drawn small, its width and height are halved several times. The number of halvings is reduced by
 * this value and then rounded down. Some pictures are therefore halved once less, which looks sharper.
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
 * Returns how often the width and height of a picture can be halved before it is drawn, without a visible difference.
 *
 * `drawnSize`: size at which the picture is drawn, in units of the canvas context. `matrix`: transform of the
 * context, from these units to canvas pixels. `pictureSize`: size of the picture in pixels.
 */
export function halvingsAt(matrix: DOMMatrix, drawnSize: Size, pictureSize: Size): number {
  const { a, b, c, d } = matrix;
  const [scaleX, scaleY] = [drawnSize[0] / pictureSize[0], drawnSize[1] / pictureSize[1]];
  // A picture may be stretched more in one direction than in another. This is the largest scale, in canvas pixels per
  // picture pixel: the larger singular value of the matrix that maps the picture to the canvas.
  const maxScale =
    (Math.hypot(a * scaleX + d * scaleY, b * scaleX - c * scaleY) +
      Math.hypot(a * scaleX - d * scaleY, b * scaleX + c * scaleY)) /
    2;
  return Math.max(
    0,
    Math.floor(-Math.log2(maxScale) - SHARPENING_HALVINGS),
    halvingsOntoPixels(matrix, drawnSize, pictureSize),
  );
}
