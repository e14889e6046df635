import { type Box, type Mesh, TRIANGLES } from "./mesh";

/** Two colours of a pixel at a time. */
const EVEN = 0x00ff00ff;
const HALF = 0x00800080;

const isBlended = (alpha: number) => alpha > 0 && alpha < 255;

/** Divides both products of a byte and a byte by 255, rounded. */
const by255 = (pair: number): number => ((pair + HALF + (((pair + HALF) >>> 8) & EVEN)) >>> 8) & EVEN;

/** Colours weigh as much as they cover: otherwise the invisible colour of empty pixels would shine through. */
function premultiplied(pixels: Int32Array): Int32Array {
  for (let i = 0; i < pixels.length; i++) {
    const pixel = pixels[i]!;
    const alpha = pixel >>> 24;
    if (!isBlended(alpha)) continue;
    const green = by255(Math.imul((pixel >>> 8) & 255, alpha)) << 8;
    pixels[i] = (alpha << 24) | green | by255(Math.imul(pixel & EVEN, alpha));
  }
  return pixels;
}

/** 255 / alpha, in parts of 65536. */
const PARTS = Float64Array.from({ length: 256 }, (_, alpha) =>
  alpha ? Math.ceil((255 * 65_536) / alpha) : 0,
);

function restored(pixels: Int32Array): void {
  for (let i = 0; i < pixels.length; i++) {
    const pixel = pixels[i]!;
    const alpha = pixel >>> 24;
    if (!isBlended(alpha)) continue;
    const factor = PARTS[alpha]!;
    // Rounding may have left a colour a little above its alpha.
    const red = Math.min(255, ((pixel & 255) * factor + 32_768) >>> 16);
    const green = Math.min(255, (((pixel >>> 8) & 255) * factor + 32_768) >>> 16);
    const blue = Math.min(255, (((pixel >>> 16) & 255) * factor + 32_768) >>> 16);
    pixels[i] = (alpha << 24) | (blue << 16) | (green << 8) | red;
  }
}

const ONE = 65_536;

/** Between two pixels, whose colours are taken in pairs; `f` goes from 0 to 256. */
const mixed = (a: number, b: number, f: number): number => {
  const even = (Math.imul(a & EVEN, 256 - f) + Math.imul(b & EVEN, f)) >>> 8;
  const odd = Math.imul((a >>> 8) & EVEN, 256 - f) + Math.imul((b >>> 8) & EVEN, f);
  return (even & EVEN) | (odd & ~EVEN);
};

interface Corner {
  x: number;
  y: number;
  u: number;
  v: number;
}

/** Where an edge crosses a line. Both triangles at the edge get the same answer, so no pixel is missed or met twice. */
const crossing = (upper: Corner, lower: Corner, y: number): number =>
  upper.x + ((y - upper.y) * (lower.x - upper.x)) / (lower.y - upper.y);

/** Draws one triangle of the picture; each pixel whose centre it covers is written once. */
function fill(
  out: Int32Array,
  { width, height }: Box,
  picture: Int32Array,
  stride: number,
  corners: [Corner, Corner, Corner],
): void {
  const [a, b, c] = corners.sort((p, q) => p.y - q.y || p.x - q.x);
  const [bx, by, cx, cy] = [b.x - a.x, b.y - a.y, c.x - a.x, c.y - a.y];
  const area = bx * cy - cx * by;
  if (!Number.isFinite(area) || Math.abs(area) < 1e-8) return;
  const across = (pb: number, pc: number) => (pb * cy - pc * by) / area;
  const down = (pb: number, pc: number) => (pc * bx - pb * cx) / area;
  const [ux, uy] = [across(b.u - a.u, c.u - a.u), down(b.u - a.u, c.u - a.u)];
  const [vx, vy] = [across(b.v - a.v, c.v - a.v), down(b.v - a.v, c.v - a.v)];
  const [stepU, stepV] = [Math.round(ux * ONE), Math.round(vx * ONE)];
  const last = Math.min(height, Math.ceil(c.y - 0.5));
  for (let row = Math.max(0, Math.ceil(a.y - 0.5)); row < last; row++) {
    const y = row + 0.5;
    const long = crossing(a, c, y);
    const short = y < b.y ? crossing(a, b, y) : crossing(b, c, y);
    const first = Math.max(0, Math.ceil(Math.min(long, short) - 0.5));
    const end = Math.min(width, Math.ceil(Math.max(long, short) - 0.5));
    const [dx, dy] = [first + 0.5 - a.x, y - a.y];
    let u = ((a.u + dx * ux + dy * uy - 0.5) * ONE) | 0;
    let v = ((a.v + dx * vx + dy * vy - 0.5) * ONE) | 0;
    for (let at = row * width + first; at < row * width + end; at++) {
      const from = (v >> 16) * stride + (u >> 16);
      const f = (u >> 8) & 255;
      const p = picture[from]!;
      const q = picture[from + stride + 1]!;
      const right = picture[from + 1]!;
      const below = picture[from + stride]!;
      const flat = p === q && p === right && p === below;
      out[at] = flat ? p : mixed(mixed(p, right, f), mixed(below, q, f), (v >> 8) & 255);
      u += stepU;
      v += stepV;
    }
  }
}

/** Draws the picture through the mesh, into the box of the target. */
export function drawMesh({ places, texels }: Mesh, picture: ImageData, box: Box): ImageData {
  const out = new ImageData(box.width, box.height);
  const target = new Int32Array(out.data.buffer);
  const source = premultiplied(new Int32Array(picture.data.buffer));
  const corner = (i: number): Corner => {
    const at = 2 * TRIANGLES[i]!;
    return {
      x: places[at]! - box.left,
      y: places[at + 1]! - box.top,
      u: texels[at]!,
      v: texels[at + 1]!,
    };
  };
  for (let i = 0; i < TRIANGLES.length; i += 3) {
    fill(target, box, source, picture.width, [corner(i), corner(i + 1), corner(i + 2)]);
  }
  restored(target);
  return out;
}
