/*
 * Checks mask compression, combination and cleanup, the magic wand, the quick selection brush and
 * the outline against results worked out by hand. Small helpers turn rows of signs or lists of
 * rectangles into pictures and masks, which have one byte per pixel, row by row. The results are
 * compared as text, as arrays or as lists of corners. No state is shared between tests, but some
 * functions change the mask they get.
 */
import { expect, test } from "vitest";
import { buildOutline } from "../outline/outline";
import { boxIn, combineInto, invertMask, maskOfRuns, runsOf } from "./mask";
import { quickDab } from "./quick-dab";
import { refineMask } from "./refine";
import { wandMask } from "./wand";

const bytes = (rows: string[]) => Uint8Array.from(rows.join(""), (sign) => (sign === "#" ? 255 : 0));
/**
 * Any value except 0 becomes `#`, so this can't tell partly selected pixels from fully selected
 * ones.
 */
const text = (mask: Uint8Array, w: number) =>
  Array.from({ length: mask.length / w }, (_, y) =>
    Array.from(mask.subarray(y * w, y * w + w), (v) => (v ? "#" : ".")).join(""),
  );
const whole = (w: number, h: number) => ({ x0: 0, y0: 0, x1: w, y1: h });

/** Returns a picture from rows of signs. A digit is a grey value (times 20), a space is transparent. */
function picture(rows: string[]) {
  const width = rows[0]!.length;
  const data = new Uint8ClampedArray(width * rows.length * 4);
  for (const [i, sign] of [...rows.join("")].entries()) {
    const grey = Number(sign) * 20;
    // The colour of transparent pixels must not matter.
    data.set(sign === " " ? [i * 7, 0, 0, i % 8] : [grey, grey, grey, 255], i * 4);
  }
  return { data, width, height: rows.length };
}

// Runs are searched four bytes at a time, so the sizes include masks shorter than a word (1, 3),
// whole words (4, 64) and words with bytes left over (7, 1001).
test.each([1, 3, 4, 7, 64, 1001])("a mask of %i pixels comes back from its runs", (size) => {
  const masks = [
    new Uint8Array(size),
    new Uint8Array(size).fill(255),
    Uint8Array.from({ length: size }, (_, i) => (i % 11 < 6 ? 0 : i % 5)),
  ];
  for (const mask of masks) expect(maskOfRuns(runsOf(mask), size)).toEqual(mask);
});

test("the box of a mask, and what two masks make", () => {
  const rows = [".......", "..#....", "....#..", "......."];
  const mask = bytes(rows);
  expect(boxIn(mask, 7, whole(7, 4))).toEqual({ x0: 2, y0: 1, x1: 5, y1: 3 });
  expect(boxIn(new Uint8Array(28), 7, whole(7, 4))).toBeNull();
  const [old, soft] = [Uint8Array.of(0, 100, 255, 255), Uint8Array.of(50, 50, 60, 255)];
  // `combineInto` overwrites its first argument, so subtracting needs its own copy. The third
  // pixel then becomes min(255, 255 - 60) = 195.
  const taken = old.slice();
  combineInto(old, soft, "add");
  combineInto(taken, soft, "sub");
  expect([[...old], [...taken]]).toEqual([
    [50, 100, 255, 255],
    [0, 100, 195, 0],
  ]);
  // Five bytes are one word plus a single byte, so both loops of `invertMask` run.
  const odd = Uint8Array.of(0, 255, 10, 0, 1);
  invertMask(odd);
  expect([...odd]).toEqual([255, 0, 245, 255, 254]);
});

// From the first pixel (grey 20), tolerance 20 still includes grey 40. The grey 20 at column 3 of
// the second row touches that pixel only diagonally, so it isn't connected.
test.each([
  ["connected and alike", 0, 0, 20, true, ["###..", ".....", "....."]],
  ["alike anywhere", 0, 0, 20, false, ["###.#", "...##", "....."]],
  ["exactly this colour", 0, 0, 0, true, ["##...", ".....", "....."]],
  ["empty pixels of any colour", 0, 2, 0, true, [".....", ".....", "####."]],
])("the wand takes what is %s", (_, x, y, tolerance, contiguous, expected) => {
  const shown = picture(["11291", "99911", "    9"]);
  const at = { x, y, tolerance, contiguous, min: 0, smooth: 0 };
  const mask = wandMask((y0, count) => shown.data.subarray(y0 * 20, (y0 + count) * 20), 5, 3, at);
  expect(text(mask, 5)).toEqual(expected);
});

