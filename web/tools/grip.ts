import { at, invMat, type Point, pairOf } from "../core/geometry";

/** Handles reach into a thing from all sides, but never over more of it than this: the rest moves it. */
const MOST = 1 / 4;

/** For the width and the height of a frame: how far a point lies inside, and whether handles still reach there. */
function depths([a, b, , d]: readonly Point[], point: Point, reach: number) {
  const [u, v] = at(invMat([b!.x - a!.x, b!.y - a!.y, d!.x - a!.x, d!.y - a!.y, a!.x, a!.y]), pairOf(point));
  const side = (share: number, end: Point) => {
    const length = Math.hypot(end.x - a!.x, end.y - a!.y);
    const depth = Math.min(share, 1 - share) * length;
    return { depth, isDeep: depth > Math.min(reach, length * MOST), isSmall: length * MOST < reach };
  };
  return [side(u, b!), side(v, d!)];
}

/** Whether a point inside the frame, given by its corners on the stage, is too far from them to pull one. */
export function isPastCorners(frame: readonly Point[], point: Point, reach: number): boolean {
  const sides = depths(frame, point, reach);
  return sides.every(({ depth }) => depth >= 0) && sides.some(({ isDeep }) => isDeep);
}

/** Whether a point is the middle of a thing so small that its edges would take all of it. */
export function isMiddleOfSmall(frame: readonly Point[], point: Point, reach: number): boolean {
  const sides = depths(frame, point, reach);
  return sides.every(({ isDeep }) => isDeep) && sides.some(({ isSmall }) => isSmall);
}
