/*
 * Checks the conversion of numbers and colours and the dropping of needless keyframes, with
 * expected values that include the rounding to six decimals.
 */
import { expect, test } from "vitest";
import { dropNeedlessKeys, hexRGB, num } from "./values";

test.each([
  ["#abc", [0.666667, 0.733333, 0.8]],
  ["#ff8000", [1, 0.501961, 0]],
  ["", [0, 0, 0]],
  ["#zz00ff", [0, 0, 1]],
])("the colour %j is %j", (text, rgb) => {
  expect(hexRGB(text)).toEqual(rgb);
});

test("what is no number counts as its default", () => {
  expect([num(Number.NaN, 5), num("3", 1), num(1 / 3)]).toEqual([5, 1, 0.333333]);
});

test("keys on the line between the last one kept and the next one go", () => {
  const keys = (...values: number[]) => values.map((v, t) => ({ t, v, i: "linear" as const }));
  const left = (...values: number[]) => dropNeedlessKeys(keys(...values), 0.005).map(({ t }) => t);
  // In the third list, time 3 stays because the rise ends there: a line from 0 to the next key
  // would pass it at 2.25 instead of 3.
  expect([left(0, 1, 2), left(0, 1.1, 2), left(0, 1, 2, 3, 3, 3)]).toEqual([
    [0, 2],
    [0, 1, 2],
    [0, 3, 5],
  ]);
});

test("a slow curve stays one, however many keys go", () => {
  const curve = (t: number) => (t / 900) ** 2;
  const kept = dropNeedlessKeys(
    Array.from({ length: 901 }, (_, t) => ({ t, v: curve(t), i: "linear" as const })),
    0.001,
  );
  expect(kept.length).toBeLessThan(30);
  for (const [i, { t, v }] of kept.slice(1).entries()) {
    const before = kept[i]!;
    // In the middle of each line, the curve may be off by the total error, 10 times 0.001, plus a
    // little slack.
    expect(Math.abs((before.v + v) / 2 - curve((before.t + t) / 2))).toBeLessThan(0.011);
  }
});
