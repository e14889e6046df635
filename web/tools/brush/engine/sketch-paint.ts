import { discard, type Pen, penOf } from "../../../core/bitmap";
import { type Box, union } from "../../../core/box";
import { Region } from "../../../core/region";
import { spares } from "../../../core/spares";
import type { Dab } from "./dab";
import type { MaskTip } from "./mask";
import { MaskPaint } from "./mask-paint";
import { boxAround, type Paint, ROUND, TILE } from "./paint";

/** Neighbours on which the smoothing looks. */
const EDGE = 2;

const scaled = ({ x0, y0, x1, y1 }: Box, k: number): Box => ({
  x0: x0 * k,
  y0: y0 * k,
  x1: x1 * k,
  y1: y1 * k,
});
const whole = ({ x0, y0, x1, y1 }: Box): Box => ({
  x0: Math.floor(x0) - EDGE,
  y0: Math.floor(y0) - EDGE,
  x1: Math.ceil(x1) + EDGE,
  y1: Math.ceil(y1) + EDGE,
});

/**
 * Soft paint on fewer pixels, for the eye only. A long line is painted anew with each move of the hand: what is soft
 * looks the same when it is made larger afterwards, and takes a fraction of the time.
 */
export class SketchPaint implements Paint {
  box: Box | null = null;
  readonly reach = ROUND;
  readonly #small: MaskPaint;
  #read: ImageData | null = null;

  constructor(
    room: Box,
    tip: MaskTip,
    color: string,
    /** So many pixels are one. */
    readonly step: number,
  ) {
    this.#small = new MaskPaint(whole(scaled(room, 1 / step)), tip, color);
  }

  stamp(dab: Dab): void {
    const { step } = this;
    this.box = union(this.box, boxAround(dab, this.reach));
    this.#small.stamp({ ...dab, x: dab.x / step, y: dab.y / step, size: dab.size / step });
  }

  /** Lines have none. */
  addTail(): void {}
  dropTail(): null {
    return null;
  }

  clear(touched: Region): void {
    const small = new Region();
    for (const part of touched.parts()) small.add(scaled(part, 1 / this.step));
    this.#small.clear(small);
    this.box = null;
  }

  lay(pen: Pen, tile: Box): boolean {
    const { step } = this;
    const { x0, y0, x1, y1 } = whole(scaled(tile, 1 / step));
    const ink = this.#small.ink({ x0, y0, x1, y1 });
    if (!ink) return false;
    const [w, h] = [x1 - x0, y1 - y0];
    const own = penOf(spares.lend(TILE, TILE));
    own.putImageData(ink, 0, 0, 0, 0, w, h);
    pen.drawImage(own.canvas, 0, 0, w, h, x0 * step - tile.x0, y0 * step - tile.y0, w * step, h * step);
    spares.giveBack(own.canvas);
    return true;
  }

  ink(tile: Box): ImageData | null {
    if (this.#read) discard(this.#read);
    const own = penOf(spares.lend(TILE, TILE));
    const isPainted = this.lay(own, tile);
    this.#read = isPainted ? own.getImageData(0, 0, tile.x1 - tile.x0, tile.y1 - tile.y0) : null;
    spares.giveBack(own.canvas);
    return this.#read;
  }

  release(touched: Region): void {
    this.clear(touched);
  }
}
