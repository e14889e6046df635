import type { Box } from "./box";

/**
 * A canvas for pixels that belong to the user's work. It keeps its pixels in main memory. Canvases of the page may go
 * blank when the browser's graphics process restarts.
 */
export type Bitmap = OffscreenCanvas;
export type Pen = OffscreenCanvasRenderingContext2D;

export function penOf(bitmap: Bitmap): Pen {
  return bitmap.getContext("2d", { willReadFrequently: true })!;
}

export function newBitmap(width: number, height: number): Bitmap {
  const bitmap = new OffscreenCanvas(width, height);
  // Request the context now. The options of a canvas's first `getContext` call decide whether its pixels are kept in
  // main memory.
  penOf(bitmap);
  return bitmap;
}

/**
 * Thrown if a new picture is incomplete, so that it doesn't replace its original. The message tells the user why, and
 * what helps.
 */
export class IncompletePicture extends Error {}

export const noMemory = (): IncompletePicture =>
  new IncompletePicture(
    "Không đủ bộ nhớ cho hình — hãy lưu dự án, đóng bớt thẻ trình duyệt và chương trình khác rồi thử lại",
  );

/** Throws an error if the browser has no memory for a canvas. Such a canvas stays empty, whatever is painted on it. */
export function requireMemory(pen: Pen | CanvasRenderingContext2D): void {
  const pixel = pen.getImageData(0, 0, 1, 1);
  if (pixel.data[3]) return;
  pen.putImageData(new ImageData(Uint8ClampedArray.of(0, 0, 0, 255), 1, 1), 0, 0);
  const isPainted = pen.getImageData(0, 0, 1, 1).data[3];
  pen.putImageData(pixel, 0, 0);
  if (!isPainted) throw noMemory();
}

/**
 * Like `newBitmap`, but throws an error if there is no memory. Use this for pixels that replace others, or that will be
 * the only copy.
 */
export function safeBitmap(width: number, height: number): Bitmap {
  const bitmap = newBitmap(width, height);
  requireMemory(penOf(bitmap));
  return bitmap;
}

/**
 * Makes the browser finish all drawing on this bitmap now, by reading a pixel. Until then, changing a picture that
 * was drawn on this bitmap is slow, because the browser must first copy that picture.
 */
export function settle(bitmap: Bitmap): Bitmap {
  penOf(bitmap).getImageData(0, 0, 1, 1);
  return bitmap;
}

/** Frees the memory of a bitmap that nobody needs any more. Browsers would free it late. */
export function empty(bitmap: Bitmap): void {
  bitmap.width = 0;
  bitmap.height = 0;
}

let closedPort: MessagePort | null = null;

/**
 * Returns a message port whose other end is closed. When data is transferred to such a port, the browser frees its
 * memory at once.
 *
 * Use each port only until the running script ends. As long as a port exists, the browser may keep the data in
 * memory.
 */
function getClosedPort(): MessagePort {
  if (closedPort) return closedPort;
  const { port1, port2 } = new MessageChannel();
  port2.close();
  queueMicrotask(() => {
    closedPort = null;
  });
  closedPort = port1;
  return port1;
}

/**
 * Frees the memory of pixels that were read; `data` can't be used afterwards. Browsers free such memory late, and
 * allocating fresh memory takes ten times longer than reading the pixels. Transferring the buffer to a closed port is
 * the only way to free it at once.
 */
export const discard = ({ data }: ImageData): void => getClosedPort().postMessage(null, [data.buffer]);

/**
 * Returns a new bitmap with a copy of a region of another picture, at the same scale. Throws an error if there is no
 * memory for it.
 */
export function cropOf(
  source: Bitmap | HTMLCanvasElement | ImageBitmap,
  x = 0,
  y = 0,
  w = source.width,
  h = source.height,
): Bitmap {
  const bitmap = safeBitmap(w, h);
  penOf(bitmap).drawImage(source, -x, -y);
  return settle(bitmap);
}

/** Pixels of 32 bits each, row by row. */
interface Pixels {
  data: { buffer: ArrayBufferLike };
  width: number;
  height: number;
}

/** Returns the smallest box around all pixels that are not fully transparent, or null if there are none. */
export function paintedBox({ data, width, height }: Pixels): Box | null {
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
