import { type Bitmap, type Pen, penOf } from "../../core/bitmap";
import type { Picture, PixelChange } from "./api";

/** The side of a tile. */
const SIDE = 64;

/** Pixels one after another; where many are alike, each is written once with how often it follows. */
interface Pixels {
  words: Uint32Array;
  runs: boolean;
}

/** A changed tile, by its place in the patch, and the pixels that aren't in the bitmap now; null: it is empty there. */
interface Tile {
  x: number;
  y: number;
  w: number;
  h: number;
  held: Pixels | null;
}

function read(source: Picture, x: number, y: number, w: number, h: number): Uint32Array {
  if (!(source instanceof ImageData))
    return new Uint32Array(penOf(source).getImageData(x, y, w, h).data.buffer);
  const all = new Uint32Array(source.data.buffer);
  const words = new Uint32Array(w * h);
  for (let row = 0; row < h; row++) {
    const from = (y + row) * source.width + x;
    words.set(all.subarray(from, from + w), row * w);
  }
  return words;
}

function put(pen: Pen, picture: Picture, x: number, y: number): void {
  if (picture instanceof ImageData) {
    pen.putImageData(picture, x, y);
    return;
  }
  pen.save();
  pen.setTransform(1, 0, 0, 1, 0, 0);
  pen.globalAlpha = 1;
  pen.globalCompositeOperation = "source-over";
  pen.clearRect(x, y, picture.width, picture.height);
  pen.drawImage(picture, x, y);
  pen.restore();
}

/** Painted areas are mostly flat: that makes them many times smaller. */
function packed(words: Uint32Array): Pixels | null {
  const runs: number[] = [];
  for (let i = 0; i < words.length; ) {
    const from = i;
    while (i < words.length && words[i] === words[from]) i++;
    runs.push(i - from, words[from]!);
    if (runs.length >= words.length) return { words, runs: false };
  }
  return runs.length === 2 && !runs[1] ? null : { words: Uint32Array.from(runs), runs: true };
}

function unpacked({ words, runs }: Pixels, into: Uint32Array): void {
  if (!runs) {
    into.set(words);
    return;
  }
  let at = 0;
  for (let i = 0; i < words.length; i += 2) into.fill(words[i + 1]!, at, (at += words[i]!));
}

/** The columns of tiles in which two bands of pixels differ. */
function changedIn(before: Uint32Array, after: Uint32Array, width: number): Set<number> {
  const columns = new Set<number>();
  for (let from = 0; from < before.length; from += width) {
    for (let x = 0; x < width; x++) {
      if (before[from + x] === after[from + x]) continue;
      const column = Math.floor(x / SIDE);
      columns.add(column);
      // The rest of the tile tells nothing new.
      x = (column + 1) * SIDE - 1;
    }
  }
  return columns;
}

/** One change. Once there is time, only its touched tiles are kept, and of each only what isn't in the bitmap now. */
class Change {
  /** Both whole pictures, until they have been looked through. */
  #whole: PixelChange | null;
  #row = 0;
  #tiles: Tile[] = [];
  #isDone = true;

  constructor(change: PixelChange) {
    this.#whole = { ...change };
  }

  get bytes(): number {
    const held = this.#tiles.reduce((sum, tile) => sum + (tile.held?.words.byteLength ?? 0), 0);
    if (!this.#whole) return held;
    const { before, after } = this.#whole;
    return held + (after ? 8 : 4) * before.width * before.height;
  }

  /** Looks through a part of the pictures; true when there is more to do. */
  pack(): boolean {
    if (!this.#whole) return false;
    const { before, after, x: left, y: top } = this.#whole;
    const { width, height } = before;
    const y = this.#row;
    const h = Math.min(SIDE, height - y);
    const columns = after
      ? changedIn(read(before, 0, y, width, h), read(after, 0, y, width, h), width)
      : Array.from({ length: Math.ceil(width / SIDE) }, (_, i) => i);
    for (const column of columns) {
      const x = column * SIDE;
      const w = Math.min(SIDE, width - x);
      const held = packed(read(this.#isDone ? before : after!, x, y, w, h));
      this.#tiles.push({ x: left + x, y: top + y, w, h, held });
    }
    this.#row += SIDE;
    if (this.#row < height) return true;
    this.#whole = null;
    return false;
  }

  play(pen: Pen, done: boolean, left: number, top: number): void {
    this.#isDone = done;
    if (this.#whole) {
      // What was looked through already has kept the wrong side.
      this.#tiles = [];
      this.#row = 0;
      const { before, x, y } = this.#whole;
      const { width, height } = before;
      this.#whole.after ??= pen.getImageData(left + x, top + y, width, height);
      put(pen, done ? this.#whole.after : before, left + x, top + y);
      return;
    }
    for (const tile of this.#tiles) {
      const [x, y] = [left + tile.x, top + tile.y];
      const now = packed(read(pen.canvas, x, y, tile.w, tile.h));
      const image = new ImageData(tile.w, tile.h);
      if (tile.held) unpacked(tile.held, new Uint32Array(image.data.buffer));
      pen.putImageData(image, x, y);
      tile.held = now;
    }
  }
}

/** What a stroke has changed in a bitmap, to be taken back and done again. */
export class PixelPatch {
  readonly #changes: Change[];
  #packed = 0;
  #isDone = true;

  constructor(changes: readonly PixelChange[]) {
    this.#changes = changes.map((change) => new Change(change));
  }

  get bytes(): number {
    return this.#changes.reduce((sum, change) => sum + change.bytes, 0);
  }

  /** Makes it smaller, a bit at each call; true when there is more to do. */
  pack(): boolean {
    const next = this.#changes[this.#packed];
    if (next && !next.pack()) this.#packed++;
    return this.#packed < this.#changes.length;
  }

  /** Brings the other side into the bitmap, in which the patch lies at that place. */
  play(canvas: Bitmap, done: boolean, { x, y }: { x: number; y: number }): void {
    if (done === this.#isDone) return;
    this.#isDone = done;
    for (const change of this.#changes) change.play(penOf(canvas), done, x, y);
  }
}
