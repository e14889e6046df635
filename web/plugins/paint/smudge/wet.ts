import { type Bitmap, discard, penOf } from "../../../core/bitmap";
import type { Box } from "../../../core/box";

const SIDE = 128;

/** Pixels of a box, row by row: red, green, blue, each as far as it covers, and the cover itself, up to 255. */
export type Cells = Float32Array;

const widthOf = ({ x0, x1 }: Box): number => x1 - x0;
const lengthOf = (box: Box): number => 4 * widthOf(box) * (box.y1 - box.y0);

/** Memory for the pixels of one box after another: fresh memory takes longer than mixing them. */
export class Tray {
  #cells: Cells = new Float32Array(0);

  roomFor(box: Box): Cells {
    if (this.#cells.length < lengthOf(box)) this.#cells = new Float32Array(lengthOf(box));
    return this.#cells;
  }
}

const results = new Tray();

/** 16 MB. */
const MOST_SPARE = 64;
const spareTiles: Cells[] = [];

/**
 * A bitmap while its paint is being moved. What passes over a place dozens of times must not be rounded each time, or
 * the colours drift: only here they are as fine as they need to be. Made piece by piece where it is touched.
 */
export class WetPaint {
  readonly #tiles = new Map<string, Cells>();

  constructor(readonly bitmap: Bitmap) {}

  #tile(column: number, row: number): Cells {
    const key = `${column} ${row}`;
    let cells = this.#tiles.get(key);
    if (!cells) {
      const image = penOf(this.bitmap).getImageData(column * SIDE, row * SIDE, SIDE, SIDE);
      const { data } = image;
      cells = spareTiles.pop() ?? new Float32Array(4 * SIDE * SIDE);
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

  /** Its tiles serve the next stroke, which mostly follows soon. */
  release(): void {
    spareTiles.push(...this.#tiles.values());
    spareTiles.length = Math.min(spareTiles.length, MOST_SPARE);
    this.#tiles.clear();
  }

  /** Goes through a box tile by tile, and there row by row. */
  #each(box: Box, work: (cells: Cells, from: number, to: number, at: number) => void): void {
    const { x0, y0, x1, y1 } = box;
    const width = widthOf(box);
    for (let row = Math.floor(y0 / SIDE); row * SIDE < y1; row++) {
      for (let column = Math.floor(x0 / SIDE); column * SIDE < x1; column++) {
        const cells = this.#tile(column, row);
        const [left, right] = [Math.max(x0, column * SIDE), Math.min(x1, (column + 1) * SIDE)];
        const last = Math.min(y1, (row + 1) * SIDE);
        for (let y = Math.max(y0, row * SIDE); y < last; y++) {
          const from = (y - row * SIDE) * SIDE + left - column * SIDE;
          work(cells, 4 * from, 4 * (from + right - left), 4 * ((y - y0) * width + left - x0));
        }
      }
    }
  }

  /** Into the tray, until that is used again. Places outside of the bitmap are empty. */
  read(box: Box, tray: Tray): Cells {
    const all = tray.roomFor(box);
    this.#each(box, (cells, from, to, at) => all.set(cells.subarray(from, to), at));
    return all;
  }

  write(box: Box, all: Cells): void {
    this.#each(box, (cells, from, to, at) => cells.set(all.subarray(at, at + to - from), from));
  }

  /** As a bitmap holds it. */
  result(box: Box): ImageData {
    const image = new ImageData(widthOf(box), box.y1 - box.y0);
    const { data } = image;
    const cells = this.read(box, results);
    // The image rounds to the nearest value.
    for (let i = 0; i < data.length; i += 4) {
      const cover = cells[i + 3]!;
      if (!cover) continue;
      for (let k = i; k < i + 3; k++) data[k] = (255 * cells[k]!) / cover;
      data[i + 3] = cover;
    }
    return image;
  }
}
