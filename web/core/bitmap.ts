/**
 * Pixels that belong to the user's work. A restart of the browser's graphics process blanks the canvases of the page;
 * these lie in main memory and outlive it.
 */
export type Bitmap = OffscreenCanvas;
export type Pen = OffscreenCanvasRenderingContext2D;

export function penOf(bitmap: Bitmap): Pen {
  return bitmap.getContext("2d", { willReadFrequently: true })!;
}

export function newBitmap(width: number, height: number): Bitmap {
  const bitmap = new OffscreenCanvas(width, height);
  // The first request decides where the pixels lie.
  penOf(bitmap);
  return bitmap;
}

/**
 * Drawing is put off until somebody looks. Till then a bitmap that was drawn from is held as it was, and its next
 * change would copy all of it.
 */
export function settle(bitmap: Bitmap): Bitmap {
  penOf(bitmap).getImageData(0, 0, 1, 1);
  return bitmap;
}

/** A bitmap of its own with a region of another picture, pixel on pixel. */
export function cropOf(
  source: Bitmap | HTMLCanvasElement,
  x = 0,
  y = 0,
  w = source.width,
  h = source.height,
): Bitmap {
  const bitmap = newBitmap(w, h);
  penOf(bitmap).drawImage(source, -x, -y);
  return settle(bitmap);
}
