import { type Bitmap, discard, empty, newBitmap, noMemory, paintedBox, penOf } from "./bitmap";
import type { Box } from "./box";
import { packPicture, unpackPicture } from "./packed-picture";

/** The pixels of a bitmap, compressed without loss. They never change, so equal drawings can share them. */
export interface PackedBitmap {
  readonly width: number;
  readonly height: number;
  /** Box around all painted pixels; null if nothing is painted. */
  readonly box: Box | null;
  /** The compressed pixels inside the box. */
  readonly bytes: Uint8Array;
}

const wordsOf = ({ data }: Pick<ImageData, "data">): Uint32Array => new Uint32Array(data.buffer);

export const blankBitmap = (width: number, height: number): PackedBitmap => ({
  width,
  height,
  box: null,
  bytes: new Uint8Array(),
});

/**
 * Memory for the pixels that are being compressed or unpacked. It is kept, because allocating it takes longer than the
 * work itself.
 */
let buffer = new Uint32Array();

function reserve(pixels: number): void {
  if (buffer.length < pixels) buffer = new Uint32Array(pixels);
}

/** Returns the pixels inside the painted box. They are only valid until the next drawing is converted. */
function contentOf(box: Box, bytes: Uint8Array): ImageData {
  const [width, height] = [box.x1 - box.x0, box.y1 - box.y0];
  reserve(width * height);
  unpackPicture(bytes, buffer.subarray(0, width * height));
  return new ImageData(new Uint8ClampedArray(buffer.buffer, 0, 4 * width * height), width, height);
}

/**
 * Returns a new bitmap with the compressed pixels. With `part`, the bitmap only covers this box, which must contain all
 * painted pixels.
 *
 * Throws an error if there is no memory for the bitmap. Browsers then ignore everything that is painted on it, and the
 * drawing would look empty.
 */
export function unpackBitmap(
  { width, height, box, bytes }: PackedBitmap,
  part: Box = { x0: 0, y0: 0, x1: width, y1: height },
): Bitmap {
  const bitmap = newBitmap(part.x1 - part.x0, part.y1 - part.y0);
  if (!box) return bitmap;
  const image = contentOf(box, bytes);
  const first = wordsOf(image).findIndex(Boolean);
  const [x, y] = [box.x0 - part.x0, box.y0 - part.y0];
  penOf(bitmap).putImageData(image, x, y);
  if (!penOf(bitmap).getImageData(x + (first % (box.x1 - box.x0)), y, 1, 1).data[3]) throw noMemory();
  return bitmap;
}

/** Rows that are read from a bitmap at once. For more pixels, allocating the memory takes longer than reading them. */
const STRIP_ROWS = 32;

/** Yields all pixels of a bitmap, strip by strip. A strip is only valid until the next one is requested. */
function* stripsOf(bitmap: Bitmap): Generator<Uint32Array, undefined> {
  const { width, height } = bitmap;
  for (let y = 0; y < height; y += STRIP_ROWS) {
    const strip = penOf(bitmap).getImageData(0, y, width, Math.min(STRIP_ROWS, height - y));
    yield wordsOf(strip);
    discard(strip);
  }
}

/** Moves the pixels inside a box to the beginning of the buffer, row by row, and returns them. */
function gather({ x0, y0, x1, y1 }: Box, width: number): Uint32Array {
  if (x1 - x0 === width) return buffer.subarray(y0 * width, y1 * width);
  let length = 0;
  for (let y = y0; y < y1; y++, length += x1 - x0) {
    buffer.copyWithin(length, y * width + x0, y * width + x1);
  }
  return buffer.subarray(0, length);
}

/** Compresses a bitmap. Before the bitmap is thrown away, check the result with `isLossless`. */
export function packBitmap(bitmap: Bitmap): PackedBitmap {
  const { width, height } = bitmap;
  reserve(width * height);
  let length = 0;
  for (const pixels of stripsOf(bitmap)) {
    buffer.set(pixels, length);
    length += pixels.length;
  }
  const box = paintedBox({ data: buffer, width, height });
  return { width, height, box, bytes: box ? packPicture(gather(box, width)) : new Uint8Array() };
}

/** Whether two bitmaps of the same size have exactly the same pixels. */
function isSame(one: Bitmap, other: Bitmap): boolean {
  const others = stripsOf(other);
  for (const pixels of stripsOf(one)) {
    const same = others.next().value!;
    let i = 0;
    while (i < pixels.length && pixels[i] === same[i]) i++;
    if (i < pixels.length) return false;
  }
  return true;
}

/**
 * Whether decompressing gives exactly the pixels of the bitmap. Browsers round the colours of half-transparent pixels,
 * so this must be checked before the bitmap is thrown away.
 */
export function isLossless(packed: PackedBitmap, bitmap: Bitmap): boolean {
  const unpacked = unpackBitmap(packed);
  const result = isSame(unpacked, bitmap);
  empty(unpacked);
  return result;
}
