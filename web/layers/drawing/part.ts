import { type Bitmap, cropOf, empty, newBitmap, penOf, settle } from "../../core/bitmap";
import type { Box } from "../../core/box";
import { canvasBytes, MemoryCache, untilReset } from "../../core/memory";
import { MAX_REDUCTION, partAround } from "../part-around";

const sizeOf = ({ x0, y0, x1, y1 }: Box) => ({ width: x1 - x0, height: y1 - y0 });

function halved(picture: Bitmap): Bitmap {
  const [w, h] = [Math.ceil(picture.width / 2), Math.ceil(picture.height / 2)];
  const half = newBitmap(w, h);
  const pen = penOf(half);
  pen.scale(0.5, 0.5);
  pen.drawImage(picture, 0, 0);
  pen.resetTransform();
  return settle(half);
}

/** Downscaled copies of painted parts. Each copy has half the size of the one before. */
const copies = new MemoryCache<Part, Bitmap[]>({
  id: "drawn-parts",
  kind: "drawing",
  bytes: (sizes) => sizes.reduce((sum, one) => sum + canvasBytes(one), 0),
  free: (sizes) => sizes.forEach(empty),
  until: untilReset,
});

/** The painted part of a bitmap, with smaller copies for drawing it at a reduced size. */
export class Part {
  readonly box: Box;
  readonly #isWhole: boolean;

  constructor({ width, height }: { width: number; height: number }, painted: Box) {
    const box = partAround(painted, width, height);
    this.#isWhole = !box;
    this.box = box ?? { x0: 0, y0: 0, x1: width, y1: height };
  }

  /** Draws the painted part. The bitmap's top left corner is at (x, y). */
  draw(ctx: CanvasRenderingContext2D, bitmap: Bitmap, x: number, y: number): void {
    const { a, b, c, d } = ctx.getTransform();
    const scale = Math.max(Math.hypot(a, b), Math.hypot(c, d));
    // Choose a copy that is not smaller than needed: enlarging it would blur the picture.
    const halvings = Math.max(0, Math.min(Math.log2(MAX_REDUCTION), Math.floor(Math.log2(1 / scale))));
    const picture = halvings || !this.#isWhole ? this.#sized(bitmap, halvings) : bitmap;
    const { width, height } = picture;
    const pixel = 2 ** halvings;
    ctx.drawImage(picture, x + this.box.x0, y + this.box.y0, width * pixel, height * pixel);
  }

  /** Frees the smaller copies. Call this when the bitmap has changed. */
  free(): void {
    copies.forget(this);
  }

  /**
   * Returns a copy of the painted part whose size was halved `halvings` times. If the part is the whole bitmap, the
   * cached copies begin with the half size, because the bitmap itself serves as the full size.
   */
  #sized(bitmap: Bitmap, halvings: number): Bitmap {
    const index = halvings - (this.#isWhole ? 1 : 0);
    const sizes = copies.get(this) ?? [];
    if (sizes[index]) return sizes[index];
    const { x0, y0 } = this.box;
    const { width, height } = sizeOf(this.box);
    sizes[0] ??= this.#isWhole ? halved(bitmap) : cropOf(bitmap, x0, y0, width, height);
    while (sizes.length <= index) sizes.push(halved(sizes.at(-1)!));
    copies.keep(this, sizes, "nothing");
    return sizes[index]!;
  }
}
