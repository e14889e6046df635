/** Flood fill on plain pixels: four bytes each, colours not multiplied by their alpha. */

import type { Box } from "../../core/box";
import { util } from "../../core/util";

/** Below this alpha a pixel counts as empty, whatever colour it has. */
const EMPTY = 8;
/** The whole pixel is meant. */
const MARK = 255;

export interface Picture {
  data: Uint8ClampedArray;
  width: number;
  height: number;
}

/** The marked pixels and the edges of the box around them, the last ones included. */
interface Region {
  mask: Uint8Array;
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Marks in `like`, from `at` on, those of the given pixels that are meant. */
type Marker = (data: Uint8ClampedArray, like: Uint8Array, at: number) => void;

/** Means every pixel like the one given. */
export function alike([r, g, b, a]: Iterable<number>, tolerance: number): Marker {
  // A table for each channel takes a third of the time of comparisons.
  const table = (fits: (v: number) => boolean) =>
    Uint8Array.from({ length: 256 }, (_, v) => (fits(v) ? MARK : 0));
  const [reds, greens, blues, alphas] = [r!, g!, b!, a!].map((own) =>
    table((v) => Math.abs(v - own) <= tolerance),
  ) as [Uint8Array, Uint8Array, Uint8Array, Uint8Array];
  const empty = table((v) => a! < EMPTY && v < EMPTY);
  return (data, like, at) => {
    for (let i = 0; i < data.length; i += 4) {
      const alpha = data[i + 3]!;
      const near = reds[data[i]!]! & greens[data[i + 1]!]! & blues[data[i + 2]!]! & alphas[alpha]!;
      like[at++] = near | empty[alpha]!;
    }
  };
}

/** Marks what is connected to the seed, run by run; `like` is used up on the way. */
export function connected(like: Uint8Array, width: number, height: number, seed: number): Region {
  const mask = new Uint8Array(like.length);
  const region: Region = { mask, left: width, top: height, right: 0, bottom: 0 };
  const stack = [seed];
  while (stack.length) {
    const start = stack.pop()!;
    if (!like[start]) continue;
    const row = start - (start % width);
    let from = start;
    while (from > row && like[from - 1]) from--;
    let to = from;
    let [above, below] = [false, false];
    for (; to < row + width && like[to]; to++) {
      like[to] = 0;
      mask[to] = MARK;
      const up = row > 0 && like[to - width] === MARK;
      if (up && !above) stack.push(to - width);
      above = up;
      const down = like[to + width] === MARK;
      if (down && !below) stack.push(to + width);
      below = down;
    }
    region.left = Math.min(region.left, from - row);
    region.right = Math.max(region.right, to - 1 - row);
    region.top = Math.min(region.top, row / width);
    region.bottom = Math.max(region.bottom, row / width);
  }
  return region;
}

/**
 * The same inside a frame; what lies outside goes with the nearest pixel inside. Lines that reach the frame's edges close
 * a region, though the picture goes on behind them.
 */
function connectedInside(like: Uint8Array, width: number, height: number, seed: number, frame: Box): Region {
  const { x0, y0, x1, y1 } = frame;
  const inner = new Uint8Array(like.length);
  for (let y = y0; y < y1; y++) inner.set(like.subarray(y * width + x0, y * width + x1), y * width + x0);
  const region = connected(inner, width, height, seed);
  const { mask } = region;
  for (let y = 0; y < height; y++) {
    const row = util.clamp(y, y0, y1 - 1) * width;
    for (let x = 0; x < width; x++) {
      // The inside is done.
      if (x === x0 && y >= y0 && y < y1) x = x1;
      if (x >= width || !like[y * width + x] || !mask[row + util.clamp(x, x0, x1 - 1)]) continue;
      mask[y * width + x] = MARK;
      region.left = Math.min(region.left, x);
      region.right = Math.max(region.right, x);
      region.top = Math.min(region.top, y);
      region.bottom = Math.max(region.bottom, y);
    }
  }
  return region;
}

/** Takes in the direct neighbours of all marked pixels. */
function widen(region: Region, width: number, height: number): void {
  const old = region.mask.slice();
  const left = Math.max(0, region.left - 1);
  const right = Math.min(width - 1, region.right + 1);
  const top = Math.max(0, region.top - 1);
  const bottom = Math.min(height - 1, region.bottom + 1);
  for (let y = top; y <= bottom; y++) {
    for (let x = left, i = y * width + left; x <= right; x++, i++) {
      if (old[i]) continue;
      const near = (x > 0 && old[i - 1]) || (x < width - 1 && old[i + 1]) || old[i - width] || old[i + width];
      if (near) region.mask[i] = MARK;
    }
  }
  Object.assign(region, { left, right, top, bottom });
}

/**
 * Fills the pixels that are connected to (x, y) and like it with an opaque colour. `grow`: by so many pixels the
 * region is widened, over the soft edge of an outline. `frame`: what is seen of the picture, in whole pixels. The box
 * that was filled, its last pixels included.
 */
export function flood(
  picture: Picture,
  x: number,
  y: number,
  [r, g, b]: readonly number[],
  tolerance: number,
  grow: number,
  frame?: Box | null,
): Omit<Region, "mask"> {
  const { data, width, height } = picture;
  const seed = y * width + x;
  const like = new Uint8Array(width * height);
  alike(data.subarray(seed * 4, seed * 4 + 4), tolerance)(data, like, 0);
  const isSeen = frame && x >= frame.x0 && x < frame.x1 && y >= frame.y0 && y < frame.y1;
  const region = isSeen
    ? connectedInside(like, width, height, seed, frame)
    : connected(like, width, height, seed);
  for (let pass = 0; pass < grow; pass++) widen(region, width, height);
  const color = new Uint8ClampedArray([r!, g!, b!, 255]);
  const [paint] = new Uint32Array(color.buffer);
  const pixels = new Uint32Array(data.buffer, data.byteOffset, width * height);
  for (let row = region.top; row <= region.bottom; row++) {
    const end = row * width + region.right;
    for (let i = row * width + region.left; i <= end; i++) if (region.mask[i]) pixels[i] = paint!;
  }
  const { left, top, right, bottom } = region;
  return { left, top, right, bottom };
}
