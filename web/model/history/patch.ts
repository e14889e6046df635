import { type Bitmap, discard, type Pen, penOf } from "../../core/bitmap";
import type { KeptPixels, PixelChange } from "./api";
import { packPixels, TILE_SIZE, type Tile, unpack } from "./packed";

const wordsOf = ({ data }: ImageData): Int32Array => new Int32Array(data.buffer);

const read = (bitmap: Bitmap, x: number, y: number, w: number, h: number): ImageData =>
  penOf(bitmap).getImageData(x, y, w, h);

function packedFrom(bitmap: Bitmap, x: number, y: number, w: number, h: number): Tile["pixels"] {
  const image = read(bitmap, x, y, w, h);
  const pixels = packPixels(wordsOf(image));
  discard(image);
  return pixels;
}

function put(pen: Pen, picture: Bitmap, x: number, y: number): void {
  pen.save();
  pen.setTransform(1, 0, 0, 1, 0, 0);
  pen.globalAlpha = 1;
  pen.globalCompositeOperation = "source-over";
  pen.clearRect(x, y, picture.width, picture.height);
  pen.drawImage(picture, x, y);
  pen.restore();
}

/** Compares two horizontal bands of pixels, and returns the columns of tiles in which they differ. */
function changedColumns(one: ImageData, other: ImageData): Set<number> {
  const columns = new Set<number>();
  const { width } = one;
  const [before, after] = [wordsOf(one), wordsOf(other)];
  for (let from = 0; from < before.length; from += width) {
    for (let x = 0; x < width; x++) {
      if (before[from + x] === after[from + x]) continue;
      const column = Math.floor(x / TILE_SIZE);
      columns.add(column);
      // One difference is enough for this tile, so skip the rest of its row.
      x = (column + 1) * TILE_SIZE - 1;
    }
  }
  return columns;
}

/**
 * One changed rectangle of a drawing's bitmap, for undo and redo. While the user is idle, the change is compressed.
 * From then on, only the pixels for the next step are kept: the old pixels for an undo or, after this undo, the new
 * pixels for a redo.
 */
class Change {
  readonly #x: number;
  readonly #y: number;
  /** The complete pictures before and after the change; null once they have been compressed into tiles. */
  #whole: PixelChange | null = null;
  /** The first row of pixels that isn't compressed yet. */
  #row = 0;
  #tiles: Tile[] = [];
  /** False after an undo, until the change is redone. */
  #isDone = true;

  constructor(change: PixelChange | KeptPixels) {
    this.#x = change.x;
    this.#y = change.y;
    if ("tiles" in change) this.#tiles = change.tiles;
    else this.#whole = change;
  }

  get bytes(): number {
    const tileBytes = this.#tiles.reduce((sum, tile) => sum + (tile.pixels?.words.byteLength ?? 0), 0);
    if (!this.#whole) return tileBytes;
    const { width, height } = this.#whole.before;
    return tileBytes + 8 * width * height;
  }

  /** Compresses the next horizontal band of both pictures into tiles. Returns true while bands are left. */
  pack(): boolean {
    if (!this.#whole) return false;
    const { before, after } = this.#whole;
    const { width, height } = before;
    const y = this.#row;
    const h = Math.min(TILE_SIZE, height - y);
    const bands = [read(before, 0, y, width, h), read(after, 0, y, width, h)] as const;
    for (const column of changedColumns(...bands)) {
      const x = column * TILE_SIZE;
      const w = Math.min(TILE_SIZE, width - x);
      this.#tiles.push({ x, y, w, h, pixels: packedFrom(this.#isDone ? before : after, x, y, w, h) });
    }
    bands.forEach(discard);
    this.#row += TILE_SIZE;
    if (this.#row < height) return true;
    this.#whole = null;
    return false;
  }

  play(pen: Pen, isRedo: boolean, left: number, top: number): void {
    this.#isDone = isRedo;
    if (this.#whole) {
      // The pixels aren't completely compressed yet, so `#whole` still contains them. The tiles made so far contain the
      // pixels for this undo or redo. The next one goes in the opposite direction and needs the other pixels, so
      // compress from the beginning.
      this.#tiles = [];
      this.#row = 0;
      put(pen, isRedo ? this.#whole.after : this.#whole.before, left + this.#x, top + this.#y);
      return;
    }
    for (const tile of this.#tiles) {
      const [x, y] = [left + this.#x + tile.x, top + this.#y + tile.y];
      const image = read(pen.canvas, x, y, tile.w, tile.h);
      const replacedPixels = packPixels(wordsOf(image));
      unpack(tile.pixels, wordsOf(image));
      pen.putImageData(image, x, y);
      discard(image);
      tile.pixels = replacedPixels;
    }
  }
}

/** The pixels that a stroke has changed, for undo and redo. */
export class PixelPatch {
  readonly #changes: Change[];
  #packed = 0;
  #isDone = true;

  constructor(changes: readonly (PixelChange | KeptPixels)[]) {
    this.#changes = changes.map((change) => new Change(change));
  }

  get bytes(): number {
    return this.#changes.reduce((sum, change) => sum + change.bytes, 0);
  }

  /** Compresses a part of the stored pixels. Returns true if there is more to compress. */
  pack(): boolean {
    const next = this.#changes[this.#packed];
    if (next && !next.pack()) this.#packed++;
    return this.#packed < this.#changes.length;
  }

  /**
   * Restores the pixels after the stroke (`isRedo`) or before it (undo) in the drawing's bitmap. `x` and `y` are the
   * position of the changed area in the bitmap.
   */
  play(canvas: Bitmap, isRedo: boolean, { x, y }: { x: number; y: number }): void {
    if (isRedo === this.#isDone) return;
    this.#isDone = isRedo;
    for (const change of this.#changes) change.play(penOf(canvas), isRedo, x, y);
  }
}
