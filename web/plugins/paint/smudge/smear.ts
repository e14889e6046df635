import { type Bitmap, discard } from "../../../core/bitmap";
import { around, type Box, union, wholeWithin } from "../../../core/box";
import type { Point } from "../../../core/geometry";
import { Region } from "../../../core/region";
import type { LiveStroke, PaintPiece } from "../../../layers/drawing/api";
import { keepAlpha } from "../../../layers/drawing/keep-alpha";
import { beyond, type Painting, pixelsOf, StrokeView } from "../../../layers/drawing/stroke-view";
import { type Cells, PixelBuffer, WetPaint } from "./wet";

/**
 * Smudging is strongest in the brush's centre, with a strength of 1. The strength falls to `INNER_PRESSURE` at the
 * distance `INNER_RADIUS` from the centre, and to 0 at the edge. The unit of distance is the brush's radius.
 */
const INNER_RADIUS = 0.55;
const INNER_PRESSURE = 0.65;
const pressureAt = (distance: number): number =>
  distance < INNER_RADIUS
    ? 1 - ((1 - INNER_PRESSURE) * distance) / INNER_RADIUS
    : Math.max(0, (INNER_PRESSURE * (1 - distance)) / (1 - INNER_RADIUS));

/**
 * Interpolates one channel between four neighbouring pixels. `at` is the index of the upper left value, and `row` the
 * number of values per row. `right` and `below` tell how far the point lies towards the next column and row, from 0
 * to 1.
 */
function sample(cells: Cells, at: number, row: number, right: number, below: number): number {
  const above = cells[at]! + (cells[at + 4]! - cells[at]!) * right;
  const under = cells[at + row]! + (cells[at + row + 4]! - cells[at + row]!) * right;
  return above + (under - above) * below;
}

const [sourcePixels, targetPixels] = [new PixelBuffer(), new PixelBuffer()];

/**
 * A stroke of the smudge tool, which drags paint along with the pointer. The layer's bitmap is changed only when the
 * stroke ends.
 */
export class SmudgeStroke implements Painting, LiveStroke {
  done = false;
  readonly touched = new Region();
  readonly #paint: WetPaint;
  readonly #view = new StrokeView(this);
  /** Area that the stroke has changed since the last call of `take`. */
  #fresh: Box | null = null;

  constructor(
    readonly target: Bitmap,
    readonly radius: number,
    /** The area that can be painted, in whole pixels. */
    readonly room: Box,
    readonly alphaLock = false,
  ) {
    this.#paint = new WetPaint(target);
  }

  /**
   * Moves paint from `from` to `to`, in a circle with the brush's radius, but not beyond the paintable area `room`.
   * Transparent pixels at `from` don't erase paint at `to`. Areas of a single colour don't change.
   */
  #step(from: Point, to: Point, strength: number): void {
    const box = wholeWithin(around(to.x, to.y, this.radius), this.room);
    if (!box) return;
    const [dx, dy] = [from.x - to.x, from.y - to.y];
    const [left, top] = [Math.floor(dx), Math.floor(dy)];
    const { x0, y0, x1, y1 } = box;
    const sourceBox = { x0: x0 + left, y0: y0 + top, x1: x1 + left + 1, y1: y1 + top + 1 };
    const source = this.#paint.read(sourceBox, sourcePixels);
    const target = this.#paint.read(box, targetPixels);
    const row = 4 * (x1 - x0 + 1);
    let at = 0;
    for (let y = y0; y < y1; y++) {
      let i = (y - y0) * row;
      const down = (y + 0.5 - to.y) ** 2;
      for (let x = x0; x < x1; x++, at += 4, i += 4) {
        const press = strength * pressureAt(Math.sqrt((x + 0.5 - to.x) ** 2 + down) / this.radius);
        const cover = press && sample(source, i + 3, row, dx - left, dy - top);
        if (!cover) continue;
        const was = target[at + 3]!;
        const fresh = (press * cover) / 255;
        const now = was + Math.max(0, cover - was) * press;
        const scale = now / (was + fresh * (255 - was));
        for (let k = 0; k < 3; k++) {
          const colour = sample(source, i + k, row, dx - left, dy - top);
          target[at + k] = (target[at + k]! * (1 - fresh) + colour * press) * scale;
        }
        target[at + 3] = now;
      }
    }
    this.#paint.write(box, target);
    this.touched.add(box);
    this.#view.changed(box);
    this.#fresh = union(this.#fresh, box);
  }

  touch(at: Point, strength: number): void {
    this.#step(at, at, strength);
  }

  /** Smudges from one pointer position to the next in short steps. */
  drag(from: Point, to: Point, strength: number): void {
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    const count = Math.max(1, Math.ceil(Math.hypot(dx, dy) / Math.max(1.2, this.radius * 0.28)));
    const places = Array.from({ length: count + 1 }, (_, i) => ({
      x: from.x + (dx * i) / count,
      y: from.y + (dy * i) / count,
    }));
    for (let i = 1; i <= count; i++) this.#step(places[i - 1]!, places[i]!, strength);
  }

  /**
   * Returns null, because the smudge tool adds no paint that could be drawn over the picture. It mixes the picture's
   * own pixels, which `result` computes.
   */
  strokeWithin(): null {
    return null;
  }

  result(part: Box): ImageData {
    const image = this.#paint.result(part);
    if (this.alphaLock) keepAlpha(image.data, pixelsOf(this.target, part).data);
    return image;
  }

  *pieces(): Generator<PaintPiece> {
    for (const part of this.touched.parts()) {
      const [before, after] = [pixelsOf(this.target, part), this.result(part)];
      yield { x: part.x0, y: part.y0, before, after };
      discard(before);
      discard(after);
    }
  }

  get bleed(): number {
    return beyond(this.target, this.touched.box);
  }

  take(): Box | null {
    const box = this.#fresh;
    this.#fresh = null;
    return box;
  }

  preview(ctx: CanvasRenderingContext2D, x: number, y: number): void {
    this.#view.draw(ctx, x, y);
  }

  release(): void {
    this.done = true;
    this.#view.release();
    this.#paint.release();
  }
}
