import { type Bitmap, discard, penOf } from "../../core/bitmap";
import { type Box, wholePixels } from "../../core/box";
import { packedTiles, SIDE, type Tile } from "../../model/history/packed";

/**
 * What lies under an edit, for undo. The bitmap doesn't change until its end: kept piece by piece, as a stroke gets
 * there, it doesn't hold up the release.
 */
export class Under {
  readonly #tiles = new Map<string, Tile>();
  /** Where something was really painted. */
  readonly #changed = new Set<Tile>();

  constructor(readonly bitmap: Bitmap) {}

  #at(column: number, row: number): Tile | undefined {
    return this.#tiles.get(`${column} ${row}`);
  }

  #read(from: number, to: number, row: number): void {
    const { width, height } = this.bitmap;
    const [left, top] = [from * SIDE, row * SIDE];
    const [w, h] = [Math.min(width, to * SIDE) - left, Math.min(SIDE, height - top)];
    const image = penOf(this.bitmap).getImageData(left, top, w, h);
    for (const tile of packedTiles(image)) {
      const column = from + tile.x / SIDE;
      if (!this.#at(column, row))
        this.#tiles.set(`${column} ${row}`, { ...tile, x: left + tile.x, y: top + tile.y });
    }
    discard(image);
  }

  /** To be told before the box is painted. */
  keep(box: Box): void {
    const inside = wholePixels(box, this.bitmap.width, this.bitmap.height, 0);
    if (!inside) return;
    const [left, right] = [Math.floor(inside.x0 / SIDE), Math.ceil(inside.x1 / SIDE)];
    for (let row = Math.floor(inside.y0 / SIDE); row * SIDE < inside.y1; row++) {
      let [from, to] = [left, right];
      while (from < to && this.#at(from, row)) from++;
      while (from < to && this.#at(to - 1, row)) to--;
      if (from < to) this.#read(from, to, row);
    }
  }

  /** The box will now be painted. */
  change(box: Box): void {
    this.keep(box);
    const { x0, y0, x1, y1 } = box;
    for (let row = Math.floor(y0 / SIDE); row * SIDE < y1; row++) {
      for (let column = Math.floor(x0 / SIDE); column * SIDE < x1; column++) {
        const tile = this.#at(column, row);
        if (tile) this.#changed.add(tile);
      }
    }
  }

  /** The bitmap has changed after all. */
  forget(): void {
    this.#tiles.clear();
  }

  get changed(): Tile[] {
    return [...this.#changed];
  }
}
