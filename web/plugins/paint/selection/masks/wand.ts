import { alike, connected, FOUND } from "../../../../layers/drawing/flood";
import { refineMask } from "./refine";

/** What the options say about the edge of the selection. */
export interface Refinement {
  /** Islands and holes up to so many pixels go. */
  min: number;
  smooth: number;
}

/** Where the wand was put down, in pixels of the picture, and what it takes. */
export interface WandOrder extends Refinement {
  x: number;
  y: number;
  tolerance: number;
  /** Only what is connected to that pixel. */
  contiguous: boolean;
}

/** Answers the pixels of some rows of a picture. */
export type RowReader = (y: number, count: number) => Uint8ClampedArray;

/** Few rows at a time: the pixels of a large photo would fill fresh memory, which takes longer than looking at them. */
export const BAND = 64;

/** Selects all pixels like the one that was clicked. */
export function wandMask(rows: RowReader, w: number, h: number, order: WandOrder): Uint8Array {
  const { x, y, tolerance, contiguous, min, smooth } = order;
  const mark = alike(rows(y, 1).slice(x * 4, x * 4 + 4), tolerance);
  const like = new Uint8Array(w * h);
  for (let top = 0; top < h; top += BAND) mark(rows(top, Math.min(BAND, h - top)), like, top * w);
  if (contiguous) {
    connected(like, w, y * w + x, { x0: 0, y0: 0, x1: w, y1: h });
    for (let i = 0; i < like.length; i++) like[i] = like[i] === FOUND ? 255 : 0;
  }
  return refineMask(like, w, h, min, smooth);
}
