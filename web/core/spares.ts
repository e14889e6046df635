import { type Bitmap, newBitmap } from "./bitmap";
import { canvasBytes, memoryHolders } from "./memory";

/** Long enough for a look at the drawing between two strokes. */
const KEPT_MS = 60_000;
const MOST_BYTES = 256 * 1_048_576;

const LEAST_SIDE = 256;

/** The next of a few lengths: what is made for one piece of a picture then serves others, which are rarely as long. */
export const roomFor = (length: number): number =>
  LEAST_SIDE * 2 ** Math.max(0, Math.ceil(Math.log2(length / LEAST_SIDE)));

/**
 * Bitmaps that were needed for a moment and will be again: fresh memory of a large one costs more than all that is
 * drawn in it. They are forgotten when nobody asks for a while.
 */
export class Spares {
  #kept: Bitmap[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(readonly make: (width: number, height: number) => Bitmap = newBitmap) {}

  /** An empty bitmap of that size. */
  lend(width: number, height: number): Bitmap {
    const i = this.#kept.findIndex((one) => one.width === width && one.height === height);
    if (i < 0) return this.make(width, height);
    const [bitmap] = this.#kept.splice(i, 1) as [Bitmap];
    // The pen, too, would go on as the last one has left it.
    bitmap.getContext("2d")!.reset();
    return bitmap;
  }

  giveBack(bitmap: Bitmap): void {
    this.#kept.push(bitmap);
    let bytes = 0;
    const fits = ({ width, height }: Bitmap) => (bytes += width * height * 4) <= MOST_BYTES;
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
export const spares = new Spares();

memoryHolders.add({ id: "spares", kind: "buffers", bytes: () => spares.bytes, free: () => spares.forget() });
