import type { Box } from "../../../../core/box";
import type { SelectionOp } from "../../selection-api";

/** Functions for the masks of selections, which have one byte per pixel, row by row. */

/**
 * A mask without partly selected pixels. `bits` contains 1 for each selected pixel and 0 for all others, row by row.
 */
export interface BitMask {
  bits: Uint8Array;
  w: number;
  h: number;
}

const SELECTED = 255;

/** Returns a 32-bit number that consists of four copies of a byte. It is compared with four bytes at once. */
const repeatedByte = (value: number) => Math.imul(value, 0x01010101) >>> 0;

const wordsOf = (mask: Uint8Array) => new Uint32Array(mask.buffer, mask.byteOffset, mask.length >> 2);

/** Returns the index of the first byte after `i` that differs from `value`, or `end` if there is none. */
function runEnd(mask: Uint8Array, words: Uint32Array, value: number, i: number, end: number): number {
  while (i < end && i & 3 && mask[i] === value) i++;
  if (!(i & 3)) {
    const four = repeatedByte(value);
    const last = end >> 2;
    let k = i >> 2;
    while (k < last && words[k] === four) k++;
    i = Math.max(i, k << 2);
  }
  while (i < end && mask[i] === value) i++;
  return i;
}

/** Compresses a mask into pairs of a value and the number of its repetitions. */
export function runsOf(mask: Uint8Array): Int32Array {
  const words = wordsOf(mask);
  let runs = new Int32Array(1024);
  let length = 0;
  for (let from = 0, to = 0; from < mask.length; from = to) {
    const value = mask[from]!;
    to = runEnd(mask, words, value, from + 1, mask.length);
    if (length === runs.length) {
      const longer = new Int32Array(length * 2);
      longer.set(runs);
      runs = longer;
    }
    runs[length++] = value;
    runs[length++] = to - from;
  }
  return runs.slice(0, length);
}

export function maskOfRuns(runs: Int32Array, size: number): Uint8Array {
  const mask = new Uint8Array(size);
  for (let i = 0, at = 0; i < runs.length; i += 2) {
    const end = at + runs[i + 1]!;
    if (runs[i]) mask.fill(runs[i]!, at, end);
    at = end;
  }
  return mask;
}

/**
 * Returns the bounding box of all mask values that aren't 0, or null if there are none. No such value may lie outside
 * `searchedBox`. `w` is the mask's width.
 */
export function boxIn(mask: Uint8Array, w: number, searchedBox: Box): Box | null {
  const words = wordsOf(mask);
  let box: Box | null = null;
  for (let y = searchedBox.y0; y < searchedBox.y1; y++) {
    const end = y * w + searchedBox.x1;
    const first = runEnd(mask, words, 0, y * w + searchedBox.x0, end);
    if (first === end) continue;
    let last = end - 1;
    while (!mask[last]) last--;
    box ??= { x0: w, y0: y, x1: 0, y1: 0 };
    box.x0 = Math.min(box.x0, first - y * w);
    box.x1 = Math.max(box.x1, last + 1 - y * w);
    box.y1 = y + 1;
  }
  return box;
}

/** Adds a new mask to an existing selection mask, or subtracts it. Changes `old`. */
export function combineInto(old: Uint8Array, mask: Uint8Array, op: Exclude<SelectionOp, "replace">): void {
  for (let i = 0; i < old.length; i++) {
    const value = mask[i]!;
    if (!value) continue;
    old[i] = op === "add" ? Math.max(old[i]!, value) : Math.min(old[i]!, SELECTED - value);
  }
}

export function invertMask(mask: Uint8Array): void {
  const words = wordsOf(mask);
  for (let i = 0; i < words.length; i++) words[i] = ~words[i]!;
  for (let i = words.length * 4; i < mask.length; i++) mask[i] = SELECTED - mask[i]!;
}
