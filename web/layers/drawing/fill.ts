import { type Pen, penOf } from "../../core/bitmap";
import { type Box, wholePixels, wholeWithin } from "../../core/box";
import type { Point } from "../../core/geometry";
import { util } from "../../core/util";
import { Draw, type DrawApi, type PaintEdit, type PaintPiece } from "./api";
import { flood } from "./flood";

/** So many rows at once: what changes is kept piece by piece. */
const BAND = 256;

function* bandsOf(ctx: Pen, picture: ImageData, box: Box, { x0, y0 }: Box): Generator<PaintPiece> {
  const width = box.x1 - box.x0;
  const all = new Uint32Array(picture.data.buffer);
  for (let y = box.y0; y < box.y1; y += BAND) {
    const height = Math.min(BAND, box.y1 - y);
    const after = new ImageData(width, height);
    const rows = new Uint32Array(after.data.buffer);
    for (let row = 0; row < height; row++) {
      const from = (y + row - y0) * picture.width + box.x0 - x0;
      rows.set(all.subarray(from, from + width), row * width);
    }
    yield { x: box.x0, y, before: ctx.getImageData(box.x0, y, width, height), after };
  }
}

/** Fills in a late edit what is connected to the pixel, also beside the bitmap; false outside of where it can paint. */
export function fillLate(
  edit: PaintEdit,
  at: Point,
  color: string,
  tolerance: number,
  grow: number,
  frame: Box | null,
): boolean {
  const { ctx, room } = edit;
  const { x0, y0 } = room;
  const [w, h] = [room.x1 - x0, room.y1 - y0];
  const [px, py] = [Math.floor(at.x) - x0, Math.floor(at.y) - y0];
  if (!(px >= 0 && py >= 0 && px < w && py < h)) return false;
  const picture = ctx.getImageData(x0, y0, w, h);
  const seen = wholeWithin(frame, room, 0);
  const inside = seen && { x0: seen.x0 - x0, y0: seen.y0 - y0, x1: seen.x1 - x0, y1: seen.y1 - y0 };
  const { left, top, right, bottom } = flood(picture, px, py, util.toRGBA(color), tolerance, grow, inside);
  const box = { x0: x0 + left, y0: y0 + top, x1: x0 + right + 1, y1: y0 + bottom + 1 };
  Draw.paint(edit, box, bandsOf(ctx, picture, box, room));
  return true;
}

export const filling = {
  floodFill(canvas, x, y, color, tolerance = 0, grow = 0, frame = null) {
    const { width, height } = canvas;
    const [px, py] = [Math.floor(x), Math.floor(y)];
    if (!(px >= 0 && py >= 0 && px < width && py < height)) return null;
    const pen = penOf(canvas);
    const picture = pen.getImageData(0, 0, width, height);
    const seen = wholePixels(frame, width, height, 0);
    const { left, top, right, bottom } = flood(picture, px, py, util.toRGBA(color), tolerance, grow, seen);
    const [w, h] = [right + 1 - left, bottom + 1 - top];
    pen.putImageData(picture, 0, 0, left, top, w, h);
    return { x0: left, y0: top, x1: right + 1, y1: bottom + 1 };
  },
} satisfies Partial<DrawApi>;
