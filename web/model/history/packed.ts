/** The side of a tile. */
export const SIDE = 64;

/** Pixels one after another; where many are alike, each is written once with how often it follows. */
interface Packed {
  words: Int32Array;
  runs: boolean;
}

/** A tile of a picture, by its place there. */
export interface Tile {
  x: number;
  y: number;
  w: number;
  h: number;
  /** Null: it is empty. */
  held: Packed | null;
}

const runs = new Int32Array(SIDE * SIDE);

/** Painted areas are mostly flat: that makes them many times smaller. The given words may change afterwards. */
export function packed(words: Int32Array): Packed | null {
  const { length } = words;
  let end = 0;
  for (let i = 0; i < length; ) {
    const from = i;
    const word = words[from]!;
    while (i < length && words[i] === word) i++;
    if (end + 2 >= length) return { words: words.slice(), runs: false };
    runs[end++] = i - from;
    runs[end++] = word;
  }
  return end === 2 && !runs[1] ? null : { words: runs.slice(0, end), runs: true };
}

export function unpack(held: Packed | null, into: Int32Array): void {
  if (!held?.runs) {
    if (held) into.set(held.words);
    else into.fill(0);
    return;
  }
  const { words } = held;
  let at = 0;
  for (let i = 0; i < words.length; i += 2) into.fill(words[i + 1]!, at, (at += words[i]!));
}

const cells = new Int32Array(SIDE * SIDE);

/** A piece of a picture, row by row, until the next one is asked for. */
function cut({ data, width }: ImageData, x: number, y: number, w: number, h: number): Int32Array {
  const all = new Int32Array(data.buffer, data.byteOffset, data.length / 4);
  for (let row = 0; row < h; row++) {
    const from = (y + row) * width + x;
    cells.set(all.subarray(from, from + w), row * w);
  }
  return cells.subarray(0, w * h);
}

/** The whole picture, packed at once: to keep it as it is would take fresh memory, and that longer than packing. */
export function packedTiles(picture: ImageData): Tile[] {
  const tiles: Tile[] = [];
  for (let y = 0; y < picture.height; y += SIDE) {
    for (let x = 0; x < picture.width; x += SIDE) {
      const [w, h] = [Math.min(SIDE, picture.width - x), Math.min(SIDE, picture.height - y)];
      tiles.push({ x, y, w, h, held: packed(cut(picture, x, y, w, h)) });
    }
  }
  return tiles;
}
