/**
 * Compresses the pixels of drawings without loss. Unlike the image formats of browsers, the result can be
 * decompressed at once, without waiting.
 *
 * Each pixel is a 32-bit word: red in the lowest byte, then green, blue and alpha. Drawings mostly consist of runs of
 * equal pixels and of soft edges, in which the alpha changes but the colour hardly does. So each new pixel is compared
 * with the last painted one, which is first made as transparent as the new pixel. What remains are small differences in
 * the three channels and the change of the alpha. Often, both fit into one byte.
 *
 * Colours are stored as browsers keep them in a canvas, multiplied by the alpha. Otherwise, the colours of almost
 * transparent pixels would contain large rounding errors.
 */

/**
 * Each pixel is compared with the last painted one. This is the number of small colour differences, in which red, green
 * and blue each differ by -1, 0 or 1.
 */
const SMALL_DIFFERENCES = 27;

// The first byte of a compressed pixel tells how the pixel is stored. The following constants are values of this byte.
// A value below `NEW_ALPHA` stands for a small colour difference together with a change of the alpha by -4 to 3.
/**
 * First byte of a pixel with a small colour difference and a very different alpha. There are 27 byte values for such
 * pixels, beginning with this one: one for each possible colour difference. The next byte is the new alpha.
 */
const NEW_ALPHA = 8 * SMALL_DIFFERENCES;
/**
 * A byte with this value repeats the last pixel once. The next four byte values repeat the last pixel two to five
 * times.
 */
const SHORT_RUN = NEW_ALPHA + SMALL_DIFFERENCES;
const MAX_SHORT_RUN = 5;
/**
 * First byte of a run in which the last pixel is repeated more than five times. The number of repetitions follows in
 * groups of seven bits, the lowest first.
 */
const RUN = SHORT_RUN + MAX_SHORT_RUN;
/** First byte of a pixel from the table of recent pixels. Its place in the table follows. */
const RECENT = RUN + 1;
/**
 * First byte of a pixel whose red, green and blue differ from the last painted pixel by -16 to 15. The alpha and these
 * differences follow, in three bytes.
 */
const LARGE_DIFFERENCES = RUN + 2;
/** First byte of an opaque pixel. Its red, green and blue follow. */
const OPAQUE = RUN + 3;
/** First byte of a pixel that can't be stored in a shorter way. Its four channels follow, a byte each. */
const PIXEL = RUN + 4;

const MAX_BYTES_PER_PIXEL = 5;

/** Returns the place of a pixel in a table of 256 recent pixels. Equal pixels always have the same place. */
const placeOf = (pixel: number): number => Math.imul(pixel, 0x9e3779b1) >>> 24;

/**
 * The channel values 0 to 255 after multiplying them by an alpha, and after dividing them by it. The index is `alpha <<
 * 8 | value`.
 */
const multiplied = new Uint8Array(65_536);
const divided = new Uint8Array(65_536);
for (let alpha = 1; alpha < 256; alpha++) {
  for (let value = 0; value < 256; value++) {
    multiplied[(alpha << 8) | value] = Math.round((value * alpha) / 255);
    divided[(alpha << 8) | value] = Math.min(255, Math.round((value * 255) / alpha));
  }
}

function convert(pixel: number, table: Uint8Array): number {
  const alpha = pixel >>> 24;
  if (alpha === 255) return pixel;
  const at = alpha << 8;
  const red = table[at | (pixel & 255)]!;
  const green = table[at | ((pixel >>> 8) & 255)]!;
  const blue = table[at | ((pixel >>> 16) & 255)]!;
  return ((alpha << 24) | (blue << 16) | (green << 8) | red) >>> 0;
}

/**
 * Returns the value that one channel of a pixel would have with another alpha. `shift`: position of the channel's
 * lowest bit in the pixel. `factor`: the new alpha, divided by the old one.
 */
const channelWithAlpha = (pixel: number, shift: number, factor: number): number =>
  (((pixel >>> shift) & 255) * factor + 0.5) | 0;

/**
 * Memory in which the bytes of a compressed drawing are collected. It is kept for the next drawing, because allocating
 * it takes as long as compressing a drawing.
 */
let buffer = new Uint8Array();

class Packer {
  readonly #bytes: Uint8Array;
  #length = 0;
  readonly #recent = new Uint32Array(256);
  /** The last pixel that wasn't transparent. */
  #lastPainted = 0xff000000;

  constructor(pixels: number) {
    if (buffer.length < pixels * MAX_BYTES_PER_PIXEL) buffer = new Uint8Array(pixels * MAX_BYTES_PER_PIXEL);
    this.#bytes = buffer;
  }

  get result(): Uint8Array<ArrayBuffer> {
    return this.#bytes.slice(0, this.#length);
  }

