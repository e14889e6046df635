import { refineMask } from "./refine";
import { type Refinement, ROWS_PER_READ, type RowReader, type WandOrder, wandMask } from "./wand";

interface Size {
  w: number;
  h: number;
}

/**
 * The picture in which the magic wand selects pixels: an image file, which the worker decodes, or a bitmap. Null
 * means the image file of the previous task.
 */
type TaskPicture = ImageBitmap | Blob | null;

/** A task for the worker: either select pixels of a picture with the magic wand, or clean up a selection mask. */
export type MaskOrder =
  (Size & WandOrder & { picture: TaskPicture }) | (Size & Refinement & { mask: Uint8Array });

/**
 * The photo on which the user last clicked with the magic wand, decoded. The bitmap is kept because the next click is
 * usually on the same photo.
 */
let photo: ImageBitmap | null = null;

async function bitmapOf(picture: TaskPicture): Promise<ImageBitmap> {
  if (picture instanceof ImageBitmap) return picture;
  if (picture) {
    photo?.close();
    photo = null;
    photo = await createImageBitmap(picture);
  }
  return photo!;
}

function rowsOf(bitmap: ImageBitmap, w: number): RowReader {
  const ctx = new OffscreenCanvas(w, ROWS_PER_READ).getContext("2d", { willReadFrequently: true })!;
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
    // The page isn't notified of rejected promises in a worker, so report the error explicitly.
    reportError(error);
  }
});
