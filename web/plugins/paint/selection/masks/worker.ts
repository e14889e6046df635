import { refineMask } from "./refine";
import { type Refinement, ROWS_PER_READ, type RowReader, type WandTask, wandMask } from "./wand";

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
export type MaskTask =
  (Size & WandTask & { picture: TaskPicture }) | (Size & Refinement & { mask: Uint8Array });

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

async function work(task: MaskTask): Promise<Uint8Array> {
  const { w, h } = task;
  if ("mask" in task) return refineMask(task.mask, w, h, task.min, task.smooth);
  const bitmap = await bitmapOf(task.picture);
  const fits = bitmap.width === w && bitmap.height === h;
  const scaledBitmap = fits
    ? bitmap
    : await createImageBitmap(bitmap, { resizeWidth: w, resizeHeight: h, resizeQuality: "high" });
  const mask = wandMask(rowsOf(scaledBitmap, w), w, h, task);
  for (const usedBitmap of [bitmap, scaledBitmap]) if (usedBitmap !== photo) usedBitmap.close();
  return mask;
}

addEventListener("message", async ({ data }: MessageEvent<MaskTask>) => {
  try {
    const mask = await work(data);
    postMessage(mask, { transfer: [mask.buffer] });
  } catch (error) {
    // The page isn't notified of rejected promises in a worker, so report the error explicitly.
    reportError(error);
  }
});
