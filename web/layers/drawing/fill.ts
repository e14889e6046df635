import { penOf } from "../../core/bitmap";
import { wholePixels } from "../../core/box";
import { util } from "../../core/util";
import type { DrawApi } from "./api";
import { flood } from "./flood";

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
