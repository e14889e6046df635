import { newBitmap, penOf } from "../../../../core/bitmap";
import { type Box, wholePixels } from "../../../../core/box";
import { addTo, type FlatPath, verts } from "../../../../model/path/bezier";
import { boundsOf } from "../../../../model/path/polyline";

/**
 * Returns a box that contains the whole path. The box contains all vertices and handles, and a curve never leaves the
 * area between them.
 */
export function boxOfPath(path: FlatPath): Box | null {
  const points = verts(path).flatMap(({ x, y, ix, iy, ox, oy }) => [
    [x, y] as const,
    [x + ix, y + iy] as const,
    [x + ox, y + oy] as const,
  ]);
  return boundsOf(points);
}

/** Copies the alpha values of a picture into a selection mask whose rows have `w` values. */
export function alphaInto(
  mask: Uint8Array,
  w: number,
  { data, width, height }: ImageData,
  left: number,
  top: number,
): void {
  for (let y = 0, from = 3; y < height; y++) {
    const row = (top + y) * w + left;
    for (let x = 0; x < width; x++, from += 4) mask[row + x] = data[from]!;
  }
}

/**
 * Returns a mask that tells how much a closed path covers each pixel (0 to 255). The path is in pixel coordinates.
 */
export function pathMask(path: FlatPath, w: number, h: number): Uint8Array {
  const mask = new Uint8Array(w * h);
  const box = wholePixels(boxOfPath(path), w, h);
  if (!box) return mask;
  const [across, down] = [box.x1 - box.x0, box.y1 - box.y0];
  const pen = penOf(newBitmap(across, down));
  pen.translate(-box.x0, -box.y0);
  pen.beginPath();
  addTo(pen, path, true);
  pen.fill();
  alphaInto(mask, w, pen.getImageData(0, 0, across, down), box.x0, box.y0);
  return mask;
}
