import { type Bitmap, discard, penOf } from "../../core/bitmap";
import type { Box } from "../../core/box";
import { SIDE } from "../../model/history/packed";

/** Pixels of a bitmap and their place in it. */
export interface Strip {
  x: number;
  y: number;
  image: ImageData;
}

/** Browsers take fresh memory for larger pieces, which takes longer than all that is done with them. */
const MOST_BYTES = 1 << 18;

/** All pixels of a box, of which some rows are there at a time, until the next ones are asked for. */
export function* stripsOf(bitmap: Bitmap, { x0, y0, x1, y1 }: Box): Generator<Strip> {
  let rows = SIDE;
  while (rows > 1 && 4 * rows * (x1 - x0) > MOST_BYTES) rows /= 2;
  for (let y = y0; y < y1; ) {
    // None reaches into a second row of the tiles that undo keeps.
    const end = Math.min(y1, (Math.floor(y / rows) + 1) * rows);
    const image = penOf(bitmap).getImageData(x0, y, x1 - x0, end - y);
    yield { x: x0, y, image };
    discard(image);
    y = end;
  }
}
