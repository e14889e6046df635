/*
 * Checks the pure mathematics of deformations on unit coordinates, without a canvas or layers. The
 * tests share one irregular distortion and one irregular warp, and compare `mapping` with its
 * building blocks, with hand-computed points and with its inverse `unmapped`. Degenerate input,
 * which has no unique solution, is covered as well.
 */
import { expect, test } from "vitest";
import type { UV } from "../distort-api";
import {
  distortCorners,
  gridPoint,
  homography,
  ident8,
  ident18,
  inverse,
  mapping,
  nearZero,
  project,
  unmapped,
} from "./geometry";

const close = ([u, v]: UV, [a, b]: UV) => {
  expect(u).toBeCloseTo(a, 5);
  expect(v).toBeCloseTo(b, 5);
};
const DISTORT = [0.1, -0.05, 0.2, 0.1, -0.15, 0.05, 0, 0.3];
/**
 * Each offset is at most 1/8, small against the grid spacing of 1/2.
 */
const WARP = Array.from({ length: 18 }, (_, i) => Math.sin(i * 2) / 8);

test("the frame's corners land on the moved ones, and straight lines stay straight", () => {
  const map = mapping(DISTORT, ident18());
  const corners: UV[] = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 1],
  ];
  for (const [k, corner] of corners.entries()) close(map(corner), distortCorners(DISTORT)[k]!);
  const [[ax, ay], [bx, by], [cx, cy]] = [map([0, 0]), map([0.3, 0.3]), map([1, 1])];
  // The cross product of two vectors from the first point is 0 exactly when the three points lie
  // on one line.
  expect((bx - ax) * (cy - ay) - (by - ay) * (cx - ax)).toBeCloseTo(0, 9);
  // With perspective, the centre of the frame isn't the mean of its corners.
  expect(Math.abs(map([0.5, 0.5])[0] - 0.5375)).toBeGreaterThan(0.001);
});

test("the surface passes through all nine points, carried by the distortion", () => {
  const [bent, both] = [mapping(ident8(), WARP), mapping(DISTORT, WARP)];
  const perspective = homography(distortCorners(DISTORT));
  for (let row = 0; row < 3; row++) {
    for (let column = 0; column < 3; column++) {
      const point = gridPoint(WARP, column, row);
      close(bent([column / 2, row / 2]), point);
      close(both([column / 2, row / 2]), project(perspective, point));
    }
  }
});

test("a moved middle point leaves the edges' points", () => {
  const warp = ident18();
  // Index 9 is the vertical offset of point 4, the middle one, which therefore moves from 0.5 to
  // 0.4.
  warp[9] = -0.1;
  const map = mapping([], warp);
  close(map([0.5, 0.5]), [0.5, 0.4]);
  for (const edge of [
    [0, 0],
    [0.5, 0],
    [1, 0.5],
    [0.5, 1],
  ] as UV[])
    close(map(edge), edge);
});

test("each point of the picture knows where it comes from", () => {
  // The last point lies outside the frame, where the warp continues in straight lines.
  for (const point of [
    [0.2, 0.9],
    [0.7, 0.4],
    [1.1, -0.1],
  ] as UV[]) {
    close(mapping(DISTORT, WARP)(unmapped(DISTORT, WARP, point)!), point);
  }
  // All points of the warp grid lie in one place, so the distortion can't be inverted.
  const collapsed = ident18().map((_, i) => (i % 2 ? -Math.floor(i / 6) / 2 : -((i / 2) % 3) / 2));
  expect(unmapped([], collapsed, [0.5, 0.5])).toBeNull();
});

test("corners in a line leave the frame as it is; the way back undoes a distortion", () => {
  // The corners become (0, 0), (1, 0), (0, 0) and (0.5, 0), so the equations have no unique
  // solution and `homography` falls back to the identity.
  close(mapping([0, 0, 0, 0, -1, -1, 0.5, -1], [])([0.3, 0.7]), [0.3, 0.7]);
  const map = homography(distortCorners(DISTORT));
  close(project(inverse(map)!, project(map, [0.3, 0.8])), [0.3, 0.8]);
  // Two equal rows make the determinant 0.
  expect(inverse([1, 1, 0, 1, 1, 0, 0, 0, 1])).toBeNull();
  // The limit is 1e-6: 1e-7 still counts as zero, and 1e-5 no longer does.
  for (const nothing of [null, [], "x" as never, [0, 1e-7]]) expect(nearZero(nothing)).toBe(true);
  expect(nearZero([0, 1e-5])).toBe(false);
});
