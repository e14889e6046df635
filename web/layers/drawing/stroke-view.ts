import { type Bitmap, discard, type Pen, penOf, settle } from "../../core/bitmap";
import { type Box, union, wholeWithin } from "../../core/box";
import { Region } from "../../core/region";
import { reusableSize, Spares, spares } from "../../core/spares";
import { shownOf } from "../../engine/renderer/part";

type Ctx = CanvasRenderingContext2D;

/** Paint for the canvas to mix. */
export interface Coat {
  opacity: number;
  mode: GlobalCompositeOperation;
  /** Puts it into an empty bitmap, which may be larger; false where there is none. */
  lay(pen: Pen): boolean;
}

/** A bitmap and the paint of a stroke that isn't in it yet. */
export interface Painting {
  readonly target: Bitmap;
  /** Where can be painted. */
  readonly room: Box;
  /** All that the stroke has touched. */
  readonly touched: Region;
  /** The paint alone in a part; null where only the result is right. */
  coat(part: Box): Coat | null;
  /** What the bitmap will hold in a part of it; the pixels are the caller's. */
  result(part: Box): ImageData;
}

/** The browser may draw these where it is quickest: they are only looked at, and can be made anew. */
const views = new Spares("stroke-views", (width, height) => new OffscreenCanvas(width, height));

/** Pictures are made smaller by steps of two: a piece that begins at such a place gives the same pixels. */
const GRID = 64;

const areaOf = ({ x0, y0, x1, y1 }: Box): number => (x1 - x0) * (y1 - y0);
const boundsOf = ({ width, height }: Bitmap): Box => ({ x0: 0, y0: 0, x1: width, y1: height });

export const pixelsOf = (bitmap: Bitmap, { x0, y0, x1, y1 }: Box): ImageData =>
  penOf(bitmap).getImageData(x0, y0, x1 - x0, y1 - y0);

/** How far the box reaches beyond the bitmap. */
export const beyond = ({ width, height }: Bitmap, box: Box | null): number =>
  box ? Math.max(0, -box.x0, -box.y0, box.x1 - width, box.y1 - height) : 0;

/** Which of a picture's pixels the canvas shows when their origin is drawn at (x, y); null: none. */
function seenOf(ctx: Ctx, extent: Box, x: number, y: number): Box | null {
  const { width, height } = shownOf(ctx);
  const back = ctx.getTransform().translate(x, y).inverse();
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ].map(([cx, cy]) => back.transformPoint({ x: cx!, y: cy! }));
  const xs = corners.map((point) => point.x / GRID);
  const ys = corners.map((point) => point.y / GRID);
  const seen = {
    x0: GRID * Math.floor(Math.min(...xs) - 0.5),
    y0: GRID * Math.floor(Math.min(...ys) - 0.5),
    x1: GRID * Math.ceil(Math.max(...xs) + 0.5),
    y1: GRID * Math.ceil(Math.max(...ys) + 0.5),
  };
  return wholeWithin(seen, extent, 0);
}

/** Shows a bitmap with a stroke in it. */
export class StrokeView {
  /** The whole picture, once a frame has shown much of it, and where it begins. */
  #whole: { canvas: Bitmap; at: Box } | null = null;
  /** Where that is no longer true. */
  readonly #stale = new Region();
  /** Changed since the last frame; undefined before the first. */
  #fresh: Box | null | undefined;

  constructor(readonly painting: Painting) {}

