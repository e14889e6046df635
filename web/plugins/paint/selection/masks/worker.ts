import { refineMask } from "./refine";
import { BAND, type Refinement, type RowReader, type WandOrder, wandMask } from "./wand";

interface Size {
  w: number;
  h: number;
}

/** The file of a photo, or any other picture; null for the same photo as before. */
type Shown = ImageBitmap | Blob | null;

/** The wand on a picture, or the refinement of a mask. */
export type MaskOrder = (Size & WandOrder & { picture: Shown }) | (Size & Refinement & { mask: Uint8Array });

/** Clicks on the same photo follow each other: it is decoded once. */
let photo: ImageBitmap | null = null;

async function bitmapOf(picture: Shown): Promise<ImageBitmap> {
  if (picture instanceof ImageBitmap) return picture;
  if (picture) {
    photo?.close();
    photo = null;
    photo = await createImageBitmap(picture);
  }
  return photo!;
}

function rowsOf(bitmap: ImageBitmap, w: number): RowReader {
  const ctx = new OffscreenCanvas(w, BAND).getContext("2d", { willReadFrequently: true })!;
  ctx.globalCompositeOperation = "copy";
  return (y, count) => {
    ctx.drawImage(bitmap, 0, -y);
    return ctx.getImageData(0, 0, w, count).data;
  };
}

async function work(order: MaskOrder): Promise<Uint8Array> {
  const { w, h } = order;
  if ("mask" in order) return refineMask(order.mask, w, h, order.min, order.smooth);
  const bitmap = await bitmapOf(order.picture);
  const fits = bitmap.width === w && bitmap.height === h;
  const sized = fits
    ? bitmap
    : await createImageBitmap(bitmap, { resizeWidth: w, resizeHeight: h, resizeQuality: "high" });
  const mask = wandMask(rowsOf(sized, w), w, h, order);
  for (const used of [bitmap, sized]) if (used !== photo) used.close();
  return mask;
}

addEventListener("message", async ({ data }: MessageEvent<MaskOrder>) => {
  try {
    const mask = await work(data);
    postMessage(mask, { transfer: [mask.buffer] });
  } catch (error) {
    // Of a rejected promise the page would never hear.
    reportError(error);
  }
});
