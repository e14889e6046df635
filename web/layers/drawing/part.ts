import { type Bitmap, cropOf, empty, newBitmap, penOf, settle } from "../../core/bitmap";
import type { Box } from "../../core/box";
import { canvasBytes, MemoryCache, untilReset } from "../../core/memory";
import { MAX_REDUCTION, partAround } from "../part-around";

/** A drawing's pixels, to be drawn but not changed. */
export type Picture = Bitmap | ImageBitmap;

export const sizeOf = ({ x0, y0, x1, y1 }: Box) => ({ width: x1 - x0, height: y1 - y0 });

function halved(picture: Picture): Bitmap {
  const [w, h] = [Math.ceil(picture.width / 2), Math.ceil(picture.height / 2)];
  const half = newBitmap(w, h);
  const pen = penOf(half);
  pen.scale(0.5, 0.5);
  pen.drawImage(picture, 0, 0);
  pen.resetTransform();
  return settle(half);
}

/** Smaller copies of painted parts. The key of each copy tells how often its width and height were halved. */
const copies = new MemoryCache<Part, Map<number, Bitmap>>({
  id: "drawn-parts",
  kind: "drawing",
  bytes: (sizes) => [...sizes.values()].reduce((sum, one) => sum + canvasBytes(one), 0),
  free: (sizes) => sizes.forEach(empty),
  until: untilReset,
});

/** The painted part of a drawing, with smaller copies for drawing it at a reduced size. */
export class Part {
  readonly box: Box;

  constructor({ width, height }: { width: number; height: number }, painted: Box) {
    this.box = partAround(painted, width, height) ?? { x0: 0, y0: 0, x1: width, y1: height };
  }

  /**
   * Draws the painted part. `picture` is the whole drawing or only this part. The top left corner of the whole drawing
   * is at (x, y).
   */
  draw(ctx: CanvasRenderingContext2D, picture: Picture, x: number, y: number): void {
    const { a, b, c, d } = ctx.getTransform();
    const scale = Math.max(Math.hypot(a, b), Math.hypot(c, d));
    // Choose a copy that is not smaller than needed: enlarging it would blur the picture.
    const halvings = Math.max(0, Math.min(Math.log2(MAX_REDUCTION), Math.floor(Math.log2(1 / scale))));
    const sized = this.#sized(picture, halvings);
    const pixel = 2 ** halvings;
    ctx.drawImage(sized, x + this.box.x0, y + this.box.y0, sized.width * pixel, sized.height * pixel);
  }

  /** Frees the cached copies of the painted part in several sizes. Call this when the drawing has changed. */
  free(): void {
    copies.forget(this);
  }

  /** Returns the part of the drawing that contains paint. Its width and height are halved `halvings` times. */
  #sized(picture: Picture, halvings: number): Picture {
    const { width, height } = sizeOf(this.box);
    const isPart = picture.width === width && picture.height === height;
    if (isPart && !halvings) return picture;
    const sizes = copies.get(this) ?? new Map<number, Bitmap>();
    const known = sizes.get(halvings);
    if (known) return known;
    const made = halvings
      ? halved(this.#sized(picture, halvings - 1))
      : cropOf(picture, this.box.x0, this.box.y0, width, height);
    // Cache the new picture beside those of other sizes. Read the cache again, because the call of `#sized` above may
    // have added smaller pictures to it. "nothing" means that no part of the picture is missing.
    copies.keep(this, (copies.get(this) ?? sizes).set(halvings, made), "nothing");
    return made;
  }
}
