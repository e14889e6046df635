import { type Bitmap, penOf } from "../../../core/bitmap";
import { type Box, union, wholePixels } from "../../../core/box";
import { Region } from "../../../core/region";
import { roomFor, Spares } from "../../../core/spares";
import { keepAlpha } from "../../../layers/drawing/keep-alpha";
import type { Dab } from "./dab";
import { MaskPaint } from "./mask-paint";
import { mix } from "./mix";
import { type Paint, reachOf } from "./paint";
import type { BrushParams } from "./params";
import { coreOf, profileOf } from "./profile";
import { StampedPaint } from "./stamped-paint";
import { roughen } from "./tips";

/** The browser may draw these where it is quickest: they are only looked at, and can be made anew. */
const views = new Spares((width, height) => new OffscreenCanvas(width, height));

/** A soft edge narrower than this many pixels is drawn as a hard one, which stays smooth where dabs add up. */
const NARROW = 1.5;

/** Pictures are made smaller by steps of two: a piece that begins at such a place gives the same pixels. */
const GRID = 64;

/** Where the canvas shows a picture whose corner is drawn at (x, y), in its pixels. */
function seenOf(ctx: CanvasRenderingContext2D, { width, height }: Bitmap, x: number, y: number): Box | null {
  const { canvas } = ctx;
  const back = ctx.getTransform().translate(x, y).inverse();
  const corners = [
    [0, 0],
    [canvas.width, 0],
    [0, canvas.height],
    [canvas.width, canvas.height],
  ].map(([cx, cy]) => back.transformPoint({ x: cx!, y: cy! }));
  const xs = corners.map((point) => point.x / GRID);
  const ys = corners.map((point) => point.y / GRID);
  const [x0, y0, x1, y1] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  if (![x0, y0, x1, y1].every(Number.isFinite)) return null;
  return {
    x0: Math.max(0, GRID * Math.floor(x0 - 0.5)),
    y0: Math.max(0, GRID * Math.floor(y0 - 0.5)),
    x1: Math.min(width, GRID * Math.ceil(x1 + 0.5)),
    y1: Math.min(height, GRID * Math.ceil(y1 + 0.5)),
  };
}

/** To draw a picture smaller, browsers first prepare all of it, and this one is another in each frame. */
function drawSeen(ctx: CanvasRenderingContext2D, picture: Bitmap, x: number, y: number): void {
  const seen = seenOf(ctx, picture, x, y);
  const [w, h] = seen ? [seen.x1 - seen.x0, seen.y1 - seen.y0] : [picture.width, picture.height];
  if (!seen || 2 * w * h > picture.width * picture.height) {
    ctx.drawImage(picture, x, y);
    return;
  }
  if (w <= 0 || h <= 0) return;
  const { x0, y0 } = seen;
  const piece = views.lend(roomFor(w), roomFor(h));
  piece.getContext("2d")!.drawImage(picture, x0, y0, w, h, 0, 0, w, h);
  ctx.drawImage(piece, 0, 0, w, h, x + x0, y + y0, w, h);
  views.giveBack(piece);
}

const pixelsOf = (bitmap: Bitmap, { x0, y0, x1, y1 }: Box): ImageData =>
  penOf(bitmap).getImageData(x0, y0, x1 - x0, y1 - y0);

export interface PictureOptions {
  color: string;
  alphaLock: boolean;
  before?(box: Box): void;
}

function paintFor(target: Bitmap, p: BrushParams, sizePx: number, color: string): Paint {
  const { hardness, core } = p;
  const square = p.tip.type === "square";
  const narrow = ((1 - hardness / 100) * sizePx) / 2 < NARROW;
  const hard = square || hardness >= 99.5 || (narrow && !core);
  if (p.tip.type === "image") return new StampedPaint(p, sizePx, color);
  const soft = hard ? {} : { soft: profileOf(hardness), core: core ? coreOf(core) : undefined };
  return new MaskPaint(target, { square, ...soft }, color);
}

/**
 * The paint of one stroke beside the bitmap that it belongs to. Overlapping dabs add up here; the whole then gets
 * the stroke's opacity once. What the preview shows is made the way the bitmap will be.
 */
export class StrokePicture {
  readonly #paint: Paint;
  /** What has paint; what has changed since the view was made; all that the view has been changed in. */
  readonly #painted = new Region();
  readonly #dirty = new Region();
  readonly #shown = new Region();
  /** Changed in the view since the last `take`. */
  #fresh: Box | null = null;
  /** The bitmap with the stroke in it. */
  #view: Bitmap | null = null;

