import { refineMask } from "./refine";
import { type Refinement, type WandOrder, wandMask } from "./wand";

interface Size {
  w: number;
  h: number;
}

/** The wand on a picture, or the refinement of a mask. */
export type MaskOrder =
  (Size & WandOrder & { picture: ImageBitmap }) | (Size & Refinement & { mask: Uint8Array });

function work(order: MaskOrder): Uint8Array {
  const { w, h } = order;
  if ("mask" in order) return refineMask(order.mask, w, h, order.min, order.smooth);
  const ctx = new OffscreenCanvas(w, h).getContext("2d", { willReadFrequently: true })!;
  ctx.imageSmoothingQuality = "high";
  ctx.drawImage(order.picture, 0, 0, w, h);
  order.picture.close();
  return wandMask(ctx.getImageData(0, 0, w, h), order);
}

addEventListener("message", ({ data }: MessageEvent<MaskOrder>) => {
  const mask = work(data);
  postMessage(mask, { transfer: [mask.buffer] });
});