  changed(box: Box): void {
    if (this.#fresh !== undefined) this.#fresh = union(this.#fresh, box);
    if (this.#whole) this.#stale.add(box);
  }

  get #extent(): Box {
    const { target, room, touched } = this.painting;
    return union(wholeWithin(touched.box, room), boundsOf(target));
  }

  draw(ctx: Ctx, x: number, y: number): void {
    const extent = this.#extent;
    const seen = seenOf(ctx, extent, x, y);
    if (!seen) return;
    // Of a picture that changes all over, like that of a long straight line, there is nothing to keep.
    const isAnew = Boolean(this.#fresh) && 4 * areaOf(this.#fresh!) > areaOf(extent);
    this.#fresh = null;
    if (isAnew) this.release();
    if (!isAnew && 2 * areaOf(seen) > areaOf(extent)) this.#drawWhole(ctx, extent, x, y);
    else this.#drawPiece(ctx, seen, x, y);
  }

  /** The piece alone: what is seen of a large picture while somebody paints is small. */
  #drawPiece(ctx: Ctx, seen: Box, x: number, y: number): void {
    const { target, touched, room } = this.painting;
    const { x0, y0, x1, y1 } = seen;
    const [w, h] = [x1 - x0, y1 - y0];
    const pen = penOf(spares.lend(...reusableSize(w, h, target)));
    pen.rect(0, 0, w, h);
    pen.clip();
    pen.globalCompositeOperation = "copy";
    pen.drawImage(target, -x0, -y0);
    pen.globalCompositeOperation = "source-over";
    for (const part of touched.parts()) {
      const whole = wholeWithin(wholeWithin(part, room, 0), seen, 0);
      if (whole) this.#lay(pen, whole, whole.x0 - x0, whole.y0 - y0);
    }
    settle(pen.canvas);
    ctx.drawImage(pen.canvas, 0, 0, w, h, x + x0, y + y0, w, h);
    spares.giveBack(pen.canvas);
  }

  /**
   * The canvas mixes as the bitmap's own paint is mixed, but for the last digit of faint colours: to read pixels back
   * in each frame takes many times longer.
   */
  #lay(pen: Pen, part: Box, x: number, y: number): void {
    const { painting } = this;
    const coat = painting.coat(part);
    if (!coat) {
      this.#put(pen, part, x, y);
      return;
    }
    const [w, h] = [part.x1 - part.x0, part.y1 - part.y0];
    const own = penOf(spares.lend(...reusableSize(w, h, painting.target)));
    if (coat.lay(own)) {
      pen.globalAlpha = coat.opacity;
      pen.globalCompositeOperation = coat.mode;
      pen.drawImage(own.canvas, 0, 0, w, h, x, y, w, h);
      settle(pen.canvas);
    }
    spares.giveBack(own.canvas);
  }

  #put(pen: Pen, part: Box, x: number, y: number): void {
    const image = this.painting.result(part);
    pen.putImageData(image, x, y);
    discard(image);
  }

  #drawWhole(ctx: Ctx, extent: Box, x: number, y: number): void {
    const { canvas, at } = this.#wholeFor(extent);
    const pen = canvas.getContext("2d")!;
    for (const part of this.#stale.take().parts()) {
      const whole = wholeWithin(part, at, 0);
      if (whole) this.#put(pen, whole, whole.x0 - at.x0, whole.y0 - at.y0);
    }
    ctx.drawImage(canvas, x + at.x0, y + at.y0);
  }

  #wholeFor(extent: Box) {
    const { target, room, touched } = this.painting;
    const known = this.#whole;
    if (known && areaOf(union(known.at, extent)) === areaOf(known.at)) return known;
    this.release();
    const bounds = boundsOf(target);
    // Where the stroke leaves the bitmap, nobody knows how far it will go.
    const at = areaOf(extent) > areaOf(bounds) ? room : bounds;
    const canvas = views.lend(at.x1 - at.x0, at.y1 - at.y0);
    canvas.getContext("2d")!.drawImage(target, -at.x0, -at.y0);
    // A restart of the graphics process has emptied it.
    canvas.addEventListener("contextrestored", this.#forget);
    this.#whole = { canvas, at };
    this.#stale.take();
    this.#stale.addAll(touched);
    return this.#whole;
  }

  readonly #forget = (): void => {
    this.#whole = null;
  };

  release(): void {
    if (!this.#whole) return;
    const { canvas } = this.#whole;
    canvas.removeEventListener("contextrestored", this.#forget);
    views.giveBack(canvas);
    this.#whole = null;
  }
}
