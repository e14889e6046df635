import { newBitmap, paintedBox, penOf } from "./bitmap";
import { type Box, wholePixels } from "./box";

/** Pixels along the longer side of a quick look at the whole picture, and of an exact one. */
const COARSE = 480;
export const FINE = 2048;

/** A region of a picture; its own pixels are `scale` to one of the picture's. */
export interface Region extends Box {
  scale: number;
  image: ImageData;
  /** What is painted in it, in pixels of the picture. */
  painted: Box;
}

export type Drawing = (pen: OffscreenCanvasRenderingContext2D) => void;

function look(draw: Drawing, { x0, y0, x1, y1 }: Box, most: number): Region | null {
  const scale = Math.min(1, most / Math.max(x1 - x0, y1 - y0));
  const pen = penOf(newBitmap(Math.ceil((x1 - x0) * scale), Math.ceil((y1 - y0) * scale)));
  pen.setTransform(scale, 0, 0, scale, -x0 * scale, -y0 * scale);
  draw(pen);
  const image = pen.getImageData(0, 0, pen.canvas.width, pen.canvas.height);
  const box = paintedBox(image);
  if (!box) return null;
  const painted = {
    x0: x0 + box.x0 / scale,
    y0: y0 + box.y0 / scale,
    x1: Math.min(x1, x0 + box.x1 / scale),
    y1: Math.min(y1, y0 + box.y1 / scale),
  };
  return { x0, y0, x1, y1, scale, image, painted };
}

/** The region in which something is painted; null where nothing is. `roughly` tells about where it lies. */
export function paintedRegion(draw: Drawing, w: number, h: number, roughly?: Box | null): Region | null {
  const all = { x0: 0, y0: 0, x1: w, y1: h };
  // Reading every sheet of a figure pixel by pixel would take a second.
  const found = roughly === undefined ? look(draw, all, COARSE)?.painted : roughly;
  const about = wholePixels(found ?? null, w, h, Math.ceil(Math.max(w, h) / COARSE));
  return look(draw, about ?? all, FINE);
}
