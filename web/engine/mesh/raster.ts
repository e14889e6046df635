import { memoryHolders } from "../../core/memory";
import type { Box } from "./mesh";

/**
 * Selects the first and third byte of a pixel, so that two colour values are computed at once. The second and fourth
 * byte are computed in the same way after a shift.
 */
const EVEN_BYTES = 0x00ff00ff;
/**
 * `dividePairBy255` divides two numbers at once: one in the upper 16 bits of an integer, one in the lower 16 bits.
 * This constant adds 128, about half of the divisor, to both numbers, so that the quotients are rounded and not cut
 * off.
 */
const ROUNDING_HALVES = 0x00800080;

const isBlended = (alpha: number) => alpha > 0 && alpha < 255;

/**
 * Divides two products of bytes by 255 at once, with rounding. `pair` contains one product in each half of its bits.
 */
const dividePairBy255 = (pair: number): number =>
  ((pair + ROUNDING_HALVES + (((pair + ROUNDING_HALVES) >>> 8) & EVEN_BYTES)) >>> 8) & EVEN_BYTES;

/** Pixels with premultiplied alpha. Otherwise the colour of transparent pixels would appear at smooth edges. */
export interface Texels {
  pixels: Int32Array;
  stride: number;
}

export function texelsOf({ data, width }: ImageData): Texels {
  const pixels = new Int32Array(data.buffer);
  for (let i = 0; i < pixels.length; i++) {
    const pixel = pixels[i]!;
    const alpha = pixel >>> 24;
    if (!isBlended(alpha)) continue;
    const green = dividePairBy255(Math.imul((pixel >>> 8) & 255, alpha)) << 8;
    pixels[i] = (alpha << 24) | green | dividePairBy255(Math.imul(pixel & EVEN_BYTES, alpha));
  }
  return { pixels, stride: width };
}

/** 255 / alpha for each alpha value, multiplied by 65536 so that whole numbers are precise enough. */
const ALPHA_FACTORS = Int32Array.from({ length: 256 }, (_, alpha) =>
  alpha ? Math.ceil((255 * 65_536) / alpha) : 0,
);

function unpremultiply(pixels: Int32Array): void {
  for (let i = 0; i < pixels.length; i++) {
    const pixel = pixels[i]!;
    const alpha = pixel >>> 24;
    if (!isBlended(alpha)) continue;
    const factor = ALPHA_FACTORS[alpha]!;
    // With premultiplied alpha, a colour can't be larger than its alpha, except through rounding. `Math.min` corrects
    // such colours.
    const red = Math.min(255, (Math.imul(pixel & 255, factor) + 32_768) >> 16);
    const green = Math.min(255, (Math.imul((pixel >>> 8) & 255, factor) + 32_768) >> 16);
    const blue = Math.min(255, (Math.imul((pixel >>> 16) & 255, factor) + 32_768) >> 16);
    pixels[i] = (alpha << 24) | (blue << 16) | (green << 8) | red;
  }
}

/** Draws one pixel over another. Both have premultiplied alpha. */
function over(pixel: number, under: number): number {
  const transparency = 255 - (pixel >>> 24);
  // Two of the pixel's four bytes are computed at once, which is faster.
  const secondAndFourth = dividePairBy255(Math.imul((under >>> 8) & EVEN_BYTES, transparency)) << 8;
  const firstAndThird = dividePairBy255(Math.imul(under & EVEN_BYTES, transparency));
  return pixel + (secondAndFourth | firstAndThird);
}

const FIXED_ONE = 65_536;
/**
 * Half of the finest interpolation step between two pixels, as a fixed-point number. Added to positions to round
 * them.
 */
const HALF_STEP = FIXED_ONE / 32;

/**
 * Returns the x at which a triangle's edge crosses the horizontal line at `y`. Both triangles beside the edge use
 * this result, so no pixel is missed or drawn twice.
 */
const crossing = (ax: number, ay: number, bx: number, by: number, y: number): number =>
  ax + ((y - ay) * (bx - ax)) / (by - ay);

