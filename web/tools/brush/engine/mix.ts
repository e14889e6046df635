import type { Blend } from "./params";

const OPAQUE = 0xff000000;

/**
 * Mixes one colour channel. The result is rounded towards the old value, so painting a colour onto itself changes
 * nothing, however often it is repeated.
 */
const mixChannel = (from: number, to: number, share: number, shift: number): number => {
  const oldValue = (from >> shift) & 255;
  return ((oldValue + (((to >> shift) & 255) - oldValue) * share + 0.5) | 0) << shift;
};

function mixNormal(under: number, paint: number, alpha: number): number {
  if (alpha === 1) return paint;
  const oldAlpha = (under >>> 24) / 255;
  const all = alpha + oldAlpha * (1 - alpha);
  const part = alpha / all;
  const colour =
    mixChannel(under, paint, part, 0) |
    mixChannel(under, paint, part, 8) |
    mixChannel(under, paint, part, 16);
  return colour | (((all * 255 + 0.5) | 0) << 24);
}

/**
 * Adds two brightness values between 0 and `full`. With `isScreen`, they are added as in the blend mode "screen",
 * otherwise as in the blend mode "add".
 */
const addLight = (one: number, other: number, full: number, isScreen: boolean): number =>
  isScreen ? one + other - (one * other) / full : Math.min(full, one + other);

function mixLight(under: number, paint: number, alpha: number, isScreen: boolean): number {
  const oldAlpha = under >>> 24;
  const fresh = 255 * alpha;
  const all = addLight(oldAlpha, fresh, 255, isScreen);
  const scale = 1 / all;
  let out = ((all + 0.5) | 0) << 24;
  for (let shift = 0; shift < 24; shift += 8) {
    const light = addLight(
      ((under >> shift) & 255) * oldAlpha,
      ((paint >> shift) & 255) * fresh,
      65_025,
      isScreen,
    );
    out |= Math.min(255, (light * scale + 0.5) | 0) << shift;
  }
  return out;
}

const erased = (under: number, alpha: number): number =>
  (under & ~OPAQUE) | (((under >>> 24) * (1 - alpha) + 0.5) << 24);

/**
 * Mixes the painted pixels of a stroke into a picture. The rows of `paint` may be longer than those of `picture`. A
 * canvas isn't used for mixing, because its rounding errors would change the colour a little with every faint layer
 * of paint.
 */
export function mix(picture: ImageData, paint: ImageData, opacity: number, blend: Blend): void {
  const under = new Int32Array(picture.data.buffer);
  const paintPixels = new Int32Array(paint.data.buffer);
  const [isLight, isScreen, erases] = [
    blend === "add" || blend === "screen",
    blend === "screen",
    blend === "erase",
  ];
  const { width, height } = picture;
  // Neighbouring pixels are often equal, so the last result is reused.
  let [lastInk, lastUnder, last] = [0, 0, 0];
  for (let y = 0; y < height; y++) {
    const [row, from] = [y * width, y * paint.width];
    for (let x = 0; x < width; x++) {
      const ink = paintPixels[from + x]!;
      if (!(ink >>> 24)) continue;
      const oldPixel = under[row + x]!;
      if (ink !== lastInk || oldPixel !== lastUnder) {
        const alpha = ((ink >>> 24) / 255) * opacity;
        if (isLight) last = mixLight(oldPixel, ink, alpha, isScreen);
        else last = erases ? erased(oldPixel, alpha) : mixNormal(oldPixel, ink, alpha);
        lastInk = ink;
        lastUnder = oldPixel;
      }
      under[row + x] = last;
    }
  }
}
