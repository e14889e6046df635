import { type Bitmap, cropOf, type Pen, penOf } from "../../../core/bitmap";
import { type Box, union } from "../../../core/box";
import { spares } from "../../../core/spares";

/** Sizes go by steps, so that the sheets of one stroke serve the next. */
const STEP = 256;
const roomy = (size: number) => Math.ceil((size * 1.5) / STEP + 0.5) * STEP;

/**
 * A transparent picture over a part of a bitmap: it widens as it is needed, for a stroke rarely crosses all of a
 * large one. Boxes are those of the bitmap.
 */
export class Sheet {
  /** Around all that was drawn. */
  box: Box | null = null;
  #canvas: Bitmap | null = null;
  #x = 0;
  #y = 0;

  /** For drawing inside the box: the pen's origin is (−x, −y). */
  over(box: Box): { pen: Pen; x: number; y: number } {
    const all = union(this.box, box);
    const canvas = this.#canvas;
    const fits =
      canvas &&
      all.x0 >= this.#x &&
      all.y0 >= this.#y &&
      all.x1 <= this.#x + canvas.width &&
      all.y1 <= this.#y + canvas.height;
    if (!fits) this.#widen(all);
    this.box = all;
    return { pen: penOf(this.#canvas!), x: this.#x, y: this.#y };
  }

  #widen(box: Box): void {
    const [old, oldX, oldY] = [this.#canvas, this.#x, this.#y];
    // Room on all sides: nobody knows where the hand goes next. The more there is, the rarer it is copied.
    const [width, height] = [roomy(box.x1 - box.x0), roomy(box.y1 - box.y0)];
    this.#x = Math.floor((box.x0 + box.x1 - width) / 2);
    this.#y = Math.floor((box.y0 + box.y1 - height) / 2);
    this.#canvas = spares.lend(width, height);
    if (!old) return;
    penOf(this.#canvas).drawImage(old, oldX - this.#x, oldY - this.#y);
    spares.giveBack(old);
  }

  /** Answers how to make the box what it is now, whatever will have been drawn in it. */
  keep(box: Box): () => void {
    const before = this.box;
    const [x0, y0] = [Math.floor(box.x0), Math.floor(box.y0)];
    const [w, h] = [Math.ceil(box.x1) - x0, Math.ceil(box.y1) - y0];
    const { x, y } = this.over({ x0, y0, x1: x0 + w, y1: y0 + h });
    const copy = cropOf(this.#canvas!, x0 - x, y0 - y, w, h);
    return () => {
      const pen = penOf(this.#canvas!);
      pen.resetTransform();
      pen.globalAlpha = 1;
      pen.clearRect(x0 - this.#x, y0 - this.#y, w, h);
      pen.drawImage(copy, x0 - this.#x, y0 - this.#y);
      this.box = before;
    };
  }

  /** Draws what lies in the box at (0, 0). */
  drawTo(pen: Pen, { x0, y0 }: Box): void {
    if (this.#canvas) pen.drawImage(this.#canvas, this.#x - x0, this.#y - y0);
  }

  /** Empties the sheet; answers what was in it. */
  clear(): Box | null {
    const { box } = this;
    if (box && this.#canvas) {
      const pen = penOf(this.#canvas);
      pen.resetTransform();
      pen.clearRect(box.x0 - this.#x - 1, box.y0 - this.#y - 1, box.x1 - box.x0 + 2, box.y1 - box.y0 + 2);
    }
    this.box = null;
    return box;
  }

  release(): void {
    if (this.#canvas) spares.giveBack(this.#canvas);
    this.#canvas = this.box = null;
  }
}
