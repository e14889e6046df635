import type { Blend } from "./params";

const FULL = 0xff000000;

/** Each colour is rounded once, towards what it is: on its own colour paint changes nothing, however often it comes. */
const between = (from: number, to: number, part: number, shift: number): number => {
  const was = (from >> shift) & 255;
  return ((was + (((to >> shift) & 255) - was) * part + 0.5) | 0) << shift;
};

function painted(under: number, paint: number, alpha: number): number {
  if (alpha === 1) return paint;
  const was = (under >>> 24) / 255;
  const all = alpha + was * (1 - alpha);
  const part = alpha / all;
  const colour =
    between(under, paint, part, 0) | between(under, paint, part, 8) | between(under, paint, part, 16);
  return colour | (((all * 255 + 0.5) | 0) << 24);
}

/** Light on light; both are multiplied by their alpha. */
type Sum = (one: number, other: number) => number;
const sums: Partial<Record<Blend, Sum>> = {
  add: (one, other) => Math.min(1, one + other),
  screen: (one, other) => one + other - one * other,
};

function lit(under: number, paint: number, alpha: number, sum: Sum): number {
  const was = (under >>> 24) / 255;
  const all = sum(was, alpha);
  let out = Math.round(all * 255) << 24;
  for (let shift = 0; shift < 24; shift += 8) {
    const light = sum((((under >> shift) & 255) / 255) * was, (((paint >> shift) & 255) / 255) * alpha);
    out |= Math.min(255, Math.round((255 * light) / all)) << shift;
  }
  return out;
}

const erased = (under: number, alpha: number): number =>
  (under & ~FULL) | (((under >>> 24) * (1 - alpha) + 0.5) << 24);

/** Lays paint on a picture; its rows may be longer. Canvases would lose a little of a colour with every faint layer. */
export function mix(picture: ImageData, paint: ImageData, opacity: number, blend: Blend): void {
  const under = new Uint32Array(picture.data.buffer);
  const over = new Uint32Array(paint.data.buffer);
  const sum = sums[blend];
  const { width, height } = picture;
  for (let y = 0; y < height; y++) {
    const [row, from] = [y * width, y * paint.width];
    for (let x = 0; x < width; x++) {
      const ink = over[from + x]!;
      if (!(ink >>> 24)) continue;
      const at = row + x;
      const alpha = ((ink >>> 24) / 255) * opacity;
      if (sum) under[at] = lit(under[at]!, ink, alpha, sum);
      else under[at] = blend === "erase" ? erased(under[at]!, alpha) : painted(under[at]!, ink, alpha);
    }
  }
}
