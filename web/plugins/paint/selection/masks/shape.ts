import { newBitmap, penOf } from "../../../../core/bitmap";
import { wholePixels } from "../../../../core/box";
import { addTo, type FlatPath, verts } from "../../../../model/path/bezier";
import { boundsOf } from "../../../../model/path/polyline";

/** The part of each pixel that a closed path covers; the path is given in pixels. */
export function pathMask(path: FlatPath, w: number, h: number): Uint8Array {
  const mask = new Uint8Array(w * h);
  // A curve stays between its vertices and handles.
  const reach = verts(path).flatMap(({ x, y, ix, iy, ox, oy }) => [
    [x, y] as const,
    [x + ix, y + iy] as const,
    [x + ox, y + oy] as const,
  ]);
  const box = wholePixels(boundsOf(reach), w, h);
  if (!box) return mask;
  const [across, down] = [box.x1 - box.x0, box.y1 - box.y0];
  const pen = penOf(newBitmap(across, down));
  pen.translate(-box.x0, -box.y0);
  pen.beginPath();
  addTo(pen, path, true);
  pen.fill();
  const { data } = pen.getImageData(0, 0, across, down);
  for (let y = 0, from = 3; y < down; y++) {
    const row = (box.y0 + y) * w + box.x0;
    for (let x = 0; x < across; x++, from += 4) mask[row + x] = data[from]!;
  }
  return mask;
}
