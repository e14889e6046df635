import { type Bitmap, newBitmap, penOf, settle } from "../../core/bitmap";

/** The side of a tile. */
const SIDE = 64;
/** Tiles side by side in the bitmap that holds them. */
const ACROSS = 32;

/** A changed tile, by its place in the patch, and where its pixels are held; without a place it is empty. */
interface Tile {
  x: number;
  y: number;
  slot: number | null;
}

const wordsOf = (pen: ReturnType<typeof penOf>, x: number, y: number, w: number, h: number): Uint32Array =>
  new Uint32Array(pen.getImageData(x, y, w, h).data.buffer);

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
  #held: Bitmap | null = null;
  #isDone = true;

  constructor(before: Bitmap, after: Bitmap) {
    this.#whole = { before, after };
  }

  get bytes(): number {
    const { width, height } = this.#whole?.before ?? this.#held ?? { width: 0, height: 0 };
    return width * height * (this.#whole ? 8 : 4);
  }

  /** Looks through a part of the pictures; true when there is more to do. */
  pack(): boolean {
    if (!this.#whole) return false;
    const { before, after } = this.#whole;
    const { width, height } = before;
    const y = this.#row;
    const h = Math.min(SIDE, height - y);
    if (h > 0) {
      const [old, now] = [before, after].map((one) => wordsOf(penOf(one), 0, y, width, h));
      for (const column of changedIn(old!, now!, width))
        this.#tiles.push({ x: column * SIDE, y, slot: null });
      this.#row += SIDE;
      return true;
    }
    this.#whole = null;
    this.#held = this.#take(this.#isDone ? before : after, 0, 0, width, height);
    return false;
  }

  /** Copies the tiles out of a bitmap in which the patch lies at (left, top); those without any pixel need no room. */
  #take(source: Bitmap, left: number, top: number, width: number, height: number): Bitmap | null {
    const pen = penOf(source);
    let count = 0;
    for (const tile of this.#tiles) {
      const [w, h] = [Math.min(SIDE, width - tile.x), Math.min(SIDE, height - tile.y)];
      tile.slot = wordsOf(pen, left + tile.x, top + tile.y, w, h).some(Boolean) ? count++ : null;
    }
    if (!count) return null;
    const held = newBitmap(Math.min(count, ACROSS) * SIDE, Math.ceil(count / ACROSS) * SIDE);
    const into = penOf(held);
    for (const { x, y, slot } of this.#tiles) {
      if (slot === null) continue;
      const [to, down] = [(slot % ACROSS) * SIDE, Math.floor(slot / ACROSS) * SIDE];
      into.drawImage(source, left + x, top + y, SIDE, SIDE, to, down, SIDE, SIDE);
    }
    return settle(held);
  }

  /** Brings the other side into the bitmap, in which the patch lies at (x, y). */
  play(canvas: Bitmap, done: boolean, { x, y, w, h }: { x: number; y: number; w: number; h: number }): void {
    const pen = penOf(canvas);
    pen.save();
    pen.setTransform(1, 0, 0, 1, x, y);
    pen.globalAlpha = 1;
    pen.globalCompositeOperation = "source-over";
    if (this.#whole) {
      pen.clearRect(0, 0, w, h);
      pen.drawImage(done ? this.#whole.after : this.#whole.before, 0, 0);
    } else if (done !== this.#isDone) {
      const [old, places] = [this.#held, this.#tiles.map((tile) => ({ ...tile }))];
      this.#held = this.#take(canvas, x, y, w, h);
      pen.beginPath();
      pen.rect(0, 0, w, h);
      pen.clip();
      for (const { x: left, y: top, slot } of places) {
        pen.clearRect(left, top, SIDE, SIDE);
        if (slot === null || !old) continue;
        const [from, down] = [(slot % ACROSS) * SIDE, Math.floor(slot / ACROSS) * SIDE];
        pen.drawImage(old, from, down, SIDE, SIDE, left, top, SIDE, SIDE);
      }
    }
    pen.restore();
    this.#isDone = done;
  }
}