  constructor(
    readonly target: Bitmap,
    readonly p: BrushParams,
    sizePx: number,
    readonly options: PictureOptions,
  ) {
    this.#paint = paintFor(target, p, sizePx, options.color);
  }

  /** Everything painted since the last `clear`. */
  get box(): Box | null {
    return this.#paint.box;
  }

  #isOutside(dab: Dab): boolean {
    const { x0, y0, x1, y1 } = reachOf(dab);
    return x1 < 0 || y1 < 0 || x0 > this.target.width || y0 > this.target.height;
  }

  stamp(dab: Dab): void {
    if (this.#isOutside(dab)) return;
    this.dropTail();
    this.#paint.stamp(dab);
    this.#painted.add(reachOf(dab));
    this.#dirty.add(reachOf(dab));
  }

  /** Where the stroke will go; only for the eye. */
  addTail(dabs: readonly Dab[]): void {
    const seen = dabs.filter((dab) => !this.#isOutside(dab));
    this.#paint.addTail(seen);
    for (const dab of seen) this.#dirty.add(reachOf(dab));
  }

  /** True when there was one. */
  dropTail(): boolean {
    const box = this.#paint.dropTail();
    this.#dirty.add(box);
    return box !== null;
  }

  /** Takes all paint away, for drawing the stroke anew. */
  clear(): void {
    this.dropTail();
    this.#paint.clear();
    this.#dirty.addAll(this.#painted.take());
  }

  /** What the bitmap will hold in a part of it; null where the stroke changes nothing. */
  #result(part: Box): ImageData | null {
    const { p, target, options } = this;
    const ink = this.#paint.ink(part);
    if (!ink) return null;
    if (p.grain > 0) roughen(ink, part, p);
    const image = pixelsOf(target, part);
    mix(image, ink, p.opacity / 100, p.blend);
    if (options.alphaLock && p.blend !== "erase") keepAlpha(image.data, pixelsOf(target, part).data);
    return image;
  }

  #newView(): Bitmap {
    const { width, height } = this.target;
    const view = views.lend(width, height);
    const pen = view.getContext("2d")!;
    pen.globalCompositeOperation = "copy";
    pen.drawImage(this.target, 0, 0);
    pen.globalCompositeOperation = "source-over";
    // A restart of the graphics process has emptied it.
    view.addEventListener("contextrestored", this.#forgetView);
    return view;
  }

  readonly #forgetView = (): void => {
    this.#view = null;
    this.#dirty.addAll(this.#shown.take());
  };

  /** Whole pixels of the bitmap. */
  *#wholeParts(region: Region): Generator<Box> {
    const { width, height } = this.target;
    for (const part of region.parts()) {
      const whole = wholePixels(part, width, height, 0);
      if (whole) yield whole;
    }
  }

  /** Brings the view up to date where something has changed. */
  refresh(): void {
    if (!this.#dirty.box) return;
    const dirty = this.#dirty.take();
    for (const part of this.#wholeParts(dirty)) {
      this.#view ??= this.#newView();
      const pixels = this.#result(part) ?? pixelsOf(this.target, part);
      this.#view.getContext("2d")!.putImageData(pixels, part.x0, part.y0);
      this.#shown.add(part);
      this.#fresh = union(this.#fresh, part);
    }
  }

  take(): Box | null {
    const box = this.#fresh;
    this.#fresh = null;
    return box;
  }

  preview(ctx: CanvasRenderingContext2D, x: number, y: number): void {
    this.refresh();
    drawSeen(ctx, this.#view ?? this.target, x, y);
  }

  /** Puts the paint into the bitmap; the box that has changed. */
  commit(): Box | null {
    const box = wholePixels(this.box, this.target.width, this.target.height);
    if (box) {
      this.options.before?.(box);
      for (const part of this.#wholeParts(this.#painted)) {
        const result = this.#result(part);
        if (result) penOf(this.target).putImageData(result, part.x0, part.y0);
      }
    }
    this.release();
    return box;
  }

  release(): void {
    this.#paint.release();
    if (!this.#view) return;
    this.#view.removeEventListener("contextrestored", this.#forgetView);
    views.giveBack(this.#view);
    this.#view = null;
  }
}
