/*
 * Checks stroke order, fill coverage and region splitting on small geometries worked out by hand.
 * The ordering tests compare exact sequences, while the colouring test samples a grid of points
 * against the painted path. The region tests build dense squares of strokes and check how they are
 * grouped. No state is shared between tests.
 */
import { describe, expect, test } from "vitest";
import type { PathPoint } from "../../../../model/path/bezier";
import type { Rect, Stroke } from "../../whiteboard-api";
import { order, orderSweep } from "./order";
import { clusters } from "./regions";
import { zig, zigDiag, zigSpiral } from "./sweeps";
import { pointAlong, withDistances } from "./track";

const line = (...points: PathPoint[]): Stroke => points;

describe("the order of strokes", () => {
  test("goes on with the nearest end, turned where that is the last one, the earlier stroke first", () => {
    const far = line([50, 0], [10, 0]);
    // Both twins start 3 from the origin, so the tie goes to the earlier one. From its end at (0,
    // 9), the other twin's squared distance is 144 against 181 for `far`.
    const twins = [line([0, 3], [0, 9]), line([0, -3], [0, -9])];
    expect(order([far, ...twins])).toEqual([twins[0], twins[1], far.toReversed()]);
  });

  test("goes from left to right in bands", () => {
    const strokes = [line([90, 0], [80, 0]), line([-90, 50], [-80, 50]), line([-95, -40], [60, -40])];
    // Bands are 25 wide and chosen by a stroke's left edge: −95 and −90 fall in band 0, 80 in band
    // 7.
    expect(orderSweep(strokes, 200, [-100, -50]).map((one) => one[0]![1])).toEqual([-40, 50, 0]);
  });
});

describe("colouring", () => {
  const rect: Rect = { x: -60, y: -40, w: 120, h: 80 };

  /** Returns the largest distance between a point of the rectangle and the painted stroke, in pixels. */
  const largestGap = ({ pts, width }: ReturnType<typeof zig>): number => {
    // Starting at 0 means that overlapping paint counts as no gap, not as a negative one.
    let worst = 0;
    for (let x = rect.x; x <= rect.x + rect.w; x += 5) {
      for (let y = rect.y; y <= rect.y + rect.h; y += 5) {
        const track = withDistances(pts);
        let nearest = Infinity;
        for (let d = 0; d <= track.cum.at(-1)!; d += 2) {
          const { p } = pointAlong(track, d);
          nearest = Math.min(nearest, Math.hypot(p[0] - x, p[1] - y));
        }
        worst = Math.max(worst, nearest - width / 2);
      }
    }
    return worst;
  };

  test.each([
    ["rows", zig(rect, 15, false)],
    ["columns", zig(rect, 15, true)],
    ["diagonals", zigDiag(rect, 15)],
    ["a spiral", zigSpiral(rect, 15)],
  ])("in %s leaves no gap", (_name, path) => {
    expect(largestGap(path)).toBeLessThan(1);
  });
});

describe("regions", () => {
  // All six strokes share one bounding box, so no cut can separate them.
  const blob = (x: number, y: number, size: number): Stroke[] =>
    Array.from({ length: 6 }, (_, i) =>
      line([x + i, y], [x + size, y + i], [x + size - i, y + size], [x, y + size - i]),
    );

  test("things that stand apart are drawn one after another; each holds its strokes", () => {
    const strokes = [...blob(-90, -40, 30), ...blob(50, -40, 30), ...blob(-20, 10, 35)];
    const regions = clusters(strokes, 200, 100, 5);
    expect(regions.map((region) => region.strokes.length)).toEqual([6, 6, 6]);
    expect(new Set(regions.flatMap((region) => region.strokes))).toEqual(new Set(strokes));
    for (const { rect, strokes: own } of regions) {
      for (const [x, y] of own.flat()) {
        expect(x >= rect.x && x <= rect.x + rect.w && y >= rect.y && y <= rect.y + rect.h).toBe(true);
      }
    }
  });

  test("a thing inside another one belongs to it", () => {
    // A cut at x = −45 would separate the two centres, but the small box lies wholly inside the
    // large one: an overlap of 1, above the limit of 0.25.
    expect(clusters([...blob(-90, -45, 90), ...blob(-60, -20, 20)], 200, 100, 5)).toHaveLength(1);
    expect(clusters([], 200, 100, 5)).toEqual([]);
  });
});
