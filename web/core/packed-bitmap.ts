import { type Bitmap, discard, empty, newBitmap, paintedBox, penOf } from "./bitmap";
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

/** Returns the pixels inside the painted box. */
export function contentOf(box: Box, bytes: Uint8Array): ImageData {
  const image = new ImageData(box.x1 - box.x0, box.y1 - box.y0);
  unpackPicture(bytes, wordsOf(image));
  return image;
}

/**
 * Returns a new bitmap with the compressed pixels. `content`: the pixels inside the box, if they are known.
 *
 * Throws an error if there is no memory for the bitmap. Browsers then ignore everything that is painted on it, and the
 * drawing would look empty.
 */
export function unpackBitmap({ width, height, box, bytes }: PackedBitmap, content?: ImageData): Bitmap {
  const bitmap = newBitmap(width, height);
  if (!box) return bitmap;
  const image = content ?? contentOf(box, bytes);
  const first = wordsOf(image).findIndex(Boolean);
  penOf(bitmap).putImageData(image, box.x0, box.y0);
  discard(image);
  const x = box.x0 + (first % (box.x1 - box.x0));
  if (!penOf(bitmap).getImageData(x, box.y0, 1, 1).data[3])
    throw new Error("Không đủ bộ nhớ cho hình của lớp vẽ");
  return bitmap;
}

/** Returns the pixels inside a box, row by row. */
function pixelsIn({ data, width }: ImageData, { x0, y0, x1, y1 }: Box): Uint32Array {
  const all = wordsOf({ data });
  if (x1 - x0 === width) return all.subarray(y0 * width, y1 * width);
  const pixels = new Uint32Array((x1 - x0) * (y1 - y0));
  for (let y = y0; y < y1; y++) {
    pixels.set(all.subarray(y * width + x0, y * width + x1), (y - y0) * (x1 - x0));
  }
  return pixels;
}

/** Compresses a bitmap. Before the bitmap is thrown away, check the result with `isLossless`. */
export function packBitmap(bitmap: Bitmap): PackedBitmap {
  const { width, height } = bitmap;
  const whole = penOf(bitmap).getImageData(0, 0, width, height);
  const box = paintedBox(whole);
  const bytes = box ? packPicture(pixelsIn(whole, box)) : new Uint8Array();
  discard(whole);
  return { width, height, box, bytes };
}

/** Whether two bitmaps of the same size have exactly the same pixels. */
function isSame(one: Bitmap, other: Bitmap): boolean {
  const [a, b] = [one, other].map((bitmap) => penOf(bitmap).getImageData(0, 0, one.width, one.height)) as [
    ImageData,
    ImageData,
  ];
  const [words, others] = [wordsOf(a), wordsOf(b)];
  let i = 0;
  while (i < words.length && words[i] === others[i]) i++;
  const isEqual = i === words.length;
  discard(a);
  discard(b);
  return isEqual;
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
