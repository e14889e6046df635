import { type Bitmap, discard, type Pen, penOf } from "../../../core/bitmap";
import { type Box, union, wholeWithin } from "../../../core/box";
import { Region } from "../../../core/region";
import type { PaintPiece } from "../../../layers/drawing/api";
import { keepAlpha } from "../../../layers/drawing/keep-alpha";
import {
  type BlendedPaint,
  beyond,
  type Painting,
  pixelsOf,
  StrokeView,
} from "../../../layers/drawing/stroke-view";
import type { Dab } from "./dab";
import type { MaskTip } from "./mask";
import { MaskPaint } from "./mask-paint";
import { mix } from "./mix";
import { boxAround, type Paint } from "./paint";
import { type BrushParams, compOp } from "./params";
import { coreOf, profileOf } from "./profile";
import { LowResolutionPaint } from "./sketch-paint";
import { StampedPaint } from "./stamped-paint";
import { roughen } from "./tips";

/**
 * Minimum width in pixels of a brush tip's soft edge. A narrower edge is drawn as a hard one, which stays smooth
 * where dabs overlap.
 */
const MIN_SOFT_EDGE_PX = 1.5;

const DOWNSCALE_FACTORS = [4, 2];
/**
 * While the user paints, strokes with a very soft edge are drawn smaller and then enlarged, which is faster. If the
 * edge of the small stroke is at least this many pixels wide, nobody sees the difference.
 */
const MIN_SMALL_EDGE_PX = 32;

let sharedPixels = new Uint8ClampedArray(0);

/**
 * Copies the image into shared memory, which the next call overwrites. Allocating memory for a long stroke would take
 * longer than painting it.
 */
function copyToSharedPixels({ data, width }: ImageData): ImageData {
  if (sharedPixels.length < data.length) sharedPixels = new Uint8ClampedArray(data.length);
  sharedPixels.set(data);
  return new ImageData(sharedPixels.subarray(0, data.length), width);
}

export interface PictureOptions {
  color: string;
  alphaLock: boolean;
  room?: Box;
  touch?(box: Box): void;
  paint?(box: Box, pieces: Iterable<PaintPiece>): void;
}

const softEdge = ({ hardness }: BrushParams, sizePx: number): number => ((1 - hardness / 100) * sizePx) / 2;

function tipOf(p: BrushParams, sizePx: number): MaskTip {
  const { hardness, core } = p;
  const square = p.tip.type === "square";
  const narrow = softEdge(p, sizePx) < MIN_SOFT_EDGE_PX;
  const hard = square || hardness >= 99.5 || (narrow && !core);
  return hard ? { square } : { square, soft: profileOf(hardness), core: core ? coreOf(core) : undefined };
}

function paintFor(room: Box, p: BrushParams, sizePx: number, color: string): Paint {
  if (p.tip.type === "image") return new StampedPaint(p, sizePx, color);
  return new MaskPaint(room, tipOf(p, sizePx), color);
}

/**
 * Returns an object that paints the stroke's preview at low resolution, or null if the difference would be visible.
 */
function lowResolutionPaint(room: Box, p: BrushParams, sizePx: number, color: string): Paint | null {
  const isEven = !p.taperIn && !p.taperOut && !p.jitterSize;
  const edge = (softEdge(p, sizePx) * p.roundness) / 100;
  const step = DOWNSCALE_FACTORS.find((pixels) => edge >= pixels * MIN_SMALL_EDGE_PX);
  if (p.tip.type !== "round" || !isEven || !step) return null;
  return new LowResolutionPaint(room, tipOf(p, sizePx), color, step);
}

/**
 * The picture of one stroke, separate from the bitmap. Dabs add up here, and the stroke's opacity is applied once to
 * the whole stroke. The preview is computed in the same way as the final result.
 */
export class StrokePicture implements Painting {
  /** The part of the bitmap that can be painted. */
  readonly room: Box;
  readonly touched = new Region();
  /** Paints the stroke at full resolution. */
  readonly #fullResolution: Paint;
  /** The object that paints at the moment: `#fullResolution` at full resolution, or `#sketch` at low resolution. */
  #paint: Paint;
  /**
   * Paints the previews of long lines at low resolution, which is faster. Null if the user would notice the low
   * resolution. Undefined until the first preview is painted.
   */
  #sketch: Paint | null | undefined;
  readonly #view = new StrokeView(this);
  /** Area of the stroke that has changed since the last call of `take`. */
  #fresh: Box | null = null;

  constructor(
    readonly target: Bitmap,
    readonly p: BrushParams,
    readonly sizePx: number,
    readonly options: PictureOptions,
  ) {
    this.room = options.room ?? { x0: 0, y0: 0, x1: target.width, y1: target.height };
    this.#fullResolution = this.#paint = paintFor(this.room, p, sizePx, options.color);
  }

