import { type Bitmap, newBitmap } from "./bitmap";
import { canvasBytes, memoryHolders } from "./memory";

interface Size {
  width: number;
  height: number;
}

/** Long enough for a look at the drawing between two strokes. */
const KEPT_MS = 60_000;
const MOST_BYTES = 256 * 1_048_576;

const LEAST_SIDE = 256;
/** A piece of more pixels gets a bitmap for the whole picture. */
const LARGE = 1_048_576;

/** The next of a few lengths. */
const stepped = (length: number): number =>
  LEAST_SIDE * 2 ** Math.max(0, Math.ceil(Math.log2(length / LEAST_SIDE)));

/**
 * The size of a bitmap for a piece of a picture. There are few of them, as the next piece is rarely as long: a line
 * that turns under the hand would ask for fresh memory again and again.
 */
export function roomFor(w: number, h: number, { width, height }: Size): [width: number, height: number] {
  const isLarge = w * h > LARGE && w <= width && h <= height;
  return isLarge ? [width, height] : [stepped(w), stepped(h)];
}

/**
 * Bitmaps that were needed for a moment and will be again: fresh memory of a large one costs more than all that is
 * drawn in it. They are forgotten when nobody asks for a while.
 */
export class Spares<Kind extends Bitmap | HTMLCanvasElement = Bitmap> {
  #kept: Kind[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(readonly make: (width: number, height: number) => Kind) {}

  #take(i: number): Kind {
    const [bitmap] = this.#kept.splice(i, 1) as [Kind];
    // The pen, too, would go on as the last one has left it.
    (bitmap as Bitmap).getContext("2d")!.reset();
    return bitmap;
  }

  /** An empty bitmap of that size. */
  lend(width: number, height: number): Kind {
    const i = this.#kept.findIndex((one) => one.width === width && one.height === height);
    return i < 0 ? this.make(width, height) : this.#take(i);
  }

  giveBack(bitmap: Kind): void {
    this.#kept.push(bitmap);
    let bytes = 0;
    const fits = ({ width, height }: Kind) => (bytes += width * height * 4) <= MOST_BYTES;
    this.#kept = this.#kept.reverse().filter(fits).reverse();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.forget(), KEPT_MS);
  }

  get bytes(): number {
    return this.#kept.reduce((sum, bitmap) => sum + canvasBytes(bitmap), 0);
  }

  forget(): void {
    this.#kept = [];
  }
}

/** For everyone who works in main memory. */
export const spares = new Spares(newBitmap);

memoryHolders.add({ id: "spares", kind: "buffers", bytes: () => spares.bytes, free: () => spares.forget() });
