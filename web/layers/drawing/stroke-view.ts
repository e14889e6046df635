import { type Bitmap, discard, type Pen, penOf, settle } from "../../core/bitmap";
import { type Box, union, wholeWithin } from "../../core/box";
import { Region } from "../../core/region";
import { reusableSize, Spares, spares } from "../../core/spares";
import { shownOf } from "../../engine/renderer/part";

type Ctx = CanvasRenderingContext2D;

/** A stroke that isn't painted into the bitmap yet. To show it, the browser blends it with the bitmap. */
export interface BlendedPaint {
  opacity: number;
  mode: GlobalCompositeOperation;
  /**
   * Draws the stroke alone on the empty canvas of the drawing context `pen`. Returns false if there is nothing to
   * draw.
   */
  draw(pen: Pen): boolean;
}

/** A bitmap, and a stroke that isn't painted into the bitmap yet. */
export interface Painting {
  readonly target: Bitmap;
  /** Area in which the stroke can paint. */
  readonly room: Box;
  /** Areas that the stroke has touched. */
  readonly touched: Region;
  /**
   * Returns the stroke inside `part`, so that the browser can draw it over the bitmap. Returns null if this would
   * look wrong because the layer's transparent pixels are locked; use `result` then.
   */
  strokeWithin(part: Box): BlendedPaint | null;
  /**
   * Returns the pixels inside `part` as they will be when the stroke is painted into the bitmap. The caller may
   * change them.
   */
  result(part: Box): ImageData;
}

/**
 * Bitmaps that are only displayed, never saved. The browser may keep them on the graphics card and lose them, since
 * they can be drawn again at any time.
 */
const views = new Spares("stroke-views", (width, height) => new OffscreenCanvas(width, height));

/**
 * When only a part of a picture is drawn, the part begins at a multiple of this many pixels. To draw a picture
 * smaller, the browser repeatedly merges neighbouring pixels. Because of this constant, it merges the same pixels in
 * the part as in the whole picture, so both look exactly the same.
 */
const PIECE_GRID = 64;

const areaOf = ({ x0, y0, x1, y1 }: Box): number => (x1 - x0) * (y1 - y0);
const boundsOf = ({ width, height }: Bitmap): Box => ({ x0: 0, y0: 0, x1: width, y1: height });

export const pixelsOf = (bitmap: Bitmap, { x0, y0, x1, y1 }: Box): ImageData =>
  penOf(bitmap).getImageData(x0, y0, x1 - x0, y1 - y0);

/** Returns how many pixels the box extends beyond the bitmap. */
export const beyond = ({ width, height }: Bitmap, box: Box | null): number =>
  box ? Math.max(0, -box.x0, -box.y0, box.x1 - width, box.y1 - height) : 0;

/**
 * Returns the part of a picture that is visible on the canvas, if the picture's origin is drawn at (x, y); null if
 * nothing is visible.
 */
function visiblePart(ctx: Ctx, extent: Box, x: number, y: number): Box | null {
  const { width, height } = shownOf(ctx);
  const back = ctx.getTransform().translate(x, y).inverse();
  const corners = [
    [0, 0],
    [width, 0],
    [0, height],
    [width, height],
  ].map(([cx, cy]) => back.transformPoint({ x: cx!, y: cy! }));
  const xs = corners.map((point) => point.x / PIECE_GRID);
  const ys = corners.map((point) => point.y / PIECE_GRID);
  const seen = {
    x0: PIECE_GRID * Math.floor(Math.min(...xs) - 0.5),
    y0: PIECE_GRID * Math.floor(Math.min(...ys) - 0.5),
    x1: PIECE_GRID * Math.ceil(Math.max(...xs) + 0.5),
    y1: PIECE_GRID * Math.ceil(Math.max(...ys) + 0.5),
  };
  return wholeWithin(seen, extent, 0);
}

/** Shows a bitmap together with an unfinished stroke. */
export class StrokeView {
  /**
   * Cached picture of the bitmap with the unfinished stroke, used while more than half of the picture is visible.
   * `at`: the area that the cached picture covers, in pixels of the bitmap.
   */
  #whole: { canvas: Bitmap; at: Box } | null = null;
  /** Areas in which the cached picture is outdated. */
  readonly #stale = new Region();
  /**
   * Box around the pixels that have changed since the last frame; null if none have changed, undefined before the
   * first frame.
   */
  #changedBox: Box | null | undefined;

