import { type Bitmap, cropOf, newBitmap, penOf, settle } from "../../core/bitmap";
import { type Box, wholePixels } from "../../core/box";
import { canvasBytes, memoryHolders } from "../../core/memory";

/** Smooth edges need clear pixels beside them. */
const RIM = 2;
/** The largest reduction. Edges lie on its multiples: reduced, a part has the same pixels as the whole bitmap would. */
const MOST_REDUCED = 16;
/** A part that takes more of the bitmap is not worth a bitmap of its own. */
const WORTH = 0.7;

const MOST_BYTES = 1 << 27;
/** What was drawn so many milliseconds ago will be drawn again. */
const RECENT = 3000;

/** Those that hold bitmaps of their own, by their last use, the oldest first. */
const holding = new Set<Part>();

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

/** What has to be drawn of a bitmap, in the sizes in which it is seen. */
export class Part {
  readonly box: Box;
  readonly #isWhole: boolean;
  /** Each half as large as the one before. */
  #sizes: Bitmap[] = [];
  #used = 0;

  constructor({ width, height }: Bitmap, painted: Box) {
    const { x0, y0, x1, y1 } = wholePixels(painted, width, height, RIM)!;
    const down = (side: number) => Math.floor(side / MOST_REDUCED) * MOST_REDUCED;
    const up = (side: number, end: number) => Math.min(end, Math.ceil(side / MOST_REDUCED) * MOST_REDUCED);
    const box = { x0: down(x0), y0: down(y0), x1: up(x1, width), y1: up(y1, height) };
    this.#isWhole = canvasBytes(sizeOf(box)) > WORTH * canvasBytes({ width, height });
    this.box = this.#isWhole ? { x0: 0, y0: 0, x1: width, y1: height } : box;
  }

  /** Draws the part of the bitmap, whose corner lies at (x, y). */
  draw(ctx: CanvasRenderingContext2D, bitmap: Bitmap, x: number, y: number): void {
    const { a, b, c, d } = ctx.getTransform();
    const seen = Math.max(Math.hypot(a, b), Math.hypot(c, d));
    // Rounded down: what is made larger again gets blurred.
    const halvings = Math.max(0, Math.min(Math.log2(MOST_REDUCED), Math.floor(Math.log2(1 / seen))));
    const picture = halvings || !this.#isWhole ? this.#sized(bitmap, halvings) : bitmap;
    const { width, height } = picture;
    const pixel = 2 ** halvings;
    ctx.drawImage(picture, x + this.box.x0, y + this.box.y0, width * pixel, height * pixel);
  }

  get bytes(): number {
    return this.#sizes.reduce((sum, one) => sum + canvasBytes(one), 0);
  }

  free(): void {
    this.#sizes = [];
    holding.delete(this);
  }

  /** A whole bitmap only needs copies that are smaller. */
  #sized(bitmap: Bitmap, halvings: number): Bitmap {
    this.#used = performance.now();
    holding.delete(this);
    holding.add(this);
    const at = halvings - (this.#isWhole ? 1 : 0);
    if (this.#sizes[at]) return this.#sizes[at];
    const { x0, y0 } = this.box;
    const { width, height } = sizeOf(this.box);
    this.#sizes[0] ??= this.#isWhole ? halved(bitmap) : cropOf(bitmap, x0, y0, width, height);
    while (this.#sizes.length <= at) this.#sizes.push(halved(this.#sizes.at(-1)!));
    makeRoom();
    return this.#sizes[at]!;
  }

  isRecent(now: number): boolean {
    return now - this.#used < RECENT;
  }
}

const bytesHeld = () => [...holding].reduce((sum, part) => sum + part.bytes, 0);

function makeRoom(): void {
  const now = performance.now();
  let bytes = bytesHeld();
  for (const part of holding) {
    if (bytes <= MOST_BYTES || part.isRecent(now)) return;
    bytes -= part.bytes;
    part.free();
  }
}

memoryHolders.add({
  id: "drawn-parts",
  kind: "drawing",
  bytes: bytesHeld,
  free() {
    for (const part of holding) part.free();
  },
});
