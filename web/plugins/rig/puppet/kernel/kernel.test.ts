/*
 * Tests the geometry of the puppet with small pictures whose results can be calculated by hand.
 * Pins are given as four numbers, the position at rest and then the current one, and points are
 * measured from the middle of the picture. The first tests check the three ways of bending, the
 * next ones the mesh, and the last ones the way back from a bent picture to the picture at rest.
 */
import { expect, test } from "vitest";
import type { Output, Points } from "../../puppet-api";
import { deform, skin, skinHard } from "./deform";
import { buildMesh, restingPoint } from "./mesh";
import { originalPlace, type Rule } from "./rest";

const points = (...list: [number, number][]): Points => ({
  n: list.length,
  rx: list.map(([x]) => x),
  ry: list.map(([, y]) => y),
});
const pins = (...list: number[][]) => Float64Array.from(list.flat());
/**
 * Adding 0 turns −0 into 0, because `toEqual` treats the two as different.
 */
const rounded = (out: Output) => Array.from(out, (v) => Math.round(v * 100) / 100 + 0);

test.each([0.5, 1, 2, 3, 4])(
  "free pins that move as one body carry the picture rigidly, stiffness %s",
  (stiffness) => {
    // Each pin has its position at rest and its current one. All pins are rotated by 90° and moved by (300, 20).
    const moved = (x: number, y: number) => [x, y, 300 - y, 20 + x];
    const all = pins(moved(-900, 0), moved(800, 500), moved(0, -700));
    // The third point lies exactly on the second pin, where the weight would be infinite, so
    // `deform` takes the pin's position directly. The first becomes (300 − 50, 20 + 100) = (250,
    // 120).
    const out = deform(points([100, 50], [-950, 530], [800, 500]), all, 3, stiffness, new Float64Array(6));
    expect(rounded(out)).toEqual([250, 120, -230, -930, -200, 820]);
  },
);

test("one free pin moves everything along; a point on a pin goes where the pin goes", () => {
  // A single pin gives no direction to measure a rotation from, so the picture is only shifted,
  // here by (5, 6).
  const one = deform(points([10, 0], [-50, 7]), pins([0, 0, 5, 6]), 1, 2, new Float64Array(4));
  expect(rounded(one)).toEqual([15, 6, -45, 13]);
  const two = deform(points([0, 0]), pins([0, 0, 5, 6], [10, 0, 90, 90]), 2, 2, new Float64Array(2));
  expect(rounded(two)).toEqual([5, 6]);
});

/** Pins of an arm along the x axis, with bones of 100 pixels. The elbow is bent by 90°. */
const arm = pins([0, 0, 0, 0], [100, 0, 100, 0], [200, 0, 100, 100]);

test("soft joints keep the bones rigid away from the joint and blend at it", () => {
  // The blending width is 0.35 · 0.25 · 100 = 8.75 pixels. The point (180, 10) is far from the
  // first bone and turns with the second about (100, 0), to (90, 80).
  const out = skin(points([20, 10], [180, 10], [100, 0]), arm, 3, 0.35, new Float64Array(6));
  expect(rounded(out)).toEqual([20, 10, 90, 80, 100, 0]);
  // This point is 10 pixels from both bones, so they have equal weight. One leaves it at (100,
  // 10), the other takes it to (90, 0), and the mean is (95, 5).
  const corner = skin(points([100, 10]), arm, 3, 1, new Float64Array(2));
  expect(corner[0]! > 90 && corner[0]! < 100).toBe(true);
});

test("hard joints turn whole parts about the joint, and bend only the band around their border", () => {
  // With zone 0, the band still reaches 0.5 pixels to each side of the border. Both points are
  // outside it and follow one bone rigidly.
  const far = skinHard(points([90, 10], [101, 10]), arm, 3, 0, new Float64Array(4));
  expect(rounded(far)).toEqual([90, 10, 90, 1]);
  // On the border itself, half of the 90° applies: x = 100 − 10 · sin 45° = 92.93.
  const border = skinHard(points([100, 10]), arm, 3, 0, new Float64Array(2));
  expect(rounded(border)).toEqual([92.93, 7.07]);
});

