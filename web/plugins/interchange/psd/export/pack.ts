import type { LayerRawData } from "ag-psd";

/** The places of red, green, blue and alpha among a pixel's bytes, by the document's names for them. */
const CHANNELS = [
  { id: -1, byte: 3 },
  { id: 0, byte: 0 },
  { id: 1, byte: 1 },
  { id: 2, byte: 2 },
] as const;
const RGB = 3;
const RUNS = 1;

/** A run or a stretch without one says its length in one byte. */
const LONGEST = 128;
/** Shorter runs take more room than the bytes themselves. */
const SHORTEST = 3;

/** Writes one row as runs of equal bytes and the stretches between them; answers where it ends. */
function packRow(row: Uint8Array, out: Uint8Array, start: number): number {
  const { length } = row;
  let at = start;
  let literal = 0;
  const flush = (end: number) => {
    while (literal < end) {
      const count = Math.min(LONGEST, end - literal);
      out[at++] = count - 1;
      for (const stop = literal + count; literal < stop; literal++) out[at++] = row[literal]!;
    }
  };
  for (let i = 0; i < length; ) {
    const value = row[i]!;
    let end = i + 1;
    while (end < length && row[end] === value) end++;
    if (end - i >= SHORTEST) {
      flush(i);
      for (; i < end; i += LONGEST) {
        const count = Math.min(LONGEST, end - i);
        out[at++] = (257 - count) & 255;
        out[at++] = value;
      }
      literal = end;
    }
    i = end;
  }
  flush(length);
  return at;
}

/**
 * Part of a picture as the document will hold it. Whole pictures would pile up in memory until the last layer is
 * drawn.
 */
export function pack(
  image: ImageData,
  left: number,
  top: number,
  width: number,
  height: number,
): LayerRawData {
  const row = new Uint8Array(width);
  // Every stretch of bytes takes one more, and every row tells its length.
  const out = new Uint8Array(height * (2 + width + Math.ceil(width / LONGEST) + 1));
  const channels = CHANNELS.map(({ id, byte }) => {
    let at = height * 2;
    for (let y = 0; y < height; y++) {
      const from = ((top + y) * image.width + left) * 4 + byte;
      for (let x = 0; x < width; x++) row[x] = image.data[from + x * 4]!;
      const end = packRow(row, out, at);
      out[y * 2] = (end - at) >> 8;
      out[y * 2 + 1] = (end - at) & 255;
      at = end;
    }
    return { id, compression: RUNS, data: out.slice(0, at) };
  });
  return { colorMode: RGB, bitsPerChannel: 8, large: false, channels } as LayerRawData;
}
