import type { Box } from "./mesh";

/** The first and the third byte of a pixel; the others are taken with them after a shift. */
const EVEN = 0x00ff00ff;
const HALF = 0x00800080;

const isBlended = (alpha: number) => alpha > 0 && alpha < 255;

/** Divides two products of a byte and a byte by 255, rounded. */
const by255 = (pair: number): number => ((pair + HALF + (((pair + HALF) >>> 8) & EVEN)) >>> 8) & EVEN;

/** Pixels whose colours weigh as much as they cover: otherwise the colour of empty ones would shine through. */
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
    const green = by255(Math.imul((pixel >>> 8) & 255, alpha)) << 8;
    pixels[i] = (alpha << 24) | green | by255(Math.imul(pixel & EVEN, alpha));
  }
  return { pixels, stride: width };
}

/** 255 / alpha, in parts of 65536. */
const PARTS = Int32Array.from({ length: 256 }, (_, alpha) => (alpha ? Math.ceil((255 * 65_536) / alpha) : 0));

function restored(pixels: Int32Array): void {
  for (let i = 0; i < pixels.length; i++) {
    const pixel = pixels[i]!;
    const alpha = pixel >>> 24;
    if (!isBlended(alpha)) continue;
    const factor = PARTS[alpha]!;
    // Rounding may have left a colour a little above its alpha.
    const red = Math.min(255, (Math.imul(pixel & 255, factor) + 32_768) >> 16);
    const green = Math.min(255, (Math.imul((pixel >>> 8) & 255, factor) + 32_768) >> 16);
    const blue = Math.min(255, (Math.imul((pixel >>> 16) & 255, factor) + 32_768) >> 16);
    pixels[i] = (alpha << 24) | (blue << 16) | (green << 8) | red;
  }
}

/** One pixel over another; both weigh as much as they cover. */
function over(pixel: number, under: number): number {
  const rest = 255 - (pixel >>> 24);
  const odd = by255(Math.imul((under >>> 8) & EVEN, rest)) << 8;
  return pixel + (odd | by255(Math.imul(under & EVEN, rest)));
}

const ONE = 65_536;
/** Half of the finest step between two pixels. */
const NEAR = ONE / 32;

/** Where an edge crosses a line. Both triangles at it get the same answer: no pixel is missed or met twice. */
const crossing = (ax: number, ay: number, bx: number, by: number, y: number): number =>
  ax + ((y - ay) * (bx - ax)) / (by - ay);

/** Draws the triangle of three corners, from the top one down; each pixel whose centre it covers is drawn once. */
function fill(
  out: Int32Array,
  { left, top, width, height }: Box,
  { pixels, stride }: Texels,
  places: Float32Array,
  at: Float32Array,
  [a, b, c]: [number, number, number],
  line: typeof fillLine,
): void {
  const [ax, ay] = [places[a]! - left, places[a + 1]! - top];
  const [bx, by] = [places[b]! - left, places[b + 1]! - top];
  const [cx, cy] = [places[c]! - left, places[c + 1]! - top];
  const area = (bx - ax) * (cy - ay) - (cx - ax) * (by - ay);
  if (!(Math.abs(area) > 1e-8)) return;
  const [bu, bv] = [at[b]! - at[a]!, at[b + 1]! - at[a + 1]!];
  const [cu, cv] = [at[c]! - at[a]!, at[c + 1]! - at[a + 1]!];
  const ux = (bu * (cy - ay) - cu * (by - ay)) / area;
  const uy = (cu * (bx - ax) - bu * (cx - ax)) / area;
  const vx = (bv * (cy - ay) - cv * (by - ay)) / area;
  const vy = (cv * (bx - ax) - bv * (cx - ax)) / area;
  const stepU = Math.round(ux * ONE);
  const stepV = Math.round(vx * ONE);
  const last = Math.min(height, Math.ceil(cy - 0.5));
  for (let row = Math.max(0, Math.ceil(ay - 0.5)); row < last; row++) {
    const y = row + 0.5;
    const long = crossing(ax, ay, cx, cy, y);
    const short = y < by ? crossing(ax, ay, bx, by, y) : crossing(bx, by, cx, cy, y);
    const first = Math.max(0, Math.ceil(Math.min(long, short) - 0.5));
    const end = row * width + Math.min(width, Math.ceil(Math.max(long, short) - 0.5));
    // Two statements: a pair would be new memory for every row.
    const dx = first + 0.5 - ax;
    const dy = y - ay;
    const u = ((at[a]! + dx * ux + dy * uy - 0.5) * ONE + NEAR) | 0;
    const v = ((at[a + 1]! + dx * vx + dy * vy - 0.5) * ONE + NEAR) | 0;
    line(out, row * width + first, end, pixels, stride, u, v, stepU, stepV);
  }
}

