import type { Pen } from "../../../core/bitmap";
import { type Box, union, wholePixels } from "../../../core/box";
import { util } from "../../../core/util";
import type { Dab } from "./dab";
import { Mask, type MaskTip } from "./mask";
import { type Paint, reachOf, reachOfAll, TILE } from "./paint";

/** The last mask that nobody needs any more, all empty: most strokes follow one on the same bitmap. */
let spare: WeakRef<Uint16Array<ArrayBuffer>> | undefined;

function emptyCover(length: number): Uint16Array<ArrayBuffer> {
  const kept = spare?.deref();
  spare = undefined;
  return kept?.length === length ? kept : new Uint16Array(length);
}

let pixels: { image: ImageData; all: Uint32Array } | undefined;

function tilePixels() {
  if (!pixels) {
    const image = new ImageData(TILE, TILE);
    pixels = { image, all: new Uint32Array(image.data.buffer) };
  }
  return pixels;
}

/** Round and square tips of one colour. */
export class MaskPaint implements Paint {
  box: Box | null = null;
  readonly #mask: Mask;
  readonly #colour: number;
  /** What the tail has covered, row by row, and the box without it. */
  #under: { at: Box; rows: Uint16Array[]; box: Box | null } | null = null;

  constructor({ width, height }: { width: number; height: number }, tip: MaskTip, color: string) {
    this.#mask = new Mask(width, height, tip, emptyCover(width * height));
    const [r, g, b] = util.toRGBA(color);
    this.#colour = (b << 16) | (g << 8) | r;
  }

  #whole(box: Box | null): Box | null {
    return wholePixels(box, this.#mask.width, this.#mask.height);
  }

  /** The part of each of the mask's rows that lies in the box. */
  *#rows({ x0, y0, x1, y1 }: Box): Generator<Uint16Array> {
    const { width, cover } = this.#mask;
    for (let y = y0; y < y1; y++) yield cover.subarray(y * width + x0, y * width + x1);
  }

  stamp(dab: Dab): void {
    this.box = union(this.box, reachOf(dab));
    this.#mask.stamp(dab);
  }

  addTail(dabs: readonly Dab[]): void {
    const at = this.#whole(reachOfAll(dabs));
    if (!at) return;
    this.#under = { at, rows: Array.from(this.#rows(at), (row) => row.slice()), box: this.box };
    for (const dab of dabs) this.stamp(dab);
  }

  dropTail(): Box | null {
    const under = this.#under;
    if (!under) return null;
    for (const [i, row] of [...this.#rows(under.at)].entries()) row.set(under.rows[i]!);
    this.box = under.box;
    this.#under = null;
    return under.at;
  }

  clear(): Box | null {
    const { box } = this;
    const all = this.#whole(box);
    if (all) for (const row of this.#rows(all)) row.fill(0);
    this.box = this.#under = null;
    return box;
  }

  drawTo(pen: Pen, { x0, y0, x1, y1 }: Box): void {
    const { image, all } = tilePixels();
    const colour = this.#colour;
    let start = 0;
    for (const row of this.#rows({ x0, y0, x1, y1 })) {
      for (let i = 0; i < row.length; i++) {
        const cover = row[i]!;
        all[start + i] = cover && (((cover + 128) / 257) << 24) | colour;
      }
      start += TILE;
    }
    pen.putImageData(image, 0, 0, 0, 0, x1 - x0, y1 - y0);
  }

  release(): void {
    this.clear();
    spare = new WeakRef(this.#mask.cover as Uint16Array<ArrayBuffer>);
  }
}
