import { expect, test } from "vitest";
import type { Pair } from "../../../core/geometry";
import { algorithms } from "./algorithms";

const { resample, smooth, rdp } = algorithms;
const onLine = (...xs: number[]): Pair[] => xs.map((x) => [x, 0]);

test("a second of uneven samples becomes a value for each frame, between its neighbours in time", () => {
  const { ts, vs } = resample([0, 0.1, 0.55, 1], onLine(0, 10, 55, 100), 30);
  expect([ts.length, ts.at(-1)]).toEqual([31, 1]);
  for (const [i, [x]] of vs.entries()) expect(x).toBeCloseTo(ts[i]! * 100, 9);
});

test("a take shorter than a frame keeps both of its ends", () => {
  expect(resample([2, 2.02], onLine(1, 3), 30)).toEqual({ ts: [2, 2.02], vs: onLine(1, 3) });
});

test("smoothing leaves the first value, where the layer is", () => {
  expect(smooth(onLine(0, 10, 20, 30, 40), 2)).toEqual(onLine(0, 15, 20, 25, 30));
  expect(smooth(onLine(0, 9), 2)).toEqual(onLine(0, 9));
});

test("an even way keeps its ends, a pause on it and the places around, no tolerance everything", () => {
  const times = Array.from({ length: 9 }, (_, i) => i / 30);
  const even = onLine(0, 10, 20, 30, 40, 50, 60, 70, 80);
  const paused = onLine(0, 10, 20, 30, 30, 30, 40, 50, 60);
  expect(rdp(times, even, 2)).toEqual([0, 8]);
  expect(rdp(times, paused, 2)).toEqual([0, 3, 5, 8]);
  expect(rdp(times, paused, 0)).toHaveLength(9);
});
