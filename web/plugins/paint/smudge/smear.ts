import { type Bitmap, newBitmap, type Pen, penOf } from "../../../core/bitmap";
import type { Point } from "../../../core/geometry";

/** A finger on wet paint: it takes what lies under it a little further, with a soft edge. */
export class Finger {
  readonly #stamp: Bitmap;
  readonly #pen: Pen;
  readonly #edge: CanvasGradient;

  constructor(readonly radius: number) {
    const side = Math.max(2, Math.ceil(2 * radius + 2));
    this.#stamp = newBitmap(side, side);
    this.#pen = penOf(this.#stamp);
    this.#edge = this.#pen.createRadialGradient(side / 2, side / 2, 0, side / 2, side / 2, radius);
    for (const [stop, alpha] of [
      [0, 1],
      [0.55, 0.65],
      [1, 0],
    ] as const) {
      this.#edge.addColorStop(stop, `rgba(0, 0, 0, ${alpha})`);
    }
  }

  /** Takes its paint from the bitmap as it is smeared already. */
  smear(on: Bitmap, from: Point, to: Point, alpha: number): void {
    const half = this.#stamp.width / 2;
    const stamp = this.#pen;
    stamp.globalCompositeOperation = "copy";
    stamp.drawImage(on, half - from.x, half - from.y);
    stamp.globalCompositeOperation = "destination-in";
    stamp.fillStyle = this.#edge;
    stamp.fillRect(0, 0, 2 * half, 2 * half);
    const pen = penOf(on);
    pen.save();
    pen.globalAlpha = alpha;
    pen.drawImage(this.#stamp, to.x - half, to.y - half);
    pen.restore();
  }

  /** From one sample of the pointer to the next, in short steps; answers where it has been. */
  *drag(on: Bitmap, from: Point, to: Point, alpha: number): Generator<Point> {
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    const steps = Math.max(1, Math.ceil(Math.hypot(dx, dy) / Math.max(1.2, this.radius * 0.28)));
    let last = from;
    for (let i = 1; i <= steps; i++) {
      const next = { x: from.x + (dx * i) / steps, y: from.y + (dy * i) / steps };
      this.smear(on, last, next, alpha);
      last = next;
      yield next;
    }
  }
}