  #touch(box: Box): void {
    this.touched.add(box);
    this.#changed(box);
  }

  #changed(box: Box): void {
    this.#view.changed(box);
    this.#fresh = union(this.#fresh, box);
  }

  readonly #boxOf = (dab: Dab): Box => boxAround(dab, this.#paint.reach);
  readonly #isOutside = (dab: Dab): boolean => !wholeWithin(this.#boxOf(dab), this.room, 0);

  stamp(dab: Dab): void {
    if (this.#isOutside(dab)) return;
    this.dropTail();
    this.#paint.stamp(dab);
    const box = this.#boxOf(dab);
    this.#touch(box);
    if (this.#paint === this.#fullResolution) this.options.touch?.(box);
  }

  /** Paints a preview of the stroke's next dabs. `dropTail` removes the preview again. */
  addTail(dabs: readonly Dab[]): void {
    const seen = dabs.filter((dab) => !this.#isOutside(dab));
    this.#paint.addTail(seen);
    for (const dab of seen) this.#touch(this.#boxOf(dab));
  }

  /** Removes the preview of the stroke's next dabs, which `addTail` has painted. Returns true if there was one. */
  dropTail(): boolean {
    const box = this.#paint.dropTail();
    if (box) this.#changed(box);
    return box !== null;
  }

  /**
   * Removes everything that was painted, so that the stroke can be painted again. `roughly`: the stroke may then be
   * painted at low resolution, for a preview that is visible only for a moment.
   */
  clear(roughly = false): void {
    this.dropTail();
    const touched = this.touched.take();
    this.#paint.clear(touched);
    for (const part of touched.parts()) this.#changed(part);
    this.#paint = (roughly && this.#lowResolution) || this.#fullResolution;
  }

  get #lowResolution(): Paint | null {
    if (this.#sketch === undefined)
      this.#sketch = lowResolutionPaint(this.room, this.p, this.sizePx, this.options.color);
    return this.#sketch;
  }

  get #isLocked(): boolean {
    return this.options.alphaLock && this.p.blend !== "erase";
  }

  #ink(part: Box): ImageData | null {
    const ink = this.#paint.ink(part);
    if (ink && this.p.grain > 0) roughen(ink, part, this.p);
    return ink;
  }

  strokeWithin(part: Box): BlendedPaint | null {
    const { opacity, blend } = this.p;
    if (this.#isLocked) return null;
    return { opacity: opacity / 100, mode: compOp(blend), draw: (pen) => this.#layInk(pen, part) };
  }

  #layInk(pen: Pen, part: Box): boolean {
    if (this.#paint.lay && !this.p.grain) return this.#paint.lay(pen, part);
    const ink = this.#ink(part);
    if (ink) pen.putImageData(ink, 0, 0, 0, 0, part.x1 - part.x0, part.y1 - part.y0);
    return ink !== null;
  }

  /** Mixes the stroke into the given pixels of the bitmap. Returns false if nothing changes. */
  #mixInto(image: ImageData, part: Box): boolean {
    const { p } = this;
    const ink = this.#ink(part);
    if (!ink) return false;
    const before = this.#isLocked ? image.data.slice() : null;
    mix(image, ink, p.opacity / 100, p.blend);
    if (before) keepAlpha(image.data, before);
    return true;
  }

  result(part: Box): ImageData {
    const image = pixelsOf(this.target, part);
    this.#mixInto(image, part);
    return image;
  }

  *#pieces(): Generator<PaintPiece> {
    for (const part of this.touched.parts()) {
      const whole = wholeWithin(part, this.room, 0);
      if (!whole) continue;
      const before = pixelsOf(this.target, whole);
      const after = copyToSharedPixels(before);
      if (this.#mixInto(after, whole)) yield { x: whole.x0, y: whole.y0, before, after };
      discard(before);
    }
  }

  /** How far the painted stroke extends beyond the bitmap, in pixels. */
  get bleed(): number {
    return beyond(this.target, wholeWithin(this.touched.box, this.room));
  }

  /** Returns the area of the stroke that has changed since the last call, or null. */
  take(): Box | null {
    const box = wholeWithin(this.#fresh, this.room);
    this.#fresh = null;
    return box;
  }

  preview(ctx: CanvasRenderingContext2D, x: number, y: number): void {
    this.#view.draw(ctx, x, y);
  }

  /** Draws the finished stroke into the bitmap and returns the changed area. */
  commit(): Box | null {
    const box = wholeWithin(this.#paint.box, this.room);
    const { paint } = this.options;
    if (box && paint) paint(box, this.#pieces());
    else if (box) for (const { x, y, after } of this.#pieces()) penOf(this.target).putImageData(after, x, y);
    this.release();
    return box;
  }

  release(): void {
    this.#paint.release(this.touched);
    this.#view.release();
  }
}