/** Draws one triangle from top to bottom. Each pixel whose centre is inside the triangle is drawn once. */
function fill(
  out: Int32Array,
  { left, top, width, height }: Box,
  { pixels, stride }: Texels,
  places: Float32Array,
  texelPlaces: Float32Array,
  [a, b, c]: [number, number, number],
  drawRow: typeof fillLine,
): void {
  const [ax, ay] = [places[a]! - left, places[a + 1]! - top];
  const [bx, by] = [places[b]! - left, places[b + 1]! - top];
  const [cx, cy] = [places[c]! - left, places[c + 1]! - top];
  const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
  if (!(Math.abs(area) > 1e-8)) return;
  const [bu, bv] = [texelPlaces[b]! - texelPlaces[a]!, texelPlaces[b + 1]! - texelPlaces[a + 1]!];
  const [cu, cv] = [texelPlaces[c]! - texelPlaces[a]!, texelPlaces[c + 1]! - texelPlaces[a + 1]!];
  const ux = (bu * (cy - ay) - cu * (by - ay)) / area;
  const uy = (cu * (bx - ax) - bu * (cx - ax)) / area;
  const vx = (bv * (cy - ay) - cv * (by - ay)) / area;
  const vy = (cv * (bx - ax) - bv * (cx - ax)) / area;
  const stepU = Math.round(ux * FIXED_ONE);
  const stepV = Math.round(vx * FIXED_ONE);
  const last = Math.min(height, Math.ceil(cy - 0.5));
  for (let row = Math.max(0, Math.ceil(ay - 0.5)); row < last; row++) {
    const y = row + 0.5;
    const longEdgeX = crossing(ax, ay, cx, cy, y);
    const shortEdgeX = y < by ? crossing(ax, ay, bx, by, y) : crossing(bx, by, cx, cy, y);
    const first = Math.max(0, Math.ceil(Math.min(longEdgeX, shortEdgeX) - 0.5));
    const end = row * width + Math.min(width, Math.ceil(Math.max(longEdgeX, shortEdgeX) - 0.5));
    // Separate statements, because a destructured pair would allocate memory for each row.
    const dx = first + 0.5 - ax;
    const dy = y - ay;
    const u = ((texelPlaces[a]! + dx * ux + dy * uy - 0.5) * FIXED_ONE + HALF_STEP) | 0;
    const v = ((texelPlaces[a + 1]! + dx * vx + dy * vy - 0.5) * FIXED_ONE + HALF_STEP) | 0;
    drawRow(out, row * width + first, end, pixels, stride, u, v, stepU, stepV);
  }
}

/**
 * Draws a row of pixels and blends four pixels of the picture for each. Uses only integers, which browsers process
 * several times faster.
 *
 * `fromU`, `fromV`: position in the picture as fixed-point numbers.
 */
function fillLine(
  out: Int32Array,
  first: number,
  end: number,
  pixels: Int32Array,
  stride: number,
  fromU: number,
  fromV: number,
  stepU: number,
  stepV: number,
): void {
  let u = fromU;
  let v = fromV;
  for (let i = first; i < end; i++) {
    const index = (Math.imul(v >> 16, stride) + (u >> 16)) | 0;
    let pixel = pixels[index]!;
    const right = pixels[index + 1]!;
    const below = pixels[index + stride]!;
    const across = pixels[index + stride + 1]!;
    if (pixel !== right || pixel !== below || pixel !== across) {
      // Mixes the four pixels around the point (u, v). The fractions tell where the point lies between them, in
      // sixteenths of a pixel. Each pixel's weight is a product of two fractions, so the four weights add up to 256.
      const fractionX = (u >> 12) & 15;
      const fractionY = (v >> 12) & 15;
      const w3 = Math.imul(fractionX, fractionY);
      const w1 = ((fractionX << 4) - w3) | 0;
      const w2 = ((fractionY << 4) - w3) | 0;
      const w0 = (256 - (fractionX << 4) - w2) | 0;
      const even =
        ((Math.imul(pixel & EVEN_BYTES, w0) + Math.imul(right & EVEN_BYTES, w1)) | 0) +
        ((Math.imul(below & EVEN_BYTES, w2) + Math.imul(across & EVEN_BYTES, w3)) | 0);
      const odd =
        ((Math.imul((pixel >>> 8) & EVEN_BYTES, w0) + Math.imul((right >>> 8) & EVEN_BYTES, w1)) | 0) +
        ((Math.imul((below >>> 8) & EVEN_BYTES, w2) + Math.imul((across >>> 8) & EVEN_BYTES, w3)) | 0);
      pixel = ((even >>> 8) & EVEN_BYTES) | (odd & ~EVEN_BYTES);
    }
    if (pixel >>> 24 === 255) out[i] = pixel;
    else if (pixel) out[i] = out[i] ? over(pixel, out[i]!) : pixel;
    u = (u + stepU) | 0;
    v = (v + stepV) | 0;
  }
}

