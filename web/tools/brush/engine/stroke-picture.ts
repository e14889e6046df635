import { type Bitmap, type Pen, penOf, settle } from "../../../core/bitmap";
import { type Box, union, wholePixels } from "../../../core/box";
import { Region } from "../../../core/region";
import { roomFor, Spares, spares } from "../../../core/spares";
import { keepAlpha } from "../../../layers/drawing/keep-alpha";
import type { Dab } from "./dab";
import { MaskPaint } from "./mask-paint";
import { type Paint, reachOf, TILE } from "./paint";
import { type BrushParams, compOp } from "./params";
import { coreOf, profileOf } from "./profile";
import { StampedPaint } from "./stamped-paint";
import { grainPattern } from "./tips";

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

export interface PictureOptions {
  color: string;
  alphaLock: boolean;
  before?(box: Box): void;
}

function* tilesOf({ x0, y0, x1, y1 }: Box): Generator<Box> {
  for (let y = y0; y < y1; y += TILE) {
    for (let x = x0; x < x1; x += TILE) {
      yield { x0: x, y0: y, x1: Math.min(x1, x + TILE), y1: Math.min(y1, y + TILE) };
    }
  }
}

/** Draws on an empty bitmap from the spares, and only where the tile needs it. */
function penFor({ x0, y0, x1, y1 }: Box): Pen {
  const pen = penOf(spares.lend(TILE, TILE));
  pen.beginPath();
  pen.rect(0, 0, x1 - x0, y1 - y0);
  pen.clip();
  return pen;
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

  /** The paint inside a tile, with the paper's grain, in a bitmap that goes back to the spares. */
  #ink(tile: Box): Bitmap {
    const pen = penFor(tile);
    this.#paint.drawTo(pen, tile);
    if (this.p.grain > 0) {
      // The grain belongs to the paper: it lies still under all strokes.
      pen.globalCompositeOperation = "destination-in";
      pen.fillStyle = grainPattern(pen, this.p);
      pen.translate(-tile.x0, -tile.y0);
      pen.fillRect(tile.x0, tile.y0, TILE, TILE);
    }
    return pen.canvas;
  }

  /** Puts the paint of a tile on what is there, the tile's corner at (x, y). */
  #lay(pen: Pen, tile: Box, x: number, y: number): void {
    const ink = this.#ink(tile);
    const [w, h] = [tile.x1 - tile.x0, tile.y1 - tile.y0];
    pen.globalAlpha = this.p.opacity / 100;
    pen.globalCompositeOperation = compOp(this.p.blend);
    pen.drawImage(ink, 0, 0, w, h, x, y, w, h);
    settle(pen.canvas);
    spares.giveBack(ink);
  }

  /** The bitmap's pixels inside a tile as they will be, in a bitmap that goes back to the spares. */
  #result(tile: Box): Bitmap {
    const { p, target, options } = this;
    const { x0, y0 } = tile;
    const pen = penFor(tile);
    pen.drawImage(target, -x0, -y0);
    this.#lay(pen, tile, 0, 0);
    if (options.alphaLock && p.blend !== "erase") {
      const [w, h] = [tile.x1 - x0, tile.y1 - y0];
      const image = pen.getImageData(0, 0, w, h);
      keepAlpha(image.data, penOf(target).getImageData(x0, y0, w, h).data);
      pen.putImageData(image, 0, 0);
    }
    return pen.canvas;
  }

  #put(on: Bitmap, box: Box): void {
    const pen = on.getContext("2d")!;
    pen.save();
    pen.resetTransform();
    pen.globalAlpha = 1;
    pen.globalCompositeOperation = "source-over";
    for (const tile of tilesOf(box)) {
      const result = this.#result(tile);
      const { x0, y0 } = tile;
      const [w, h] = [tile.x1 - x0, tile.y1 - y0];
      pen.clearRect(x0, y0, w, h);
      pen.drawImage(result, 0, 0, w, h, x0, y0, w, h);
      spares.giveBack(result);
    }
    pen.restore();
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
      this.#put(this.#view, part);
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

  /** Puts the paint into the bitmap, which is not read for it; the box that has changed. */
  commit(): Box | null {
    const box = wholePixels(this.box, this.target.width, this.target.height);
    if (box) {
      this.options.before?.(box);
      const pen = penOf(this.target);
      pen.save();
      pen.resetTransform();
      pen.beginPath();
      pen.rect(box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0);
      pen.clip();
      for (const part of this.#wholeParts(this.#painted)) this.#lay(pen, part, part.x0, part.y0);
      pen.restore();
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
