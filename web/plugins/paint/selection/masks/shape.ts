import { newBitmap, penOf } from "../../../../core/bitmap";
import { type Box, wholePixels } from "../../../../core/box";
import { addTo, type FlatPath, verts } from "../../../../model/path/bezier";
import { boundsOf } from "../../../../model/path/polyline";

/** A curve stays between its vertices and handles. */
export function reachOf(path: FlatPath): Box | null {
  const reach = verts(path).flatMap(({ x, y, ix, iy, ox, oy }) => [
    [x, y] as const,
    [x + ix, y + iy] as const,
    [x + ox, y + oy] as const,
  ]);
  return boundsOf(reach);
}

/** Puts how much a picture covers into a mask whose rows are `w` long. */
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

/** The part of each pixel that a closed path covers; the path is given in pixels. */
export function pathMask(path: FlatPath, w: number, h: number): Uint8Array {
  const mask = new Uint8Array(w * h);
  const box = wholePixels(reachOf(path), w, h);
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
