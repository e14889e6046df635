import { type Bitmap, discard, penOf } from "../../core/bitmap";
import type { Box } from "../../core/box";
import { TILE_SIZE } from "../../model/history/packed";

/** A strip of pixels and its position in the bitmap. */
export interface Strip {
  x: number;
  y: number;
  image: ImageData;
}

/** Maximum size of a strip in bytes. For larger ones, allocating memory takes longer than processing the pixels. */
const MAX_STRIP_BYTES = 1 << 18;

/** Yields all pixels of a box in horizontal strips. A strip is only valid until the next one is requested. */
export function* stripsOf(bitmap: Bitmap, { x0, y0, x1, y1 }: Box): Generator<Strip> {
  let rows = TILE_SIZE;
  while (rows > 1 && 4 * rows * (x1 - x0) > MAX_STRIP_BYTES) rows /= 2;
  for (let y = y0; y < y1; ) {
    // Undo stores old pixels in square tiles. End each strip at the edge of a row of tiles at the latest, so that
    // fewer tiles must be compared for each strip.
    const end = Math.min(y1, (Math.floor(y / rows) + 1) * rows);
    const image = penOf(bitmap).getImageData(x0, y, x1 - x0, end - y);
    yield { x: x0, y, image };
    discard(image);
    y = end;
  }
}
