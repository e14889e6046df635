import { type Bitmap, newBitmap } from "./bitmap";
import { canvasBytes, memoryHolders } from "./memory";

interface Size {
  width: number;
  height: number;
}

/** Milliseconds after which unused bitmaps are freed. Long enough for pauses between two brush strokes. */
const KEPT_MS = 60_000;
const MAX_SPARE_BYTES = 256 * 1_048_576;

const MIN_SIDE_PX = 256;
/**
 * If a region of a picture has more pixels than this, its temporary bitmap gets the size of the whole picture. The
 * next large region can then reuse the bitmap, even if that region has a different size.
 */
const LARGE_REGION_PIXELS = 1_048_576;

/** Rounds a length up to one of a few sizes, so that a bitmap often fits when it is used again. */
const roundUpLength = (length: number): number =>
  MIN_SIDE_PX * 2 ** Math.max(0, Math.ceil(Math.log2(length / MIN_SIDE_PX)));

/**
 * Returns the size of a temporary bitmap that can hold w × h pixels, rounded up to one of a few sizes. An earlier
 * bitmap can then be reused, even if a slightly different size is needed each time.
 */
export function reusableSize(w: number, h: number, { width, height }: Size): [width: number, height: number] {
  const isLarge = w * h > LARGE_REGION_PIXELS && w <= width && h <= height;
  return isLarge ? [width, height] : [roundUpLength(w), roundUpLength(h)];
}

/**
 * Keeps bitmaps that are no longer needed, so that they can be used again. Allocating a large bitmap takes longer
 * than drawing in it. Bitmaps that nobody asks for are freed after a while.
 */
export class Spares<Kind extends Bitmap | HTMLCanvasElement = Bitmap> {
  #kept: Kind[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    id: string,
    readonly make: (width: number, height: number) => Kind,
  ) {
    memoryHolders.add({ id, kind: "buffers", bytes: () => this.bytes, free: () => this.forget() });
  }

  #take(i: number): Kind {
    const [bitmap] = this.#kept.splice(i, 1) as [Kind];
    // Remove the transform, colours and pixels that are left from the bitmap's previous use.
    (bitmap as Bitmap).getContext("2d")!.reset();
    return bitmap;
  }

  /** Returns an empty bitmap of exactly this size. Pass the bitmap to `giveBack` when it is no longer needed. */
  lend(width: number, height: number): Kind {
    const i = this.#kept.findIndex((one) => one.width === width && one.height === height);
    return i < 0 ? this.make(width, height) : this.#take(i);
  }

  giveBack(bitmap: Kind): void {
    this.#kept.push(bitmap);
    let bytes = 0;
    const fits = ({ width, height }: Kind) => (bytes += width * height * 4) <= MAX_SPARE_BYTES;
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

/** Pool of unused bitmaps that the whole program shares. */
export const spares = new Spares("spares", newBitmap);
