import { expect, test } from "vitest";
import { tickSteps, ticksIn } from "./ruler-ticks";

/** Pixels per second, frames per second and the expected steps in frames. A label needs 70 pixels. */
test.each([
  [80, 30, { label: 30, minor: 2 }],
  [1200, 24, { label: 2, minor: 1 }],
  [500, 24, { label: 4, minor: 1 }],
  [300, 30, { label: 10, minor: 1 }],
  [4, 30, { label: 900, minor: 60 }],
  [0.001, 30, { label: 108_000, minor: 0 }],
])("%d px/s at %d frames: steps divide the second", (pps, fps, expected) => {
  expect(tickSteps(fps, pps / fps, 70)).toEqual(expected);
});

test("ticks begin on a multiple of their step and end when there are too many", () => {
  expect(ticksIn(100, 130, 2, 5)).toEqual([45, 50, 55, 60, 65]);
  expect(ticksIn(0, 1e9, 1, 1)).toHaveLength(6001);
});
