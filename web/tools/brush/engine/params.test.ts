/*
 * Checks how loose brush settings turn into usable values: records go through `norm`, blend names
 * through `compOp`, and pressure and Shift levels through their curves. Many inputs are malformed
 * or lie at the end of a range, where fallbacks and clamping decide the result.
 */
import { describe, expect, test } from "vitest";
import { compOp, DEFAULTS, mapPressure, norm, shiftEff } from "./params";

const PNG = "data:image/png;base64,AAAA";

test("a record comes out whole, in one order and inside its limits", () => {
  expect(norm()).toEqual(DEFAULTS);
  // Text that is no number falls back to the default, while a number beyond its limit is clamped.
  expect(norm({ size: "x", spacing: 1000, blend: "multiply", extra: 1 })).toEqual({
    ...DEFAULTS,
    spacing: 300,
  });
  expect(norm({ size: 0, flow: null, opacity: "25.5", followDir: 1 })).toMatchObject({
    ...{ size: 0.5, flow: 100, opacity: 25.5, followDir: true },
  });
  // `toEqual` ignores the order of keys, so only the JSON text shows that the order doesn't depend
  // on the input.
  const texts = [
    { flow: 5, size: 3 },
    { junk: [], size: 3, flow: 5 },
  ].map((one) => JSON.stringify(norm(one)));
  expect(texts[0]).toBe(texts[1]);
});

test.each([
  ["a picture of the file", { type: "image", data: PNG }, { type: "image", data: PNG }],
  ["none", { type: "image" }, { type: "round" }],
  ["one on a foreign server", { type: "image", data: "https://example.invalid/a.png" }, { type: "round" }],
  ["a page", { type: "image", data: "data:text/html,x" }, { type: "round" }],
  ["another shape", { type: "square", data: PNG }, { type: "square", data: PNG }],
  ["an unknown shape", { type: "star" }, { type: "round" }],
  ["no record", "round", { type: "round" }],
])("the tip with %s", (_, tip, expected) => {
  expect(norm({ tip }).tip).toEqual(expected);
});

test("blends know how they are composited; a name that is none paints over", () => {
  // Objects inherit `constructor`, so a lookup without an own-key check would return a function.
  expect(["normal", "erase", "add", "screen", "constructor"].map(compOp)).toEqual([
    "source-over",
    "destination-out",
    "lighter",
    "screen",
    "source-over",
  ]);
});

describe("pen pressure", () => {
  const usual = { sens: 60, min: 22, smooth: 25 };
  const rawest = { sens: 100, min: 0, smooth: 0 };
  // At 0.35, sensitivity 60 needs 0.7 for full width, which gives 0.22 + 0.78 * 0.5 ** 0.86 =
  // 0.65.
  test.each([
    [0, usual, 0.22],
    [0.35, usual, 0.65],
    [0.5, usual, 0.804],
    [0.7, usual, 1],
    [1, rawest, 1],
    [0, rawest, 0.01],
    [0.5, { sens: Number.NaN, min: 0, smooth: 0 }, 0.385],
  ])("%s with %o gives %s", (raw, curve, expected) => {
    expect(mapPressure(raw, curve)).toBeCloseTo(expected, 3);
  });
});

test("the level of Shift is finest at its lower end", () => {
  expect([0, 30, 60, 100, 500].map((level) => +shiftEff(level).toFixed(1))).toEqual([0, 40.3, 61.9, 85, 85]);
});
