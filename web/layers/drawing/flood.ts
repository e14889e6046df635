/** Flood fill on plain pixels: four bytes each, colours not multiplied by their alpha. */

import type { Box } from "../../core/box";
import { util } from "../../core/util";

/** Below this alpha a pixel counts as empty, whatever colour it has. */
const EMPTY = 8;
/** The whole pixel is meant. */
const MARK = 255;
/** Such a pixel is connected to the one that was pressed; it will be in the next turn. */
export const FOUND = 1;
const NEXT = 2;

export interface Picture {
  data: Uint8ClampedArray;
  width: number;
  height: number;
}

/** The pixels that were found, and the edges of the box around them, the last ones included. */
export interface Region {
  cells: Uint8Array;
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
    const words = new Uint32Array(data.buffer, data.byteOffset, data.length / 4);
    let last = -1;
    let mark = 0;
    for (let n = 0; n < words.length; n++) {
      const word = words[n]!;
      // Painted areas are mostly flat.
      if (word !== last) {
        const i = 4 * n;
        const alpha = data[i + 3]!;
        const near = reds[data[i]!]! & greens[data[i + 1]!]! & blues[data[i + 2]!]! & alphas[alpha]!;
        mark = near | empty[alpha]!;
        last = word;
      }
      like[at + n] = mark;
    }
  };
}

/**
 * Finds what is connected to the seed, run by run, among the marked pixels of a frame. It is noted in the same list, as
 * fresh memory for another one would take longer.
 */
export function connected(like: Uint8Array, width: number, seed: number, frame: Box): Region {
  const region: Region = { cells: like, left: width, top: frame.y1, right: 0, bottom: 0 };
  const stack = [seed];
  while (stack.length) {
    const start = stack.pop()!;
    if (like[start] !== MARK) continue;
    const y = Math.floor(start / width);
    const [first, end] = [y * width + frame.x0, y * width + frame.x1];
    let from = start;
    while (from > first && like[from - 1] === MARK) from--;
    let to = from;
    let [above, below] = [false, false];
    for (; to < end && like[to] === MARK; to++) {
      like[to] = FOUND;
      const up = y > frame.y0 && like[to - width] === MARK;
      if (up && !above) stack.push(to - width);
      above = up;
      const down = y < frame.y1 - 1 && like[to + width] === MARK;
      if (down && !below) stack.push(to + width);
      below = down;
    }
    region.left = Math.min(region.left, from - y * width);
    region.right = Math.max(region.right, to - 1 - y * width);
    region.top = Math.min(region.top, y);
    region.bottom = Math.max(region.bottom, y);
  }
  return region;
}

/**
 * What lies outside of the frame goes with the nearest pixel inside. Lines that reach the frame's edges close a region,
 * though the picture goes on behind them.
 */
function addOutside(region: Region, width: number, height: number, { x0, y0, x1, y1 }: Box): void {
  const { cells } = region;
  for (let y = 0; y < height; y++) {
    const row = util.clamp(y, y0, y1 - 1) * width;
    for (let x = 0; x < width; x++) {
      // The inside is done.
      if (x === x0 && y >= y0 && y < y1) x = x1;
      const i = y * width + x;
      if (x >= width || cells[i] !== MARK || cells[row + util.clamp(x, x0, x1 - 1)] !== FOUND) continue;
      cells[i] = FOUND;
      region.left = Math.min(region.left, x);
      region.right = Math.max(region.right, x);
      region.top = Math.min(region.top, y);
      region.bottom = Math.max(region.bottom, y);
    }
  }
}

/** Takes in the direct neighbours of all pixels that were found. */
function widen(region: Region, width: number, height: number): void {
  const { cells } = region;
  const left = Math.max(0, region.left - 1);
  const right = Math.min(width - 1, region.right + 1);
  const top = Math.max(0, region.top - 1);
  const bottom = Math.min(height - 1, region.bottom + 1);
  for (let y = top; y <= bottom; y++) {
    for (let x = left, i = y * width + left; x <= right; x++, i++) {
      if (cells[i] === FOUND) continue;
      const beside = (x > 0 && cells[i - 1] === FOUND) || (x < width - 1 && cells[i + 1] === FOUND);
      if (beside || cells[i - width] === FOUND || cells[i + width] === FOUND) cells[i] = NEXT;
    }
  }
  for (let y = top; y <= bottom; y++) {
    for (let i = y * width + left; i <= y * width + right; i++) if (cells[i] === NEXT) cells[i] = FOUND;
  }
  Object.assign(region, { left, right, top, bottom });
}

/**
 * What is connected to (x, y) of the marked pixels, whose list is used up. `grow`: by so many pixels the region is
 * widened, over the soft edge of an outline. `frame`: what is seen of the picture, in whole pixels.
 */
export function regionOf(
  like: Uint8Array,
  width: number,
  height: number,
  [x, y]: readonly [number, number],
  grow: number,
  frame?: Box | null,
): Region {
  const isSeen = frame && x >= frame.x0 && x < frame.x1 && y >= frame.y0 && y < frame.y1;
  const inside = isSeen ? frame : { x0: 0, y0: 0, x1: width, y1: height };
  const region = connected(like, width, y * width + x, inside);
  if (isSeen) addOutside(region, width, height, frame);
  for (let pass = 0; pass < grow; pass++) widen(region, width, height);
  return region;
}

/** Gives the region an opaque colour. The image begins at (left, top) of the region's picture. */
export function paintRegion(
  { data, width, height }: Picture,
  { cells }: Region,
  cellsWidth: number,
  [left, top]: readonly [number, number],
  [r, g, b]: readonly number[],
): void {
  const [paint] = new Uint32Array(new Uint8ClampedArray([r!, g!, b!, 255]).buffer);
  const pixels = new Uint32Array(data.buffer, data.byteOffset, width * height);
  for (let row = 0; row < height; row++) {
    const from = (top + row) * cellsWidth + left;
    for (let x = 0; x < width; x++) if (cells[from + x] === FOUND) pixels[row * width + x] = paint!;
  }
}

/**
 * Fills the pixels that are connected to (x, y) and like it with an opaque colour. The box that was filled, its last
 * pixels included.
 */
export function flood(
  picture: Picture,
  x: number,
  y: number,
  color: readonly number[],
  tolerance: number,
  grow: number,
  frame?: Box | null,
): Omit<Region, "cells"> {
  const { data, width, height } = picture;
  const seed = 4 * (y * width + x);
  const like = new Uint8Array(width * height);
  alike(data.subarray(seed, seed + 4), tolerance)(data, like, 0);
  const region = regionOf(like, width, height, [x, y], grow, frame);
  paintRegion(picture, region, width, [0, 0], color);
  const { left, top, right, bottom } = region;
  return { left, top, right, bottom };
}
