/*
 * Checks which part of a wide waveform goes on one canvas: at scale 2 the limit is 8000 pixels, so
 * 8001 are cut.
 */
import { expect, test } from "vitest";
import "../../../core/util";
import { partAround } from "./picture";

test.each([
  [2400, 1, 9999, 0, 2400],
  [8001, 2, 100, 0, 8000],
  [50_000, 1, 100, 0, 16_000],
  [50_000, 1, 8100, 8000, 16_000],
  [50_000, 1, 49_000, 40_000, 10_000],
  [50_000, 1, 99_000, 40_000, 10_000],
])("of %s pixels at a scale of %s around %s: %s and %s more", (width, ratio, x, from, shown) => {
  expect(partAround(width, ratio, x)).toEqual({ from, width: shown });
});
