import { type Bitmap, penOf } from "../../core/bitmap";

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

type Place = Readonly<Record<"x" | "y" | "w" | "h", number>>;

const read = (source: Bitmap, x: number, y: number, w: number, h: number): Uint32Array =>
  new Uint32Array(penOf(source).getImageData(x, y, w, h).data.buffer);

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

/**
 * What a stroke has changed in a bitmap, to be taken back and done again. A long stroke touches a small part of the
 * rectangle around it: once there is time, only those tiles are kept, and of each only what isn't in the bitmap now.
 */
export class PixelPatch {
  /** Both whole pictures, until they have been looked through. */
  #whole: { before: Bitmap; after: Bitmap } | null;
  #row = 0;
  #tiles: Tile[] = [];
  #isDone = true;

  constructor(before: Bitmap, after: Bitmap) {
    this.#whole = { before, after };
  }

  get bytes(): number {
    const held = this.#tiles.reduce((sum, tile) => sum + (tile.held?.words.byteLength ?? 0), 0);
    return held + (this.#whole ? 8 * this.#whole.before.width * this.#whole.before.height : 0);
  }

  /** Looks through a part of the pictures; true when there is more to do. */
  pack(): boolean {
    if (!this.#whole) return false;
    const { before, after } = this.#whole;
    const { width, height } = before;
    const y = this.#row;
    const h = Math.min(SIDE, height - y);
    const changed = changedIn(read(before, 0, y, width, h), read(after, 0, y, width, h), width);
    for (const column of changed) {
      const x = column * SIDE;
      const w = Math.min(SIDE, width - x);
      this.#tiles.push({ x, y, w, h, held: packed(read(this.#isDone ? before : after, x, y, w, h)) });
    }
    this.#row += SIDE;
    if (this.#row < height) return true;
    this.#whole = null;
    return false;
  }

  /** Brings the other side into the bitmap, in which the patch lies at that place. */
  play(canvas: Bitmap, done: boolean, { x, y, w, h }: Place): void {
    if (done === this.#isDone) return;
    this.#isDone = done;
    const pen = penOf(canvas);
    if (this.#whole) {
      // What was looked through already has kept the wrong side.
      this.#tiles = [];
      this.#row = 0;
      pen.save();
      pen.setTransform(1, 0, 0, 1, 0, 0);
      pen.globalAlpha = 1;
      pen.globalCompositeOperation = "source-over";
      pen.clearRect(x, y, w, h);
      pen.drawImage(done ? this.#whole.after : this.#whole.before, x, y);
      pen.restore();
      return;
    }
    for (const tile of this.#tiles) {
      const now = packed(read(canvas, x + tile.x, y + tile.y, tile.w, tile.h));
      const image = new ImageData(tile.w, tile.h);
      if (tile.held) unpacked(tile.held, new Uint32Array(image.data.buffer));
      pen.putImageData(image, x + tile.x, y + tile.y);
      tile.held = now;
    }
  }
}
