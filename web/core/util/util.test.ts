/*
 * Checks the helpers for frame rates, times, sizes, file names and double presses, mostly through
 * tables of inputs and expected results. The cases sit on the limits where rounding or a fallback
 * changes the result. Only the last test depends on a clock, which it replaces with a fake one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { util } from ".";

afterEach(() => vi.useRealTimers());

// Zero counts as no rate and gives the default, while 0.4 rounds to 0 and is raised to 1.
test.each([
  [0, 30],
  [undefined, 30],
  [29.97, 30],
  [0.4, 1],
  [60, 60],
])("the nominal rate of %s is %s", (fps, nominal) => expect(util.fpsOf(fps)).toBe(nominal));

test("frames round halves upwards and times snap to them", () => {
  expect(util.frameOf(2.5, 1)).toBe(3);
  expect(util.frameOf(-2.5, 1)).toBe(-2);
  // 1.0166 × 30 is 30.498, just below the half; 1.017 × 30 is 30.51 and goes up to frame 31.
  expect(util.frameOf(1.0166, 30)).toBe(30);
  expect(util.snapTime(1.017, 30)).toBeCloseTo(31 / 30);
});

test.each([
  [1.5, 30, "tc", "0:00:01:15"],
  [3661, 25, "tc", "1:01:01:00"],
  [-1.5, 30, "tc", "-0:00:01:15"],
  [1.5, 30, "sf", "1s 15f"],
  [2, 30, "sf", "2s"],
  [1.5, 30, "frames", "45"],
  [1, 29.97, "frames", "30"],
] as const)("%s s at %s fps as %s is %s", (t, fps, mode, text) => expect(util.fmtT(t, fps, mode)).toBe(text));

// Rounding to tenths comes before the split into minutes, so 59.96 becomes 600 tenths and carries
// over to 1:00.0.
test.each([
  [0, "0:00"],
  [-3, "0:00"],
  [65, "1:05"],
  [9.5, "0:09.5"],
  [65.3, "1:05.3"],
  [9.96, "0:10.0"],
  [59.96, "1:00.0"],
])("%s s is short %s", (t, text) => expect(util.fmtShort(t)).toBe(text));

// Exactly 1 MiB is still shown in KB, because only larger sizes switch to MB.
test.each([
  [0, "1 KB"],
  [500, "1 KB"],
  [1_048_576, "1024 KB"],
  [1_572_864, "1.5 MB"],
])("%s bytes are %s", (n, text) => expect(util.fmtBytes(n)).toBe(text));

test.each([
  ["a//b:c\n", "a_b_c_"],
  ["", "du-an"],
  [" ..", "du-an"],
  ["Bố cục 1", "Bố cục 1"],
  ["Phim 1.5. ", "Phim 1.5"],
  ["Con", "Con_"],
  ["com1.bản cuối", "com1_.bản cuối"],
  ["Con mèo", "Con mèo"],
])("%j becomes the file name %j", (name, safe) => expect(util.safeName(name)).toBe(safe));

test("two near presses on one target pair, a third starts over", () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  expect(util.isDouble("a", 0, 0)).toBe(false);
  vi.advanceTimersByTime(449);
  expect(util.isDouble("a", 7, 0)).toBe(true);
  expect(util.isDouble("a", 7, 0)).toBe(false);
  // The completed pair was forgotten, so the press before this counts as a first one. A gap of
  // exactly 450 ms is too long.
  vi.advanceTimersByTime(450);
  expect(util.isDouble("a", 7, 0)).toBe(false);
  // The distance from x = 7 is 8, which is no longer near.
  expect(util.isDouble("a", 15, 0)).toBe(false);
  expect(util.isDouble("b", 15, 0)).toBe(false);
});
