import { discard, type Pen, penOf } from "../../../core/bitmap";
import { type Box, union } from "../../../core/box";
import { Region } from "../../../core/region";
import { spares } from "../../../core/spares";
import type { Dab } from "./dab";
import type { MaskTip } from "./mask";
import { MaskPaint } from "./mask-paint";
import { boxAround, type Paint, ROUND_REACH, TILE_SIDE_PX } from "./paint";

/** Number of neighbouring pixels that smooth upscaling reads. */
const SMOOTHING_PX = 2;

const scaled = ({ x0, y0, x1, y1 }: Box, k: number): Box => ({
  x0: x0 * k,
  y0: y0 * k,
  x1: x1 * k,
  y1: y1 * k,
});
const withSmoothingMargin = ({ x0, y0, x1, y1 }: Box): Box => ({
  x0: Math.floor(x0) - SMOOTHING_PX,
  y0: Math.floor(y0) - SMOOTHING_PX,
  x1: Math.ceil(x1) + SMOOTHING_PX,
  y1: Math.ceil(y1) + SMOOTHING_PX,
});

/**
 * Paints a soft line at a lower resolution, for the preview only. A long line is repainted with every movement of the
 * pointer. A soft line looks the same after upscaling, and painting it at low resolution takes a fraction of the
 * time.
 */
export class LowResolutionPaint implements Paint {
  box: Box | null = null;
  readonly reach = ROUND_REACH;
  readonly #small: MaskPaint;
  #read: ImageData | null = null;

  constructor(
    room: Box,
    tip: MaskTip,
    color: string,
    /** How many times smaller the preview is painted than the drawing's bitmap, in width and in height. */
    readonly downscaleFactor: number,
  ) {
    this.#small = new MaskPaint(withSmoothingMargin(scaled(room, 1 / downscaleFactor)), tip, color);
  }

  stamp(dab: Dab): void {
    const { downscaleFactor } = this;
    this.box = union(this.box, boxAround(dab, this.reach));
    this.#small.stamp({
      ...dab,
      x: dab.x / downscaleFactor,
      y: dab.y / downscaleFactor,
      size: dab.size / downscaleFactor,
    });
  }

  /**
   * These functions do nothing. Only freehand strokes have a preview of their next dabs, and this class only paints
   * straight lines.
   */
  addTail(): void {}
  dropTail(): null {
    return null;
  }

  clear(touched: Region): void {
    const small = new Region();
    for (const part of touched.parts()) small.add(scaled(part, 1 / this.downscaleFactor));
    this.#small.clear(small);
    this.box = null;
  }

  lay(pen: Pen, tile: Box): boolean {
    const { downscaleFactor } = this;
    const { x0, y0, x1, y1 } = withSmoothingMargin(scaled(tile, 1 / downscaleFactor));
    const ink = this.#small.ink({ x0, y0, x1, y1 });
    if (!ink) return false;
    const [w, h] = [x1 - x0, y1 - y0];
    const own = penOf(spares.lend(TILE_SIDE_PX, TILE_SIDE_PX));
    own.putImageData(ink, 0, 0, 0, 0, w, h);
    pen.drawImage(
      own.canvas,
      0,
      0,
      w,
      h,
      x0 * downscaleFactor - tile.x0,
      y0 * downscaleFactor - tile.y0,
      w * downscaleFactor,
      h * downscaleFactor,
    );
    spares.giveBack(own.canvas);
    return true;
  }

  ink(tile: Box): ImageData | null {
    if (this.#read) discard(this.#read);
    const own = penOf(spares.lend(TILE_SIDE_PX, TILE_SIDE_PX));
    const isPainted = this.lay(own, tile);
    this.#read = isPainted ? own.getImageData(0, 0, tile.x1 - tile.x0, tile.y1 - tile.y0) : null;
    spares.giveBack(own.canvas);
    return this.#read;
  }

  release(touched: Region): void {
    this.clear(touched);
  }
}
