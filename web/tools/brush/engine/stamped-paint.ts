import type { Bitmap, Pen } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import { util } from "../../../core/util";
import type { Dab } from "./dab";
import { boxAround, boxOfAll, CORNERED_REACH, type Paint, TILE_SIDE_PX, tilePixels } from "./paint";
import { type BrushParams, clamp } from "./params";
import { TiledPicture } from "./sheet";
import { tipFor } from "./tips";

/** Paints dabs of brush tips that are pictures. Each dab is a rotated and scaled copy of the picture. */
export class StampedPaint implements Paint {
  /** How far a dab extends from its centre, as a fraction of the dab's size. */
  readonly reach = CORNERED_REACH;
  readonly #tiles = new TiledPicture();
  #preview: { at: Box; drop(): void } | null = null;
  readonly #tipSidePx: number;
  readonly #colour: number;
  readonly #fill: string;
  #tip: Bitmap | null = null;

  constructor(
    readonly p: BrushParams,
    sizePx: number,
    readonly color: string,
  ) {
    this.#tipSidePx = clamp(Math.ceil(sizePx), 8, 512);
    const [r, g, b] = util.toRGBA(color);
    this.#colour = (b << 16) | (g << 8) | r;
    this.#fill = `rgb(${r} ${g} ${b})`;
  }

  get box(): Box | null {
    return this.#tiles.box;
  }

  /** Paints a dab. Nothing is painted while the picture of the brush tip is still loading. */
  stamp(dab: Dab): void {
    this.#tip ??= tipFor(this.p.tip.data ?? "", this.#tipSidePx, this.color);
    const tip = this.#tip;
    if (!tip) return;
    const { x, y, size, flat, angle, alpha } = dab;
    const k = size / this.#tipSidePx;
    const [cos, sin] = [Math.cos(angle) * k, Math.sin(angle) * k];
    this.#tiles.draw(boxAround(dab, this.reach), (pen, left, top) => {
      pen.setTransform(cos, sin, -sin * flat, cos * flat, x - left, y - top);
      pen.globalAlpha = alpha;
      pen.imageSmoothingQuality = k > 1 ? "high" : "medium";
      pen.drawImage(tip, -tip.width / 2, -tip.height / 2);
    });
  }

  addTail(dabs: readonly Dab[]): void {
    const at = boxOfAll(dabs, this.reach);
    if (!at) return;
    this.#preview = { at, drop: this.#tiles.keep(at) };
    for (const dab of dabs) this.stamp(dab);
  }

  dropTail(): Box | null {
    const tail = this.#preview;
    this.#preview = null;
    tail?.drop();
    return tail?.at ?? null;
  }

  clear(): void {
    this.#preview = null;
    this.#tiles.release();
  }

  ink(tile: Box): ImageData | null {
    const { image, colours } = tilePixels();
    if (!this.#tiles.read(tile, image)) return null;
    // Drawing many faint dabs makes the colour inexact, so the colour of every pixel is set again.
    const end = TILE_SIDE_PX * (tile.y1 - tile.y0);
    for (let i = 0; i < end; i++) colours[i] = (colours[i]! & 0xff000000) | this.#colour;
    return image;
  }

  lay(pen: Pen, tile: Box): boolean {
    if (!this.#tiles.copyTo(pen, tile)) return false;
    pen.globalCompositeOperation = "source-atop";
    pen.fillStyle = this.#fill;
    pen.fillRect(0, 0, tile.x1 - tile.x0, tile.y1 - tile.y0);
    return true;
  }

  release(): void {
    this.#tiles.release();
  }
}