/** A run of pixels. Whole numbers all the way: what the browser makes of this is several times faster. */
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
    const at = (Math.imul(v >> 16, stride) + (u >> 16)) | 0;
    let pixel = pixels[at]!;
    const right = pixels[at + 1]!;
    const below = pixels[at + stride]!;
    const across = pixels[at + stride + 1]!;
    if (pixel !== right || pixel !== below || pixel !== across) {
      // In sixteenths of a pixel, so that the four weights make 256.
      const f = (u >> 12) & 15;
      const g = (v >> 12) & 15;
      const w3 = Math.imul(f, g);
      const w1 = ((f << 4) - w3) | 0;
      const w2 = ((g << 4) - w3) | 0;
      const w0 = (256 - (f << 4) - w2) | 0;
      const even =
        ((Math.imul(pixel & EVEN, w0) + Math.imul(right & EVEN, w1)) | 0) +
        ((Math.imul(below & EVEN, w2) + Math.imul(across & EVEN, w3)) | 0);
      const odd =
        ((Math.imul((pixel >>> 8) & EVEN, w0) + Math.imul((right >>> 8) & EVEN, w1)) | 0) +
        ((Math.imul((below >>> 8) & EVEN, w2) + Math.imul((across >>> 8) & EVEN, w3)) | 0);
      pixel = ((even >>> 8) & EVEN) | (odd & ~EVEN);
    }
    if (pixel >>> 24 === 255) out[i] = pixel;
    else if (pixel) out[i] = out[i] ? over(pixel, out[i]!) : pixel;
    u = (u + stepU) | 0;
    v = (v + stepV) | 0;
  }
}

/** The same with the nearest pixel alone, in a fraction of the time. */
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
  let u = (fromU + ONE / 2) | 0;
  let v = (fromV + ONE / 2) | 0;
  for (let i = first; i < end; i++) {
    const pixel = pixels[(Math.imul(v >> 16, stride) + (u >> 16)) | 0]!;
    if (pixel >>> 24 === 255) out[i] = pixel;
    else if (pixel) out[i] = out[i] ? over(pixel, out[i]!) : pixel;
    u = (u + stepU) | 0;
    v = (v + stepV) | 0;
  }
}

let memory = new Uint8ClampedArray(0);

/** An empty picture; only valid until the next one, as new memory costs more than drawing a part of it. */
function emptyImage(width: number, height: number): ImageData {
  const length = 4 * width * height;
  if (memory.length < length) memory = new Uint8ClampedArray(length);
  else memory.fill(0, 0, length);
  return new ImageData(memory.subarray(0, length), width, height);
}

/**
 * Draws triangles of a picture into the box: `places` are its corners on the target, `at` those in the picture. The
 * answer is only valid until the next call. A rough one is made of the nearest pixels, without blending them.
 */
export function drawTriangles(
  triangles: Uint16Array,
  places: Float32Array,
  at: Float32Array,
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
    fill(out, box, texels, places, at, [a, b, c], line);
  }
  restored(out);
  return image;
}
