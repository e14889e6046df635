import { newBitmap, paintedBox, penOf } from "./bitmap";
import { type Box, wholePixels } from "./box";

/**
 * The painted area of a picture is searched in a small copy of the picture, which is fast. This is the length of the
 * copy's longer side in pixels.
 */
const SEARCH_SIDE_PX = 480;
export const MAX_REGION_SIDE_PX = 2048;

/** A region of a picture, with a copy of its pixels that may be downscaled. */
export interface Region extends Box {
  scale: number;
  image: ImageData;
  /** Bounding box of the painted pixels, in pixels of the full picture. */
  painted: Box;
}

export type Drawing = (pen: OffscreenCanvasRenderingContext2D) => void;

function drawScaled(draw: Drawing, { x0, y0, x1, y1 }: Box, maxSide: number): Region | null {
  const scale = Math.min(1, maxSide / Math.max(x1 - x0, y1 - y0));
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

/**
 * Finds the part of a picture that isn't transparent, and returns it drawn at up to `MAX_REGION_SIDE_PX` pixels. Pass
 * `approximateBox` if the location is roughly known; null means that the picture is probably empty. Returns null if
 * nothing is painted.
 */
export function paintedRegion(
  draw: Drawing,
  w: number,
  h: number,
  approximateBox?: Box | null,
): Region | null {
  const all = { x0: 0, y0: 0, x1: w, y1: h };
  // First find the painted area in a downscaled copy. For a character with many layers, drawing everything at full
  // size would take a second.
  const found =
    approximateBox === undefined ? drawScaled(draw, all, SEARCH_SIDE_PX)?.painted : approximateBox;
  const searchBox = wholePixels(found ?? null, w, h, Math.ceil(Math.max(w, h) / SEARCH_SIDE_PX));
  return drawScaled(draw, searchBox ?? all, MAX_REGION_SIDE_PX);
}
