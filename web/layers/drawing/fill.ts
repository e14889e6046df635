import { type Bitmap, penOf } from "../../core/bitmap";
import { type Box, wholePixels, wholeWithin } from "../../core/box";
import type { Point } from "../../core/geometry";
import { memoryHolders } from "../../core/memory";
import { util } from "../../core/util";
import { Draw, type DrawApi, type PaintEdit, type PaintPiece } from "./api";
import { colorMarker, flood, paintRegion, type Region, regionOf } from "./flood";
import { stripsOf } from "./strips";

/** Milliseconds after a flood fill before its memory is freed. Another fill can reuse the memory until then. */
const KEEP_MEMORY_MS = 60_000;

/**
 * Memory for the fill's result. It is reused for several fills, because allocating it takes longer than the fill
 * itself.
 */
let cells = new Uint8Array();
const forgetCells = util.debounce(() => {
  cells = new Uint8Array();
}, KEEP_MEMORY_MS);

function cellsFor(count: number): Uint8Array {
  if (cells.length !== count) cells = new Uint8Array(count);
  forgetCells();
  return cells;
}

memoryHolders.add({
  id: "fill",
  kind: "buffers",
  bytes: () => cells.length,
  free() {
    cells = new Uint8Array();
  },
});

function* filled(bitmap: Bitmap, region: Region, room: Box, box: Box, color: string): Generator<PaintPiece> {
  const rgba = util.toRGBA(color);
  for (const { x, y, image } of stripsOf(bitmap, box)) {
    paintRegion(image, region, room.x1 - room.x0, [x - room.x0, y - room.y0], rgba);
    yield { x, y, after: image };
  }
}

/**
 * Fills the area of similar colour around the pixel `at`. The area may extend beyond the bitmap, which is then
 * enlarged. Returns false if the pixel is outside `edit.room`, where painting isn't possible.
 */
export function fillAndEnlarge(
  edit: PaintEdit,
  at: Point,
  color: string,
  tolerance: number,
  grow: number,
  frame: Box | null,
): boolean {
  const { canvas, ctx, room } = edit;
  const { x0, y0 } = room;
  const [w, h] = [room.x1 - x0, room.y1 - y0];
  const [x, y] = [Math.floor(at.x), Math.floor(at.y)];
  const [px, py] = [x - x0, y - y0];
  if (!(px >= 0 && py >= 0 && px < w && py < h)) return false;
  const like = cellsFor(w * h);
  const mark = colorMarker(ctx.getImageData(x, y, 1, 1).data, tolerance);
  for (const strip of stripsOf(canvas, room)) mark(strip.image.data, like, (strip.y - y0) * w);
  const seen = wholeWithin(frame, room, 0);
  const inside = seen && { x0: seen.x0 - x0, y0: seen.y0 - y0, x1: seen.x1 - x0, y1: seen.y1 - y0 };
  const region = regionOf(like, w, h, [px, py], grow, inside);
  const { left, top, right, bottom } = region;
  const box = { x0: x0 + left, y0: y0 + top, x1: x0 + right + 1, y1: y0 + bottom + 1 };
  Draw.paint(edit, box, filled(canvas, region, room, box, color));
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