/**
 * Draws a row of pixels. Each gets the colour of one pixel of the picture, the nearest one. This is much faster than
 * `fillLine`, which blends four pixels.
 */
function copyLine(
  out: Int32Array,
  first: number,
  end: number,
  pixels: Int32Array,
  stride: number,
  fromU: number,
  fromV: number,
  stepU: number,
  stepV: number,
): void {
  let u = (fromU + FIXED_ONE / 2) | 0;
  let v = (fromV + FIXED_ONE / 2) | 0;
  for (let i = first; i < end; i++) {
    const pixel = pixels[(Math.imul(v >> 16, stride) + (u >> 16)) | 0]!;
    if (pixel >>> 24 === 255) out[i] = pixel;
    else if (pixel) out[i] = out[i] ? over(pixel, out[i]!) : pixel;
    u = (u + stepU) | 0;
    v = (v + stepV) | 0;
  }
}

let memory = new Uint8ClampedArray(0);

memoryHolders.add({
  id: "mesh-pixels",
  kind: "buffers",
  bytes: () => memory.length,
  free() {
    memory = new Uint8ClampedArray(0);
  },
});

/**
 * Returns an empty image, which is only valid until the next call. Reusing the memory is faster than allocating it.
 */
function emptyImage(width: number, height: number): ImageData {
  const length = 4 * width * height;
  if (memory.length < length) memory = new Uint8ClampedArray(length);
  else memory.fill(0, 0, length);
  return new ImageData(memory.subarray(0, length), width, height);
}

/**
 * Draws the triangles of a deformed picture into an image of the size of `box`, which is an area of the canvas.
 * `places`: corners on the canvas. `texelPlaces`: the same corners in the original picture.
 *
 * The next call overwrites the image. With `rough`, drawing is faster but the picture isn't smooth.
 */
export function drawTriangles(
  triangles: Uint16Array,
  places: Float32Array,
  texelPlaces: Float32Array,
  texels: Texels,
  box: Box,
  rough = false,
): ImageData {
  const image = emptyImage(box.width, box.height);
  const out = new Int32Array(image.data.buffer, 0, box.width * box.height);
  const line = rough ? copyLine : fillLine;
  const isAbove = (p: number, q: number) =>
    places[p + 1]! < places[q + 1]! || (places[p + 1] === places[q + 1] && places[p]! <= places[q]!);
  for (let i = 0; i < triangles.length; i += 3) {
    let a = 2 * triangles[i]!;
    let b = 2 * triangles[i + 1]!;
    let c = 2 * triangles[i + 2]!;
    if (!isAbove(a, b)) [a, b] = [b, a];
    if (!isAbove(b, c)) [b, c] = [c, b];
    if (!isAbove(a, b)) [a, b] = [b, a];
    fill(out, box, texels, places, texelPlaces, [a, b, c], line);
  }
  unpremultiply(out);
  return image;
}
