import { expect, test } from "vitest";
import type { Matrix } from "../../../core/records";
import { frameAround } from "./frame";

const at = (x: number, y: number, w: number, h: number, k = 1) => ({
  x0: -w / 2,
  y0: -h / 2,
  x1: w / 2,
  y1: h / 2,
  world: [k, 0, 0, k, x, y] as Matrix,
});
const comp = { width: 100, height: 50 };

test.each([
  ["inside the composition", [at(20, 20, 10, 10), at(80, 30, 5, 5)], comp, [0, 0, 100, 50]],
  ["beyond its edges", [at(0, 25, 10.5, 10), at(99, 25, 2, 80, 2)], comp, [-6, -55, 108, 160]],
  ["an odd number of pixels wider", [at(100, 25, 2, 2)], comp, [0, 0, 102, 50]],
  ["too wide: cut outside the composition", [at(300, 25, 100, 2)], comp, [0, 0, 200, 50]],
  ["too wide on both sides", [at(300, 25, 100, 2), at(-200, 25, 100, 2)], comp, [-50, 0, 200, 50]],
  ["too wide for an odd composition", [at(300, 25, 100, 2)], { width: 101, height: 50 }, [0, 0, 201, 50]],
  [
    "in a composition that is wider than allowed",
    [at(0, 25, 9, 9)],
    { width: 300, height: 50 },
    [0, 0, 300, 50],
  ],
])("the frame of drawings %s", (_, bitmaps, { width, height }, [x, y, w, h]) => {
  expect(frameAround(bitmaps, { width: width!, height: height! }, 200)).toEqual({ x, y, w, h });
});
