/** Side length of a tile in pixels. */
export const TILE_SIZE = 64;

/**
 * Compressed pixels. If `runs` is true, `words` contains pairs of a pixel and how often it is repeated; otherwise
 * `words` is a plain list of pixels.
 */
interface PackedPixels {
  words: Int32Array;
  runs: boolean;
}

/** A tile of a picture, with its position in the picture. */
export interface Tile {
  x: number;
  y: number;
  w: number;
  h: number;
  /** The pixels; null if the tile is empty. */
  pixels: PackedPixels | null;
}

const runBuffer = new Int32Array(TILE_SIZE * TILE_SIZE);

/**
 * Compresses pixels by storing runs of equal pixels only once, which saves most of the memory for painted areas. The
 * result shares no memory with `words`. Returns null if all pixels are transparent.
 */
export function packPixels(words: Int32Array): PackedPixels | null {
  const { length } = words;
  let usedWords = 0;
  for (let i = 0; i < length; ) {
    const runStart = i;
    const word = words[runStart]!;
    while (i < length && words[i] === word) i++;
    if (usedWords + 2 >= length) return { words: words.slice(), runs: false };
    runBuffer[usedWords++] = i - runStart;
    runBuffer[usedWords++] = word;
  }
  return usedWords === 2 && !runBuffer[1] ? null : { words: runBuffer.slice(0, usedWords), runs: true };
}

export function unpack(pixels: PackedPixels | null, into: Int32Array): void {
  if (!pixels?.runs) {
    if (pixels) into.set(pixels.words);
    else into.fill(0);
    return;
  }
  const { words } = pixels;
  let at = 0;
  for (let i = 0; i < words.length; i += 2) into.fill(words[i + 1]!, at, (at += words[i]!));
}

const tileBuffer = new Int32Array(TILE_SIZE * TILE_SIZE);

/** Returns a rectangle of pixels, row by row. The result is only valid until the next call. */
function pixelsIn({ data, width }: ImageData, x: number, y: number, w: number, h: number): Int32Array {
  const all = new Int32Array(data.buffer, data.byteOffset, data.length / 4);
  for (let row = 0; row < h; row++) {
    const from = (y + row) * width + x;
    tileBuffer.set(all.subarray(from, from + w), row * w);
  }
  return tileBuffer.subarray(0, w * h);
}

/**
 * Splits a picture into tiles and compresses them. Copying the picture without compression would take longer, because
 * of the memory it needs.
 */
export function packedTiles(picture: ImageData): Tile[] {
  const tiles: Tile[] = [];
  for (let y = 0; y < picture.height; y += TILE_SIZE) {
    for (let x = 0; x < picture.width; x += TILE_SIZE) {
      const [w, h] = [Math.min(TILE_SIZE, picture.width - x), Math.min(TILE_SIZE, picture.height - y)];
      tiles.push({ x, y, w, h, pixels: packPixels(pixelsIn(picture, x, y, w, h)) });
    }
  }
  return tiles;
}
