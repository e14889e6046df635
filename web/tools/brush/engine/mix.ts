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

/** Light on light, both as parts of what is full. */
const sum = (one: number, other: number, full: number, isScreen: boolean): number =>
  isScreen ? one + other - (one * other) / full : Math.min(full, one + other);

function lit(under: number, paint: number, alpha: number, isScreen: boolean): number {
  const was = under >>> 24;
  const fresh = 255 * alpha;
  const all = sum(was, fresh, 255, isScreen);
  const scale = 1 / all;
  let out = ((all + 0.5) | 0) << 24;
  for (let shift = 0; shift < 24; shift += 8) {
    const light = sum(((under >> shift) & 255) * was, ((paint >> shift) & 255) * fresh, 65_025, isScreen);
    out |= Math.min(255, (light * scale + 0.5) | 0) << shift;
  }
  return out;
}

const erased = (under: number, alpha: number): number =>
  (under & ~FULL) | (((under >>> 24) * (1 - alpha) + 0.5) << 24);

/** Lays paint on a picture; its rows may be longer. Canvases would lose a little of a colour with every faint layer. */
export function mix(picture: ImageData, paint: ImageData, opacity: number, blend: Blend): void {
  const under = new Int32Array(picture.data.buffer);
  const over = new Int32Array(paint.data.buffer);
  const [isLight, isScreen, erases] = [
    blend === "add" || blend === "screen",
    blend === "screen",
    blend === "erase",
  ];
  const { width, height } = picture;
  // Much of a picture and of its paint is flat.
  let [lastInk, lastUnder, last] = [0, 0, 0];
  for (let y = 0; y < height; y++) {
    const [row, from] = [y * width, y * paint.width];
    for (let x = 0; x < width; x++) {
      const ink = over[from + x]!;
      if (!(ink >>> 24)) continue;
      const was = under[row + x]!;
      if (ink !== lastInk || was !== lastUnder) {
        const alpha = ((ink >>> 24) / 255) * opacity;
        if (isLight) last = lit(was, ink, alpha, isScreen);
        else last = erases ? erased(was, alpha) : painted(was, ink, alpha);
        lastInk = ink;
        lastUnder = was;
      }
      under[row + x] = last;
    }
  }
}
