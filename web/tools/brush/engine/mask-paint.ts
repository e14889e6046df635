import { type Box, union, wholeWithin } from "../../../core/box";
import type { Region } from "../../../core/region";
import { util } from "../../../core/util";
import type { Dab } from "./dab";
import { Mask, type MaskTip } from "./mask";
import {
  boxAround,
  boxOfAll,
  CORNERED_REACH,
  type Paint,
  ROUND_REACH,
  TILE_SIDE_PX,
  tilePixels,
} from "./paint";

/**
 * Memory of the last mask that was discarded, filled with zeros. The next stroke on the same bitmap reuses this
 * memory.
 */
let spareCover: WeakRef<Uint16Array<ArrayBuffer>> | undefined;

function emptyCover(length: number): Uint16Array<ArrayBuffer> {
  const kept = spareCover?.deref();
  spareCover = undefined;
  return kept?.length === length ? kept : new Uint16Array(length);
}

const mixed = (colour: number, white: number): number => {
  let out = 0;
  for (let shift = 0; shift < 24; shift += 8) {
    const part = (colour >> shift) & 255;
    out |= Math.round(part + ((255 - part) * white) / 255) << shift;
  }
  return out;
};

type Numbers = Uint16Array | Uint8Array;

function keepRows(rows: Iterable<Numbers>, into: Numbers): void {
  let at = 0;
  for (const row of rows) {
    into.set(row, at);
    at += row.length;
  }
}

function putRows(rows: Iterable<Numbers>, kept: Numbers): void {
  let at = 0;
  for (const row of rows) row.set(kept.subarray(at, (at += row.length)));
}

/** Paints dabs of round and square brush tips, which have a single colour or a bright core. */
export class MaskPaint implements Paint {
  box: Box | null = null;
  readonly reach: number;
  readonly #mask: Mask;
  readonly #colour: number;
  /**
   * Set while `#mask`, which contains the painted stroke, also contains a preview of the stroke's next dabs. `at`:
   * area of the preview. `box`: bounding box of the stroke without the preview.
   */
  #preview: { at: Box; box: Box | null } | null = null;
  /**
   * What `#mask` contained in the preview's area before the preview was painted: the opacity of each pixel
   * (`#savedCover`) and, for glowing brushes, how white each pixel is (`#savedWhite`). The arrays are reused, since a
   * new preview is painted in each frame.
   */
  #savedCover = new Uint16Array(0);
  #savedWhite = new Uint8Array(0);
  /**
   * Glowing brushes paint lines that are whiter in the middle. This table contains the brush colour mixed with white,
   * indexed by the amount of white (0 to 255).
   */
  readonly #shades = new Int32Array(256);

  constructor(
    /** The part of the bitmap that can be painted, in whole pixels. `#mask` covers exactly this part. */
    readonly room: Box,
    tip: MaskTip,
    color: string,
  ) {
    const [width, height] = [room.x1 - room.x0, room.y1 - room.y0];
    this.reach = tip.square ? CORNERED_REACH : ROUND_REACH;
    this.#mask = new Mask(width, height, tip, emptyCover(width * height));
    const [r, g, b] = util.toRGBA(color);
    this.#colour = (b << 16) | (g << 8) | r;
    if (tip.core) this.#shades = this.#shades.map((_, white) => mixed(this.#colour, white));
  }

  #wholePixels(box: Box | null): Box | null {
    return box && wholeWithin(box, this.room);
  }

  /** For each mask row inside the box, yields the indices of its first pixel and of the pixel after its last one. */
  *#spans({ x0, y0, x1, y1 }: Box): Generator<[from: number, to: number]> {
    const { room } = this;
    for (let y = y0 - room.y0; y < y1 - room.y0; y++) {
      const row = y * this.#mask.width - room.x0;
      yield [row + x0, row + x1];
    }
  }

  *#rows(box: Box): Generator<Uint16Array> {
    for (const [from, to] of this.#spans(box)) yield this.#mask.cover.subarray(from, to);
  }

  *#whites(box: Box): Generator<Uint8Array> {
    const { white } = this.#mask;
    if (white) for (const [from, to] of this.#spans(box)) yield white.subarray(from, to);
  }

  stamp(dab: Dab): void {
    this.box = union(this.box, boxAround(dab, this.reach));
    this.#mask.stamp({ ...dab, x: dab.x - this.room.x0, y: dab.y - this.room.y0 });
  }

  addTail(dabs: readonly Dab[]): void {
    const at = this.#wholePixels(boxOfAll(dabs, this.reach));
    if (!at) return;
    const size = (at.x1 - at.x0) * (at.y1 - at.y0);
    if (this.#savedCover.length < size) this.#savedCover = new Uint16Array(2 * size);
    if (this.#mask.white && this.#savedWhite.length < size) this.#savedWhite = new Uint8Array(2 * size);
    keepRows(this.#rows(at), this.#savedCover);
    keepRows(this.#whites(at), this.#savedWhite);
    this.#preview = { at, box: this.box };
    for (const dab of dabs) this.stamp(dab);
  }

  dropTail(): Box | null {
    const preview = this.#preview;
    if (!preview) return null;
    putRows(this.#rows(preview.at), this.#savedCover);
    putRows(this.#whites(preview.at), this.#savedWhite);
    this.box = preview.box;
    this.#preview = null;
    return preview.at;
  }

  clear(touched: Region): void {
    for (const part of touched.parts()) {
      const box = this.#wholePixels(part);
      if (box) for (const row of [...this.#rows(box), ...this.#whites(box)]) row.fill(0);
    }
    this.box = this.#preview = null;
  }

  ink(box: Box): ImageData | null {
    const { image, colours } = tilePixels();
    const colour = this.#colour;
    const shades = this.#shades;
    const whites = this.#whites(box);
    let start = 0;
    let any = 0;
    for (const row of this.#rows(box)) {
      const white: Uint8Array | undefined = whites.next().value;
      for (let i = 0; i < row.length; i++) {
        const cover = row[i]!;
        any |= cover;
        const shade = white ? shades[white[i]!]! : colour;
        // Converts the pixel's opacity (`cover`) from 16 to 8 bits. The multiplication is a fast way to divide by 257
        // and round.
        colours[start + i] = cover && (Math.imul(cover + 128, 65_281) & 0xff000000) | shade;
      }
      start += TILE_SIDE_PX;
    }
    return any ? image : null;
  }

  release(touched: Region): void {
    this.clear(touched);
    spareCover = new WeakRef(this.#mask.cover as Uint16Array<ArrayBuffer>);
  }
}