  #add(byte: number): void {
    this.#bytes[this.#length++] = byte;
  }

  run(length: number): void {
    if (length <= MAX_SHORT_RUN) {
      this.#add(SHORT_RUN + length - 1);
      return;
    }
    this.#add(RUN);
    for (; length > 127; length >>>= 7) this.#add((length & 127) | 128);
    this.#add(length);
  }

  pixel(pixel: number): void {
    const place = placeOf(pixel);
    if (!this.#addSimilar(pixel)) {
      if (this.#recent[place] === pixel) {
        this.#add(RECENT);
        this.#add(place);
      } else this.#addDifferent(pixel);
    }
    this.#recent[place] = pixel;
    if (pixel >>> 24) this.#lastPainted = pixel;
  }

  /**
   * If the pixel's colour is similar to that of the last painted pixel, writes the pixel in one or two bytes and
   * returns true.
   */
  #addSimilar(pixel: number): boolean {
    const lastPainted = this.#lastPainted;
    const alpha = pixel >>> 24;
    const factor = alpha / (lastPainted >>> 24);
    const red = (pixel & 255) - channelWithAlpha(lastPainted, 0, factor) + 1;
    const green = ((pixel >>> 8) & 255) - channelWithAlpha(lastPainted, 8, factor) + 1;
    const blue = ((pixel >>> 16) & 255) - channelWithAlpha(lastPainted, 16, factor) + 1;
    if (red < 0 || red > 2 || green < 0 || green > 2 || blue < 0 || blue > 2) return false;
    const difference = 9 * red + 3 * green + blue;
    const change = alpha - (lastPainted >>> 24) + 4;
    if (change >= 0 && change < 8) this.#add(change * SMALL_DIFFERENCES + difference);
    else {
      this.#add(NEW_ALPHA + difference);
      this.#add(alpha);
    }
    return true;
  }

  #addDifferent(pixel: number): void {
    const lastPainted = this.#lastPainted;
    const alpha = pixel >>> 24;
    const factor = alpha / (lastPainted >>> 24);
    const red = (pixel & 255) - channelWithAlpha(lastPainted, 0, factor) + 16;
    const green = ((pixel >>> 8) & 255) - channelWithAlpha(lastPainted, 8, factor) + 16;
    const blue = ((pixel >>> 16) & 255) - channelWithAlpha(lastPainted, 16, factor) + 16;
    if (red >= 0 && red < 32 && green >= 0 && green < 32 && blue >= 0 && blue < 32) {
      this.#add(LARGE_DIFFERENCES);
      this.#add(alpha);
      this.#add((red << 3) | (green >> 2));
      this.#add(((green & 3) << 5) | blue);
      return;
    }
    this.#add(alpha === 255 ? OPAQUE : PIXEL);
    this.#add(pixel);
    this.#add(pixel >>> 8);
    this.#add(pixel >>> 16);
    if (alpha < 255) this.#add(alpha);
  }
}

/** Returns the compressed pixels. */
export function packPicture(pixels: Uint32Array): Uint8Array<ArrayBuffer> {
  const packer = new Packer(pixels.length);
  let last = 0;
  for (let i = 0; i < pixels.length; ) {
    const from = i;
    while (i < pixels.length && pixels[i] === last) i++;
    if (i > from) packer.run(i - from);
    if (i === pixels.length) break;
    last = pixels[i++]!;
    packer.pixel(convert(last, multiplied));
  }
  return packer.result;
}

/** Decompresses the result of `packPicture` into `pixels`, which must have the same length as the original pixels. */
export function unpackPicture(bytes: Uint8Array, pixels: Uint32Array): void {
  const recent = new Uint32Array(256);
  let lastPainted = 0xff000000;
  let last = 0;
  let at = 0;
  for (let i = 0; i < bytes.length; ) {
    const step = bytes[i++]!;
    if (step >= SHORT_RUN && step <= RUN) {
      let length = step - SHORT_RUN + 1;
      if (step === RUN) {
        length = bytes[i]! & 127;
        for (let shift = 7; bytes[i++]! > 127; shift += 7) length |= (bytes[i]! & 127) << shift;
      }
      const end = at + length;
      if (length > 16) pixels.fill(last, at, end);
      else for (let k = at; k < end; k++) pixels[k] = last;
      at = end;
      continue;
    }
    let pixel: number;
    if (step < SHORT_RUN || step === LARGE_DIFFERENCES) {
      let red: number;
      let green: number;
      let blue: number;
      let alpha: number;
      if (step === LARGE_DIFFERENCES) {
        alpha = bytes[i]!;
        const [high, low] = [bytes[i + 1]!, bytes[i + 2]!];
        i += 3;
        red = (high >> 3) - 16;
        green = (((high & 7) << 2) | (low >> 5)) - 16;
        blue = (low & 31) - 16;
      } else {
        const difference = step % SMALL_DIFFERENCES;
        alpha =
          step < NEW_ALPHA ? (lastPainted >>> 24) + (step - difference) / SMALL_DIFFERENCES - 4 : bytes[i++]!;
        blue = (difference % 3) - 1;
        green = (((difference / 3) | 0) % 3) - 1;
        red = ((difference / 9) | 0) - 1;
      }
      const factor = alpha / (lastPainted >>> 24);
      red += channelWithAlpha(lastPainted, 0, factor);
      green += channelWithAlpha(lastPainted, 8, factor);
      blue += channelWithAlpha(lastPainted, 16, factor);
      pixel = (red | (green << 8) | (blue << 16) | (alpha << 24)) >>> 0;
    } else if (step === RECENT) pixel = recent[bytes[i++]!]!;
    else {
      const alpha = step === PIXEL ? bytes[i + 3]! : 255;
      pixel = (bytes[i]! | (bytes[i + 1]! << 8) | (bytes[i + 2]! << 16) | (alpha << 24)) >>> 0;
      i += step === PIXEL ? 4 : 3;
    }
    recent[placeOf(pixel)] = pixel;
    if (pixel >>> 24) lastPainted = pixel;
    last = convert(pixel, divided);
    pixels[at++] = last;
  }
}
