import { type Bitmap, discard, penOf } from "../../core/bitmap";
import { type Box, wholePixels } from "../../core/box";
import { packedTiles, TILE_SIZE, type Tile } from "../../model/history/packed";

const wordsOf = ({ data }: ImageData): Uint32Array =>
  new Uint32Array(data.buffer, data.byteOffset, data.length / 4);

function differs(one: Uint32Array, other: Uint32Array, width: number, { x0, y0, x1, y1 }: Box): boolean {
  for (let y = y0; y < y1; y++) {
    const end = y * width + x1;
    for (let i = y * width + x0; i < end; i++) if (one[i] !== other[i]) return true;
  }
  return false;
}

/**
 * Remembers the old pixels of an edit for undo. They are stored in tiles while the stroke moves on, so that nothing
 * needs to be copied when the pointer is released.
 */
export class OldPixels {
  readonly #tiles = new Map<string, Tile>();
  /** Tiles in which painting has really changed pixels. */
  readonly #changed = new Set<Tile>();

  constructor(readonly bitmap: Bitmap) {}

  #at(column: number, row: number): Tile | undefined {
    return this.#tiles.get(`${column} ${row}`);
  }

  #read(from: number, to: number, row: number): void {
    const { width, height } = this.bitmap;
    const [left, top] = [from * TILE_SIZE, row * TILE_SIZE];
    const [w, h] = [Math.min(width, to * TILE_SIZE) - left, Math.min(TILE_SIZE, height - top)];
    const image = penOf(this.bitmap).getImageData(left, top, w, h);
    for (const tile of packedTiles(image)) {
      const column = from + tile.x / TILE_SIZE;
      if (!this.#at(column, row))
        this.#tiles.set(`${column} ${row}`, { ...tile, x: left + tile.x, y: top + tile.y });
    }
    discard(image);
  }

  /** Stores the old pixels of a box. Call this before the box is painted. */
  keep(box: Box): void {
    const inside = wholePixels(box, this.bitmap.width, this.bitmap.height, 0);
    if (!inside) return;
    const [left, right] = [Math.floor(inside.x0 / TILE_SIZE), Math.ceil(inside.x1 / TILE_SIZE)];
    for (let row = Math.floor(inside.y0 / TILE_SIZE); row * TILE_SIZE < inside.y1; row++) {
      let [from, to] = [left, right];
      while (from < to && this.#at(from, row)) from++;
      while (from < to && this.#at(to - 1, row)) to--;
      if (from < to) this.#read(from, to, row);
    }
  }

  /** Compares the pixels of a rectangle before and after painting, and notes the tiles that have changed. */
  change(x: number, y: number, before: ImageData, after: ImageData): void {
    const { width, height } = before;
    const [oldWords, newWords] = [wordsOf(before), wordsOf(after)];
    const isChanged = (column: number, row: number): boolean => {
      const [left, top] = [column * TILE_SIZE - x, row * TILE_SIZE - y];
      const part = { x0: Math.max(0, left), y0: Math.max(0, top), x1: left + TILE_SIZE, y1: top + TILE_SIZE };
      return differs(oldWords, newWords, width, wholePixels(part, width, height, 0)!);
    };
    for (let row = Math.floor(y / TILE_SIZE); row * TILE_SIZE < y + height; row++) {
      const columns: number[] = [];
      for (let column = Math.floor(x / TILE_SIZE); column * TILE_SIZE < x + width; column++) {
        const known = this.#at(column, row);
        if (!(known && this.#changed.has(known)) && isChanged(column, row)) columns.push(column);
      }
      if (!columns.length) continue;
      // Read all changed tiles of the row at once. Reading each tile separately would take twice as long.
      const [x0, x1] = [columns[0]! * TILE_SIZE, (columns.at(-1)! + 1) * TILE_SIZE];
      this.keep({ x0, y0: row * TILE_SIZE, x1, y1: (row + 1) * TILE_SIZE });
      for (const column of columns) {
        const tile = this.#at(column, row);
        if (tile) this.#changed.add(tile);
      }
    }
  }

  /** Discards the stored pixels. Call this when something other than the current stroke has changed the bitmap. */
  forget(): void {
    this.#tiles.clear();
  }

  get changed(): Tile[] {
    return [...this.#changed];
  }
}