  constructor(readonly painting: Painting) {}

  changed(box: Box): void {
    if (this.#changedBox !== undefined) this.#changedBox = union(this.#changedBox, box);
    if (this.#whole) this.#stale.add(box);
  }

  get #extent(): Box {
    const { target, room, touched } = this.painting;
    return union(wholeWithin(touched.box, room), boundsOf(target));
  }

  draw(ctx: Ctx, x: number, y: number): void {
    const extent = this.#extent;
    const seen = visiblePart(ctx, extent, x, y);
    if (!seen) return;
    // Delete the cached picture if large parts of it have changed since the last frame, as when the user drags the
    // end of a long line. It would be outdated in each frame.
    const isMostlyChanged = Boolean(this.#changedBox) && 4 * areaOf(this.#changedBox!) > areaOf(extent);
    this.#changedBox = null;
    if (isMostlyChanged) this.release();
    if (!isMostlyChanged && 2 * areaOf(seen) > areaOf(extent)) this.#drawWhole(ctx, extent, x, y);
    else this.#drawPiece(ctx, seen, x, y);
  }

  /**
   * Draws the picture with the unfinished stroke, but only the part `seen`, which is visible. While the user paints on
   * a large picture, this part is often small.
   */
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
      if (whole) this.#drawStroke(pen, whole, whole.x0 - x0, whole.y0 - y0);
    }
    settle(pen.canvas);
    ctx.drawImage(pen.canvas, 0, 0, w, h, x + x0, y + y0, w, h);
    spares.giveBack(pen.canvas);
  }

  /**
   * Draws the unfinished stroke over the picture. `strokeWithin` returns the stroke without the picture, and the canvas
   * blends both. Faint colours may then differ slightly from the final pixels, but calculating the final pixels for
   * each frame would take many times longer.
   */
  #drawStroke(pen: Pen, part: Box, x: number, y: number): void {
    const { painting } = this;
    const strokeAlone = painting.strokeWithin(part);
    if (!strokeAlone) {
      this.#drawFinalPixels(pen, part, x, y);
      return;
    }
    const [w, h] = [part.x1 - part.x0, part.y1 - part.y0];
    const own = penOf(spares.lend(...reusableSize(w, h, painting.target)));
    if (strokeAlone.draw(own)) {
      pen.globalAlpha = strokeAlone.opacity;
      pen.globalCompositeOperation = strokeAlone.mode;
      pen.drawImage(own.canvas, 0, 0, w, h, x, y, w, h);
      settle(pen.canvas);
    }
    spares.giveBack(own.canvas);
  }

  #drawFinalPixels(pen: Pen, part: Box, x: number, y: number): void {
    const image = this.painting.result(part);
    pen.putImageData(image, x, y);
    discard(image);
  }

  #drawWhole(ctx: Ctx, extent: Box, x: number, y: number): void {
    const { canvas, at } = this.#wholeFor(extent);
    const pen = canvas.getContext("2d")!;
    for (const part of this.#stale.take().parts()) {
      const whole = wholeWithin(part, at, 0);
      if (whole) this.#drawFinalPixels(pen, whole, whole.x0 - at.x0, whole.y0 - at.y0);
    }
    ctx.drawImage(canvas, x + at.x0, y + at.y0);
  }

  #wholeFor(shownBox: Box) {
    const { target, room, touched } = this.painting;
    const known = this.#whole;
    if (known && areaOf(union(known.at, shownBox)) === areaOf(known.at)) return known;
    this.release();
    const bitmapBox = boundsOf(target);
    // The cached picture (`#whole`) shows the bitmap with the stroke. If the stroke extends beyond the bitmap, make the
    // cached picture large enough for everything that the stroke may still reach (`room`). Otherwise it would be
    // replaced again and again during the stroke.
    const cachedBox = areaOf(shownBox) > areaOf(bitmapBox) ? room : bitmapBox;
    const canvas = views.lend(cachedBox.x1 - cachedBox.x0, cachedBox.y1 - cachedBox.y0);
    canvas.getContext("2d")!.drawImage(target, -cachedBox.x0, -cachedBox.y0);
    // If the browser's graphics process restarts, the canvas becomes empty. `#forget` then discards the canvas, so
    // that the next frame creates a new one.
    canvas.addEventListener("contextrestored", this.#forget);
    this.#whole = { canvas, at: cachedBox };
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
