/**
 * This file replaces the canvas's blur filter in browsers that have none. Three box blurs in a row approximate a
 * Gaussian blur.
 */

function boxRadii(sigma: number): number[] {
  const variance = 12 * sigma * sigma;
  const ideal = Math.floor(Math.sqrt(variance / 3 + 1));
  const low = ideal % 2 === 0 ? ideal - 1 : ideal;
  const count = Math.round((variance - 3 * low * low - 12 * low - 9) / (-4 * low - 4));
  return [0, 1, 2].map((pass) => ((pass < count ? low : low + 2) - 1) / 2);
}

/**
 * Averages each sample with `radius` neighbours on either side in its row. Beyond the edges the last sample is
 * repeated.
 */
export function blurRows(from: Float32Array, to: Float32Array, radius: number, w: number, h: number): void {
  const part = 1 / (2 * radius + 1);
  for (let row = 0; row < w * h; row += w) {
    const last = row + w - 1;
    let sum = from[row] * radius;
    for (let i = 0; i < radius; i++) sum += from[Math.min(row + i, last)];
    for (let at = row; at <= last; at++) {
      sum += from[Math.min(at + radius, last)];
      to[at] = sum * part;
      sum -= from[Math.max(at - radius, row)];
    }
  }
}

/**
 * Averages each sample with `radius` neighbours above and below. All columns are processed together, row by row,
 * because this follows the order of the pixels in memory.
 */
export function blurColumns(
  from: Float32Array,
  to: Float32Array,
  radius: number,
  w: number,
  h: number,
): void {
  const part = 1 / (2 * radius + 1);
  const last = (h - 1) * w;
  const sums = new Float64Array(w);
  for (let x = 0; x < w; x++) sums[x] = from[x] * radius;
  for (let i = 0; i < radius; i++) {
    const row = Math.min(i * w, last);
    for (let x = 0; x < w; x++) sums[x] += from[row + x];
  }
  for (let row = 0; row <= last; row += w) {
    const next = Math.min(row + radius * w, last);
    const gone = Math.max(row - radius * w, 0);
    for (let x = 0; x < w; x++) {
      const sum = sums[x] + from[next + x];
      to[row + x] = sum * part;
      sums[x] = sum - from[gone + x];
    }
  }
}

function blurChannel(
  channel: Float32Array,
  spare: Float32Array,
  w: number,
  h: number,
  radii: number[],
): void {
  for (const radius of radii) {
    if (radius < 1) continue;
    blurRows(channel, spare, radius, w, h);
    blurColumns(spare, channel, radius, w, h);
  }
}

/** Blurs RGBA pixels in place. The colours are premultiplied, so transparent pixels don't darken the edges. */
function blurPixels(data: Uint8ClampedArray, w: number, h: number, sigma: number): void {
  const count = w * h;
  const radii = boxRadii(sigma);
  const spare = new Float32Array(count);
  const alpha = new Float32Array(count);
  for (let i = 0; i < count; i++) alpha[i] = data[i * 4 + 3];
  const colours = [0, 1, 2].map((c) => {
    const channel = new Float32Array(count);
    for (let i = 0; i < count; i++) channel[i] = (data[i * 4 + c] * alpha[i]) / 255;
    blurChannel(channel, spare, w, h, radii);
    return channel;
  });
  blurChannel(alpha, spare, w, h, radii);
  for (let i = 0; i < count; i++) {
    data[i * 4 + 3] = alpha[i];
    if (alpha[i] <= 0.5) continue;
    const scale = 255 / alpha[i];
    for (let c = 0; c < 3; c++) data[i * 4 + c] = Math.min(255, colours[c][i] * scale);
  }
}

function hasWorkingFilter(): boolean {
  try {
    const ctx = document.createElement("canvas").getContext("2d")!;
    ctx.filter = "blur(2px)";
    return ctx.filter === "blur(2px)";
  } catch {
    return false;
  }
}

export const blur = {
  /** Whether the browser's canvas has its own blur filter. */
  canvasFilterOK: typeof document !== "undefined" && hasWorkingFilter(),

  /** Returns a new canvas with a region of `src`, blurred with the standard deviation `sigma`. */
  blurCanvas(
    src: HTMLCanvasElement | OffscreenCanvas,
    sigma: number,
    sx = 0,
    sy = 0,
    w = src.width,
    h = src.height,
  ): HTMLCanvasElement {
    const canvas = document.createElement("canvas");
    canvas.width = w;
    canvas.height = h;
    const ctx = canvas.getContext("2d")!;
    ctx.drawImage(src, -sx, -sy);
    if (!(sigma > 0.3) || w < 2 || h < 2) return canvas;
    const image = ctx.getImageData(0, 0, w, h);
    blurPixels(image.data, w, h, sigma);
    ctx.putImageData(image, 0, 0);
    return canvas;
  },
};
