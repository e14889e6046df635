/*
 * Checks path geometry in two stages: vertices with relative handles are built, drawn and split,
 * then flattened to points that are trimmed, sliced and hit-tested. Expected values are mostly
 * small enough to work out by hand. Results with rounding errors are rounded or compared
 * approximately.
 */
import { expect, test } from "vitest";
import { addTo, bez, corner, ellipse, flat, rect, smoothFrom, split, trace, verts } from "./bezier";
import { flatten, inPoly, segDist, slice, trimRanges } from "./polyline";

/**
 * Handles are relative, so the control points are (10, 40) and (80, 50). The curve is asymmetric,
 * so mixed-up handles would change the result.
 */
const curve = flat([
  { ...corner(0, 0), ox: 10, oy: 40 },
  { ...corner(100, 0), ix: -20, iy: 50 },
]);

test("a rectangle begins at the top left whatever corners are given, an ellipse at the top", () => {
  expect(verts(rect(10, 20, 0, 0)).map(({ x, y }) => [x, y])).toEqual([
    [0, 0],
    [10, 0],
    [10, 20],
    [0, 20],
  ]);
  // Adding 0 turns -0 into 0, which `toEqual` would treat as different.
  const round = ellipse(0, 0, 100, 50).map((v) => +v.toFixed(2) + 0);
  expect(round.slice(0, 12)).toEqual([0, -50, -55.23, 0, 55.23, 0, 100, 0, 0, -27.61, 0, 27.61]);
});

test("numbers left over at the end are no vertex", () => expect(verts(Array(13).fill(1))).toHaveLength(2));

/**
 * Records the names of the drawing calls in order. `beginPath` is there for `trace`, which empties
 * the old path even if it then draws nothing.
 */
function drawn(path: number[], closed: boolean, how = addTo): string {
  const calls: string[] = [];
  const note = (name: string) => () => void calls.push(name);
  const sink = { moveTo: note("move"), bezierCurveTo: note("curve"), closePath: note("close") };
  how(Object.assign(sink, { beginPath: note("begin") }) as never, path, closed);
  return calls.join(" ");
}

test.each([
  [0, false, "", "begin"],
  [1, true, "move", "begin"],
  [3, false, "move curve curve", "begin move curve curve"],
  [3, true, "move curve curve curve close", "begin move curve curve curve close"],
])("%s vertices, closed: %s", (count, closed, added, traced) => {
  const path = Array(count * 6).fill(1);
  expect([drawn(path, closed), drawn(path, closed, trace as never)]).toEqual([added, traced]);
});

test.each([0.2, 0.5, 0.9])("splitting a curve at %s leaves it where it was", (u) => {
  const [a, b] = verts(curve) as [ReturnType<typeof corner>, ReturnType<typeof corner>];
  const { v, a2, b2 } = split(a, b, u);
  for (const k of [0, 0.3, 0.8, 1]) {
    // Position `k` on the first part is `u * k` on the whole curve, and on the second part `u + (1
    // - u) * k`: for 0.2 and 0.3, these are 0.06 and 0.44.
    const before = [...bez(a, b, u * k), ...bez(a, b, u + (1 - u) * k)];
    const after = [...bez({ ...a, ...a2 }, v, k), ...bez(v, { ...b, ...b2 }, k)];
    after.forEach((value, i) => {
      expect(value).toBeCloseTo(before[i]!, 9);
    });
  }
});

test("a smoothed vertex lies along its neighbours; the end of an open path has one", () => {
  const corners = verts(rect(0, 0, 30, 30));
  const { ox, oy, ix, iy } = smoothFrom(corners, 1, true);
  // The neighbours (0, 0) and (30, 30) are 42.43 apart. Each handle is a third of the distance to
  // its neighbour, 10 long, which gives 7.07 along both axes.
  expect([ox, oy, ix, iy].map((v) => Math.round(v * 100) / 100)).toEqual([7.07, 7.07, -7.07, -7.07]);
  expect(smoothFrom(corners, 0, false)).toMatchObject({ ox: 10, oy: 0 });
  expect(smoothFrom(corners, 0, true).ox).toBeCloseTo(7.07);
});

test("curves become points by their length, and a closed line ends where it began", () => {
  const triangle = flat([corner(0, 0), corner(100, 0), corner(0, 100)]);
  expect(flatten(triangle, true)).toEqual([
    [0, 0],
    [100, 0],
    [0, 100],
    [0, 0],
  ]);
  // The handle of 1 and the distance of `length - 1` add up to `length`. At 5 pixels per segment,
  // 20 would give 4 segments, raised to 6, and 1000 would give 200, limited to 80.
  const bent = (length: number) => flat([{ ...corner(0, 0), ox: 1 }, corner(length - 1, 0)]);
  expect([20, 1000].map((length) => flatten(bent(length), false).length - 1)).toEqual([6, 80]);
});

test.each([
  { from: [0, 100, 77], closed: true, ranges: [[0, 1]] },
  { from: [80, 20, 0], closed: false, ranges: [[0.2, 0.8]] },
  {
    from: [50, 100, 90],
    closed: true,
    ranges: [
      [0.75, 1],
      [0, 0.25],
    ],
  },
  { from: [50, 100, 90], closed: false, ranges: [[0.75, 1]] },
  { from: [30, 30, 0], closed: true, ranges: [] },
  {
    from: [-20, 50, 0],
    closed: true,
    ranges: [
      [0.8, 1],
      [0, 0.5],
    ],
  },
])("trimming by $from, closed: $closed", ({ from: [start, end, offset], closed, ranges }) => {
  // An offset of 90 degrees is a quarter of the length, so 50 to 100 percent becomes 0.75 to 1.25.
  // A closed path continues at its start, an open one is cut off at 1.
  const rounded = trimRanges(start!, end!, offset!, closed).map((range) => range.map((v) => +v.toFixed(9)));
  expect(rounded).toEqual(ranges);
});

test("a slice keeps the corners inside it", () => {
  // The repeated corner makes a segment of length 0, which must add no point. The total is 200, so
  // the slice runs from 50 to 150.
  const line = flatten(flat([corner(0, 0), corner(100, 0), corner(100, 0), corner(100, 100)]), false);
  expect(slice(line, [0.25, 0.75])).toEqual([
    [50, 0],
    [100, 0],
    [100, 50],
  ]);
  expect(slice(flatten(flat([corner(5, 5), corner(5, 5)]), false), [0, 0.5])).toEqual([]);
});

test("points are inside by the even-odd rule, and near a piece by its nearest point", () => {
  const star = flatten(
    flat([corner(50, 0), corner(80, 100), corner(0, 35), corner(100, 35), corner(20, 100)]),
    true,
  );
  // The outline winds around the star's centre twice, so the centre counts as outside; the tip is
  // enclosed once.
  expect([inPoly(star, 50, 50), inPoly(star, 50, 15)]).toEqual([false, true]);
  // Beyond the end, the distance is measured to the end point: 3 across and 4 down make 5. The
  // last segment has no length and acts as a point.
  expect([
    segDist([0, 0], [10, 0], 13, 4),
    segDist([0, 0], [10, 0], 5, 4),
    segDist([1, 1], [1, 1], 4, 5),
  ]).toEqual([5, 4, 5]);
});