/** Returns a mask of `size` × `size` pixels in which rectangles are set to a value. */
function field(size: number, rects: [value: number, x: number, y: number, w: number, h: number][]) {
  const mask = new Uint8Array(size * size);
  // Later rectangles overwrite earlier ones, so a rectangle of zeros cuts a hole.
  for (const [value, x, y, w, h] of rects) {
    for (let row = y; row < y + h; row++) mask.fill(value, row * size + x, row * size + x + w);
  }
  return mask;
}

// With a limit of 10, the 10 × 10 hole and the 10 × 3 island vanish, while those 11 pixels long
// stay. The value 100 is below `MIN_SELECTED` and lies outside the examined box, so it is kept
// unchanged.
test("islands and holes go by their larger side; what lies around the selection is no hole", () => {
  const body = [255, 10, 10, 40, 40] as const;
  const refined = refineMask(
    field(60, [
      [...body],
      [0, 20, 20, 10, 10],
      [0, 35, 20, 11, 2],
      [255, 0, 0, 10, 3],
      [255, 0, 55, 11, 2],
      [100, 55, 55, 2, 2],
    ]),
    60,
    60,
    10,
    0,
  );
  const expected = field(60, [[...body], [0, 35, 20, 11, 2], [255, 0, 55, 11, 2], [100, 55, 55, 2, 2]]);
  expect(refined).toEqual(expected);
  // The slot is 5 pixels long and would be filled at a limit of 5, but it reaches the picture's
  // left edge.
  const ring = field(9, [
    [255, 0, 0, 9, 9],
    [0, 0, 4, 5, 1],
  ]);
  expect(refineMask(ring, 9, 9, 5, 0)).toEqual(ring);
  expect(refineMask(ring, 9, 9, 0, 0)).toBe(ring);
});

test("smoothing closes narrow gaps and keeps straight edges where they are", () => {
  const block = field(40, [[255, 5, 5, 30, 30]]);
  const gap = field(40, [
    [255, 5, 5, 30, 30],
    [0, 20, 5, 2, 30],
  ]);
  // Strength 6 gives a radius of 3 for closing gaps and 2 for rounding, which also removes the
  // block's corner pixel.
  const smooth = refineMask(gap, 40, 40, 0, 6);
  const middle = (mask: Uint8Array) => mask.subarray(20 * 40, 21 * 40);
  expect(middle(smooth)).toEqual(middle(block));
  expect([smooth[5 * 40 + 5], smooth[0]]).toEqual([0, 0]);
});

test("a dab grows over its colour up to the next edge, and no further than its reach", () => {
  // Column 12 is an edge: its grey 180 differs from 60 by 120, more than the tolerance. The second
  // dab has radius 1 and stops after 4 pixels on either side, at columns 17 and 25.
  const rows = Array.from(
    { length: 9 },
    (_, y) => `${y === 4 ? "9" : "3"}${"3".repeat(11)}9${"3".repeat(17)}`,
  );
  const shown = picture(rows);
  const dab = (x: number, y: number, r: number) => {
    const marks = quickDab(shown, { x, y, r, tolerance: 32 });
    return marks && text(marks, 30)[4];
  };
  expect(dab(5, 4, 3)).toBe(`.${"#".repeat(11)}${".".repeat(18)}`);
  expect(dab(21, 4, 1)).toBe(`${".".repeat(17)}${"#".repeat(9)}....`);
  expect(dab(50, 4, 3)).toBeNull();
});

// Loops list x and y of pixel corners in turn. Holes run in the opposite direction to outer edges.
test.each([
  ["one pixel", ["...", ".#.", "..."], [[1, 1, 2, 1, 2, 2, 1, 2]]],
  [
    "a ring",
    ["###", "#.#", "###"],
    [
      [0, 0, 3, 0, 3, 3, 0, 3],
      [1, 2, 2, 2, 2, 1, 1, 1],
    ],
  ],
  [
    "two corners that touch",
    ["#.", ".#"],
    [
      [0, 0, 1, 0, 1, 1, 0, 1],
      [1, 1, 2, 1, 2, 2, 1, 2],
    ],
  ],
  ["a step", ["#.", "##"], [[0, 0, 1, 0, 1, 1, 2, 1, 2, 2, 0, 2]]],
])("the outline of %s", (_, rows, loops) => {
  expect(buildOutline(bytes(rows), rows[0]!.length, rows.length)).toEqual(loops);
});

test("large pictures are outlined on a coarser grid, around what is selected at least by half", () => {
  const [w, h] = [1920, 1080];
  const mask = new Uint8Array(w * h).fill(127);
  // The selected columns end at 301, but the expected edge is 302, because the coarser grid can't
  // represent odd positions.
  for (let y = 200; y < 400; y++) mask.fill(128, y * w + 100, y * w + 301);
  expect(buildOutline(mask, w, h)).toEqual([[100, 200, 302, 200, 302, 400, 100, 400]]);
});
