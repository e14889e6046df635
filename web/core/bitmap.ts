import type { Box } from "./box";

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

let nowhere: MessagePort | null = null;

/** A port whose other end is closed. Later on it would keep what it is given. */
function portToNowhere(): MessagePort {
  if (nowhere) return nowhere;
  const { port1, port2 } = new MessageChannel();
  port2.close();
  queueMicrotask(() => {
    nowhere = null;
  });
  nowhere = port1;
  return port1;
}

/**
 * Frees the memory of pixels that were read; they can't be used any more. The browser would let it lie for long: where
 * many pieces are read, fresh memory for each takes ten times longer than reading. A message to nobody is the one way
 * to free it at once.
 */
export const discard = ({ data }: ImageData): void => portToNowhere().postMessage(null, [data.buffer]);

/** A bitmap of its own with a region of another picture, pixel on pixel. */
export function cropOf(
  source: Bitmap | HTMLCanvasElement | ImageBitmap,
  x = 0,
  y = 0,
  w = source.width,
  h = source.height,
): Bitmap {
  const bitmap = newBitmap(w, h);
  penOf(bitmap).drawImage(source, -x, -y);
  return settle(bitmap);
}

/** The smallest box with everything that is not wholly transparent; null when all is. */
export function paintedBox({ data, width, height }: ImageData): Box | null {
  const pixels = new Uint32Array(data.buffer);
  const box = { x0: width, y0: height, x1: 0, y1: 0 };
  for (let y = 0; y < height; y++) {
    const row = pixels.subarray(y * width, (y + 1) * width);
    let first = 0;
    while (first < width && !(row[first]! >>> 24)) first++;
    if (first === width) continue;
    let last = width - 1;
    while (!(row[last]! >>> 24)) last--;
    box.x0 = Math.min(box.x0, first);
    box.x1 = Math.max(box.x1, last + 1);
    box.y0 = Math.min(box.y0, y);
    box.y1 = y + 1;
  }
  return box.x1 ? box : null;
}
