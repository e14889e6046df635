/** Flood fill on raw pixels: four bytes each, with colours not multiplied by alpha. */

import type { Box } from "../../core/box";
import { util } from "../../core/util";

/** A pixel with a lower alpha counts as empty, whatever its colour. */
const MIN_VISIBLE_ALPHA = 8;
/** Mark of a pixel whose colour resembles that of the clicked pixel. */
const MATCHING = 255;
/**
 * Mark of a pixel that belongs to the filled area. Pixels with the mark `FOUND_NEXT` are added to the area in the
 * next round.
 */
export const FOUND = 1;
const FOUND_NEXT = 2;

export interface Picture {
  data: Uint8ClampedArray;
  width: number;
  height: number;
}

/**
 * The filled area of a picture. `cells` contains one byte for each pixel of the picture: `FOUND` (1) if the pixel is
 * in the filled area, another value if not. The other fields are the first and last columns and rows of the area.
 */
export interface Region {
  cells: Uint8Array;
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/**
 * Writes `MATCHING` into `matches` for each pixel of `data` that has the wanted colour. `start`: index of the first
 * entry to write.
 */
type Marker = (data: Uint8ClampedArray, matches: Uint8Array, start: number) => void;

/** Returns a function that marks all pixels whose colour is similar to the given one. */
export function colorMarker([r, g, b, a]: Iterable<number>, tolerance: number): Marker {
  // For each channel, a table tells which of the 256 possible values are similar enough. Reading these tables takes a
  // third of the time of comparing each pixel's values.
  const tableOf = (isSimilar: (v: number) => boolean) =>
    Uint8Array.from({ length: 256 }, (_, v) => (isSimilar(v) ? MATCHING : 0));
  const [reds, greens, blues, alphas] = [r!, g!, b!, a!].map((wanted) =>
    tableOf((v) => Math.abs(v - wanted) <= tolerance),
  ) as [Uint8Array, Uint8Array, Uint8Array, Uint8Array];
  const empty = tableOf((v) => a! < MIN_VISIBLE_ALPHA && v < MIN_VISIBLE_ALPHA);
  return (data, matches, start) => {
    const words = new Uint32Array(data.buffer, data.byteOffset, data.length / 4);
    let last = -1;
    let mark = 0;
    for (let n = 0; n < words.length; n++) {
      const word = words[n]!;
      // Painted areas often consist of equal pixels, so reuse the result of the previous one.
      if (word !== last) {
        const i = 4 * n;
        const alpha = data[i + 3]!;
        const near = reds[data[i]!]! & greens[data[i + 1]!]! & blues[data[i + 2]!]! & alphas[alpha]!;
        mark = near | empty[alpha]!;
        last = word;
      }
      matches[start + n] = mark;
    }
  };
}

/**
 * Finds all pixels with the mark `MATCHING` that are connected to the pixel with the index `seed`. Overwrites
 * `matches` with the result, because allocating another array would take longer.
 */
export function connected(matches: Uint8Array, width: number, seed: number, frame: Box): Region {
  const region: Region = { cells: matches, left: width, top: frame.y1, right: 0, bottom: 0 };
  const stack = [seed];
  while (stack.length) {
    const start = stack.pop()!;
    if (matches[start] !== MATCHING) continue;
    const y = Math.floor(start / width);
    const [first, end] = [y * width + frame.x0, y * width + frame.x1];
    let from = start;
    while (from > first && matches[from - 1] === MATCHING) from--;
    let to = from;
    let [above, below] = [false, false];
    for (; to < end && matches[to] === MATCHING; to++) {
      matches[to] = FOUND;
      const up = y > frame.y0 && matches[to - width] === MATCHING;
      if (up && !above) stack.push(to - width);
      above = up;
      const down = y < frame.y1 - 1 && matches[to + width] === MATCHING;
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
 * A fill first covers only the visible part of the picture, which is given as a box. Extends the fill to the rest of
 * the picture: a pixel outside the box is filled if it has the colour that is being replaced, and if the nearest
 * pixel inside the box is filled.
 */
function addOutside(region: Region, width: number, height: number, { x0, y0, x1, y1 }: Box): void {
  const { cells } = region;
  for (let y = 0; y < height; y++) {
    const nearestRow = util.clamp(y, y0, y1 - 1) * width;
    for (let x = 0; x < width; x++) {
      // Skip the visible part, which is filled already. Its columns are `x0` to `x1`, and its rows are `y0` to `y1`.
      if (x === x0 && y >= y0 && y < y1) x = x1;
      const i = y * width + x;
      // Fill a pixel only if it has the colour that is being replaced (`MATCHING`), and if the fill has reached the
      // nearest pixel of the visible part (`FOUND`). So the fill continues straight beyond the visible part.
      if (x >= width || cells[i] !== MATCHING || cells[nearestRow + util.clamp(x, x0, x1 - 1)] !== FOUND)
        continue;
      cells[i] = FOUND;
      region.left = Math.min(region.left, x);
      region.right = Math.max(region.right, x);
      region.top = Math.min(region.top, y);
      region.bottom = Math.max(region.bottom, y);
    }
  }
}

/** Enlarges the filled area by one pixel on all four sides. */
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
      if (beside || cells[i - width] === FOUND || cells[i + width] === FOUND) cells[i] = FOUND_NEXT;
    }
  }
  for (let y = top; y <= bottom; y++) {
    for (let i = y * width + left; i <= y * width + right; i++) if (cells[i] === FOUND_NEXT) cells[i] = FOUND;
  }
  Object.assign(region, { left, right, top, bottom });
}

/**
 * Finds the pixels marked in `matches` that are connected to the pixel (x, y). Overwrites `matches`.
 *
 * `grow`: number of pixels by which the area is enlarged, to cover the soft edge of an outline.
 *
 * `frame`: visible part of the picture in whole pixels.
 */
export function regionOf(
  matches: Uint8Array,
  width: number,
  height: number,
  [x, y]: readonly [number, number],
  grow: number,
  frame?: Box | null,
): Region {
  const isSeen = frame && x >= frame.x0 && x < frame.x1 && y >= frame.y0 && y < frame.y1;
  const inside = isSeen ? frame : { x0: 0, y0: 0, x1: width, y1: height };
  const region = connected(matches, width, y * width + x, inside);
  if (isSeen) addOutside(region, width, height, frame);
  for (let pass = 0; pass < grow; pass++) widen(region, width, height);
  return region;
}

/**
 * Paints a filled area with an opaque colour. `data` contains the pixels to paint: a rectangle of the picture in
 * which the area was found. `left` and `top` are the rectangle's position in this picture.
 */
export function paintRegion(
  { data, width, height }: Picture,
  { cells }: Region,
  pictureWidth: number,
  [left, top]: readonly [number, number],
  [r, g, b]: readonly number[],
): void {
  const [paint] = new Uint32Array(new Uint8ClampedArray([r!, g!, b!, 255]).buffer);
  const pixels = new Uint32Array(data.buffer, data.byteOffset, width * height);
  for (let row = 0; row < height; row++) {
    const from = (top + row) * pictureWidth + left;
    for (let x = 0; x < width; x++) if (cells[from + x] === FOUND) pixels[row * width + x] = paint!;
  }
}

/**
 * Fills the connected area of similar colour around (x, y) with an opaque colour. Returns the box of the filled area;
 * its last column and row are inside the area.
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
  const matches = new Uint8Array(width * height);
  colorMarker(data.subarray(seed, seed + 4), tolerance)(data, matches, 0);
  const region = regionOf(matches, width, height, [x, y], grow, frame);
  paintRegion(picture, region, width, [0, 0], color);
  const { left, top, right, bottom } = region;
  return { left, top, right, bottom };
}
