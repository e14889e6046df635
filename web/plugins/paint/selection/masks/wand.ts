import { colorMarker, connected, FOUND } from "../../../../layers/drawing/flood";
import { refineMask } from "./refine";

/** Options for cleaning up a selection. */
export interface Refinement {
  /** Islands and holes are removed from the selection if neither side is longer than this many pixels. */
  min: number;
  /** How strongly gaps in the selection are closed and its edge is rounded: about the size of the gaps in pixels. */
  smooth: number;
}

/** The clicked pixel, and the options of the magic wand. */
export interface WandTask extends Refinement {
  x: number;
  y: number;
  tolerance: number;
  /** Whether only pixels that are connected with the clicked one are selected. */
  contiguous: boolean;
}

/** Reads `count` rows of a picture, beginning with row `y`. Returns their RGBA pixels. */
export type RowReader = (y: number, count: number) => Uint8ClampedArray;

/**
 * Number of rows of a picture that are read at once. Reading a large photo as a whole would need much fresh memory,
 * which takes longer than examining the pixels.
 */
export const ROWS_PER_READ = 64;

/** Returns the magic wand's mask, which selects all pixels that resemble the clicked one. */
export function wandMask(rows: RowReader, w: number, h: number, task: WandTask): Uint8Array {
  const { x, y, tolerance, contiguous, min, smooth } = task;
  const mark = colorMarker(rows(y, 1).slice(x * 4, x * 4 + 4), tolerance);
  const similarPixels = new Uint8Array(w * h);
  for (let top = 0; top < h; top += ROWS_PER_READ)
    mark(rows(top, Math.min(ROWS_PER_READ, h - top)), similarPixels, top * w);
  if (contiguous) {
    connected(similarPixels, w, y * w + x, { x0: 0, y0: 0, x1: w, y1: h });
    for (let i = 0; i < similarPixels.length; i++) similarPixels[i] = similarPixels[i] === FOUND ? 255 : 0;
  }
  return refineMask(similarPixels, w, h, min, smooth);
}