test("a picture that is larger for the time of an edit bends as before inside its frame", () => {
  const options = { density: 10, expand: 0 };
  const corners = ({ n, rx, ry }: ReturnType<typeof buildMesh>, dx = 0, dy = 0) =>
    Array.from({ length: n }, (_, i) => `${rx[i]! - dx} ${ry[i]! - dy}`);
  // The wide picture has 17 more pixels on the left, 300 on the right, 40 above and none below.
  const wide = buildMesh(412, 75, options, null, { w: 95, h: 35, cx: 17 - 317 / 2, cy: 20 });
  // The shift converts positions from the middle of the wide picture to the middle of the original
  // one.
  const inside = corners(wide, 17 - 317 / 2, 20);
  expect(inside).toEqual(expect.arrayContaining(corners(buildMesh(95, 35, options, null))));
  expect([Math.min(...wide.u), Math.max(...wide.u), Math.min(...wide.v), Math.max(...wide.v)]).toEqual([
    0, 412, 0, 75,
  ]);
  expect(wide.n).toBeLessThan(200);
});

test("the mesh covers what is opaque with a ring around it, also in several pieces and at the edges", () => {
  // The cells of the mesh are 10 pixels wide. The picture is opaque at its left end and in its lower right corner.
  const opaque = (x: number, y: number) => x < 3 || (x >= 92 && y >= 32);
  const bare = buildMesh(95, 35, { density: 10, expand: 0 }, opaque);
  // Four cells at the left end with 10 vertices, and one in the corner with 4. Each cell has two
  // triangles, thus 6 indices.
  expect([bare.cell, bare.idx.length / 6, bare.n]).toEqual([10, 5, 14]);
  expect([Math.max(...bare.u), Math.max(...bare.v)]).toEqual([95, 35]);
  const grown = buildMesh(95, 35, { density: 10, expand: 1 }, opaque);
  expect(grown.idx.length / 6).toBe(8 + 4);
  expect(buildMesh(95, 35, { density: 10, expand: 1 }, () => false).n).toBe(0);
  // The density is limited to 4 to 120 cells, and NaN counts as 4: 1200 / 4 = 300 and 1200 / 120 =
  // 10.
  expect(
    [2, 200, Number.NaN].map((density) => buildMesh(1200, 10, { density, expand: 0 }, null).cell),
  ).toEqual([300, 10, 300]);
});

test("a point of the bent picture is found at rest, a little outside too", () => {
  const mesh = buildMesh(200, 40, { density: 20, expand: 0 }, null);
  const out = deform(mesh, pins([0, 0, 30, 5]), 1, 2, new Float32Array(2 * mesh.n)) as Float32Array;
  const find = (x: number, y: number) => restingPoint(mesh, out, x, y)!;
  expect(find(30 + 42, 5 - 7)).toMatchObject({ x: expect.closeTo(42, 3), y: expect.closeTo(-7, 3), miss: 0 });
  // At rest, this point is 1 pixel beyond the edge at x = 100. That is a tenth of a cell, so
  // `miss` is about 0.1² = 0.01.
  expect(find(131, 5)).toMatchObject({ x: expect.closeTo(101, 3), miss: expect.any(Number) });
  expect(find(131, 5).miss).toBeLessThan(0.05);
  expect(find(200, 5).miss).toBeGreaterThan(0.05);
});

const RULES: [string, Rule][] = [
  ["free pins", (at, from, into) => deform(at, from, 3, 2, into)],
  ["soft joints", (at, from, into) => skin(at, from, 3, 0.35, into)],
  ["hard joints", (at, from, into) => skinHard(at, from, 3, 0.15, into)],
];

test.each(RULES)("points around a limb that is bent sharply are found at rest, with %s", (_, rule) => {
  for (const degrees of [30, 75, 120]) {
    const angle = (degrees * Math.PI) / 180;
    const limb = pins(
      [0, 0, 0, 0],
      [100, 0, 100, 0],
      [200, 0, 100 + 100 * Math.cos(angle), 100 * Math.sin(angle)],
    );
    for (const place of [
      [-90, 60],
      [20, 30],
      [90, -60],
      [140, -30],
      [190, 20],
      [300, -80],
    ] as const) {
      const [x, y] = rule(points([...place]), limb, new Float64Array(2));
      // The found point is moved again and compared on the bent picture, not with `place`, because
      // a sharp bend can bring several points of the original to the same spot.
      const found = originalPlace(rule, limb, [x!, y!]);
      const shown = rule(points(found), limb, new Float64Array(2));
      expect(Math.hypot(shown[0]! - x!, shown[1]! - y!)).toBeLessThan(0.1);
    }
  }
});
