import { connected, likeness, type Picture } from "../../../../layers/drawing/flood";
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

/** Selects all pixels like the one that was clicked. */
export function wandMask(picture: Picture, order: WandOrder): Uint8Array {
  const { width, height } = picture;
  const seed = order.y * width + order.x;
  const like = likeness(picture, seed, order.tolerance);
  const mask = order.contiguous ? connected(like, width, height, seed).mask : like;
  return refineMask(mask, width, height, order.min, order.smooth);
}
