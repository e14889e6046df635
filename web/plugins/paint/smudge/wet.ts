import { type Bitmap, discard, penOf } from "../../../core/bitmap";
import type { Box } from "../../../core/box";

const TILE_SIDE_PX = 128;

/**
 * Pixels of a rectangle, row by row. Each pixel has four numbers: red, green and blue multiplied by the alpha, and
 * the alpha (0 to 255).
 */
export type Cells = Float32Array;

const widthOf = ({ x0, x1 }: Box): number => x1 - x0;
const lengthOf = (box: Box): number => 4 * widthOf(box) * (box.y1 - box.y0);

/** Reusable memory for the pixels of a box, because allocating fresh memory takes longer than mixing the pixels. */
export class PixelBuffer {
  #cells: Cells = new Float32Array(0);

  cellsFor(box: Box): Cells {
    if (this.#cells.length < lengthOf(box)) this.#cells = new Float32Array(lengthOf(box));
    return this.#cells;
  }
}

const results = new PixelBuffer();

/** Maximum number of unused tiles that are kept for the next stroke. They take 16 MB. */
const MAX_SPARE_TILES = 64;
const spareTiles: Cells[] = [];

/**
 * The pixels of a bitmap while the user smudges it. They are stored as floating-point numbers, because a stroke
 * passes over the same place many times, and rounding each time would change the colours. Tiles are created only
 * where they are needed.
 */
export class WetPaint {
  readonly #tiles = new Map<string, Cells>();

  constructor(readonly bitmap: Bitmap) {}

  #tile(column: number, row: number): Cells {
    const key = `${column} ${row}`;
    let cells = this.#tiles.get(key);
    if (!cells) {
      const image = penOf(this.bitmap).getImageData(
        column * TILE_SIDE_PX,
        row * TILE_SIDE_PX,
        TILE_SIDE_PX,
        TILE_SIDE_PX,
      );
      const { data } = image;
      cells = spareTiles.pop() ?? new Float32Array(4 * TILE_SIDE_PX * TILE_SIDE_PX);
      cells.set(data);
      for (let i = 0; i < cells.length; i += 4) {
        const cover = data[i + 3]! / 255;
        for (let k = i; k < i + 3; k++) cells[k]! *= cover;
      }
      discard(image);
      this.#tiles.set(key, cells);
    }
    return cells;
  }

  /** Keeps the tiles' memory for the next stroke, which usually follows soon. */
  release(): void {
    spareTiles.push(...this.#tiles.values());
    spareTiles.length = Math.min(spareTiles.length, MAX_SPARE_TILES);
    this.#tiles.clear();
  }

  /**
   * Calls `work` for each row of pixels inside the box, separately for each tile. `from` and `to` are positions in
   * the tile, `at` is the position in the box.
   */
  #each(box: Box, work: (cells: Cells, from: number, to: number, at: number) => void): void {
    const { x0, y0, x1, y1 } = box;
    const width = widthOf(box);
    for (let row = Math.floor(y0 / TILE_SIDE_PX); row * TILE_SIDE_PX < y1; row++) {
      for (let column = Math.floor(x0 / TILE_SIDE_PX); column * TILE_SIDE_PX < x1; column++) {
        const cells = this.#tile(column, row);
        const [left, right] = [
          Math.max(x0, column * TILE_SIDE_PX),
          Math.min(x1, (column + 1) * TILE_SIDE_PX),
        ];
        const last = Math.min(y1, (row + 1) * TILE_SIDE_PX);
        for (let y = Math.max(y0, row * TILE_SIDE_PX); y < last; y++) {
          const from = (y - row * TILE_SIDE_PX) * TILE_SIDE_PX + left - column * TILE_SIDE_PX;
          work(cells, 4 * from, 4 * (from + right - left), 4 * ((y - y0) * width + left - x0));
        }
      }
    }
  }

  /**
   * Copies the pixels of a box into `buffer`. The result is valid until the buffer is used again. Pixels outside the
   * bitmap are transparent.
   */
  read(box: Box, buffer: PixelBuffer): Cells {
    const all = buffer.cellsFor(box);
    this.#each(box, (cells, from, to, at) => all.set(cells.subarray(from, to), at));
    return all;
  }

  write(box: Box, all: Cells): void {
    this.#each(box, (cells, from, to, at) => cells.set(all.subarray(at, at + to - from), from));
  }

  /** Converts the pixels of a box into image data with 8 bits per channel. */
  result(box: Box): ImageData {
    const image = new ImageData(widthOf(box), box.y1 - box.y0);
    const { data } = image;
    const cells = this.read(box, results);
    // The colours in `cells` are multiplied by their alpha (`cover`), those in `data` are not. `data` rounds each value
    // that is assigned to it.
    for (let i = 0; i < data.length; i += 4) {
      const cover = cells[i + 3]!;
      if (!cover) continue;
      for (let k = i; k < i + 3; k++) data[k] = (255 * cells[k]!) / cover;
      data[i + 3] = cover;
    }
    return image;
  }
}
