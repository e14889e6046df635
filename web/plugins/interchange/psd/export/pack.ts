import type { LayerRawData } from "ag-psd";

/**
 * The colour channels of a PSD layer. `id` is the channel's number in the PSD format, `byte` its position in an RGBA
 * pixel.
 */
const CHANNELS = [
  { id: -1, byte: 3 },
  { id: 0, byte: 0 },
  { id: 1, byte: 1 },
  { id: 2, byte: 2 },
] as const;
const RGB = 3;
const PACKBITS = 1;

/**
 * Maximum number of bytes in one compressed run or one uncompressed stretch. Their length is stored in a single byte.
 */
const MAX_RUN_BYTES = 128;
/**
 * Minimum number of equal bytes that are compressed as a run. Shorter runs take more space than the bytes themselves.
 */
const MIN_RUN_BYTES = 3;

/**
 * Compresses one row with PackBits: runs of equal bytes and uncompressed stretches. Returns the offset after the last
 * byte written to `out`.
 */
function packRow(row: Uint8Array, out: Uint8Array, start: number): number {
  const { length } = row;
  let at = start;
  let firstUnwritten = 0;
  const flush = (end: number) => {
    while (firstUnwritten < end) {
      const count = Math.min(MAX_RUN_BYTES, end - firstUnwritten);
      out[at++] = count - 1;
      for (const stop = firstUnwritten + count; firstUnwritten < stop; firstUnwritten++)
        out[at++] = row[firstUnwritten]!;
    }
  };
  for (let i = 0; i < length; ) {
    const value = row[i]!;
    let end = i + 1;
    while (end < length && row[end] === value) end++;
    if (end - i >= MIN_RUN_BYTES) {
      flush(i);
      for (; i < end; i += MAX_RUN_BYTES) {
        const count = Math.min(MAX_RUN_BYTES, end - i);
        out[at++] = (257 - count) & 255;
        out[at++] = value;
      }
      firstUnwritten = end;
    }
    i = end;
  }
  flush(length);
  return at;
}

/**
 * Compresses a part of a picture into the form that the PSD file stores. Uncompressed pictures would fill the memory
 * until the last layer is drawn.
 */
export function pack(
  image: ImageData,
  left: number,
  top: number,
  width: number,
  height: number,
): LayerRawData {
  const row = new Uint8Array(width);
  // Size of the output in the worst case: one extra byte for every uncompressed stretch, and two bytes for the length
  // of every row.
  const out = new Uint8Array(height * (2 + width + Math.ceil(width / MAX_RUN_BYTES) + 1));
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
    return { id, compression: PACKBITS, data: out.slice(0, at) };
  });
  return { colorMode: RGB, bitsPerChannel: 8, large: false, channels } as LayerRawData;
}
