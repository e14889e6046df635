import type { Matrix } from "./records";

/** A point in the plane. */
export interface Point {
  x: number;
  y: number;
}

/** A point or a size in the form that layers and keyframes store. */
export type Pair = [x: number, y: number];

export const IDENTITY: Readonly<Matrix> = [1, 0, 0, 1, 0, 0];

/** Combines two transforms: `n` is applied first, then `m`. */
export function mulMat(m: Readonly<Matrix>, n: Readonly<Matrix>): Matrix {
  return [
    m[0] * n[0] + m[2] * n[1],
    m[1] * n[0] + m[3] * n[1],
    m[0] * n[2] + m[2] * n[3],
    m[1] * n[2] + m[3] * n[3],
    m[0] * n[4] + m[2] * n[5] + m[4],
    m[1] * n[4] + m[3] * n[5] + m[5],
  ];
}

/** Returns the factor by which a transform scales areas. The factor is negative if the transform mirrors. */
export const areaFactor = ([a, b, c, d]: Readonly<Matrix>): number => a * d - b * c;
export const isMirror = (m: Readonly<Matrix>): boolean => areaFactor(m) < 0;

const MIN_DETERMINANT = 1e-12;

/** Inverts a transform. A transform that scales to zero still gives finite numbers. */
export function invMat([a, b, c, d, e, f]: Readonly<Matrix>): Matrix {
  let determinant = a * d - b * c;
  if (Math.abs(determinant) < MIN_DETERMINANT)
    determinant = determinant < 0 ? -MIN_DETERMINANT : MIN_DETERMINANT;
  const [A, B, C, D] = [d / determinant, -b / determinant, -c / determinant, a / determinant];
  return [A, B, C, D, -(A * e + C * f), -(B * e + D * f)];
}

export const at = ([a, b, c, d, e, f]: Readonly<Matrix>, [x, y]: readonly [number, number]): Pair => [
  a * x + c * y + e,
  b * x + d * y + f,
];

/** Applies a transform to a point given as x and y. */
export const pointAt = ([a, b, c, d, e, f]: Readonly<Matrix>, x: number, y: number): Point => ({
  x: a * x + c * y + e,
  y: b * x + d * y + f,
});

/**
 * Applies a transform to a direction [x, y]. Moving something doesn't change its direction, so only the rotation and
 * scale of the transform are used.
 */
export const transformDirection = (
  [a, b, c, d]: Readonly<Matrix>,
  [x, y]: readonly [number, number],
): Pair => [a * x + c * y, b * x + d * y];

export const pairOf = ({ x, y }: Point): Pair => [x, y];
export const minus = ([x, y]: Pair, [u, v]: Pair): Pair => [x - u, y - v];
export const plus = ([x, y]: Pair, [u, v]: Pair): Pair => [x + u, y + v];
export const distance = ([x, y]: Pair, [u, v]: Pair): number => Math.hypot(x - u, y - v);
export const angle = ([x, y]: Pair): number => Math.atan2(y, x);
export const middle = ([x, y]: Pair, [u, v]: Pair): Pair => [(x + u) / 2, (y + v) / 2];

/** Returns a rotation about a point. Positive angles turn clockwise on the screen. */
export function turnAbout([x, y]: Pair, degrees: number): Matrix {
  const cos = Math.cos((degrees * Math.PI) / 180);
  const sin = Math.sin((degrees * Math.PI) / 180);
  return [cos, sin, -sin, cos, x - cos * x + sin * y, y - sin * x - cos * y];
}

/** Returns a transform without scaling that puts the origin on `from` and points the x axis towards `to`. */
export function frameAlong(from: Pair, to: Pair): Matrix {
  const direction = angle(minus(to, from));
  return [Math.cos(direction), Math.sin(direction), -Math.sin(direction), Math.cos(direction), ...from];
}

/** Returns the distance of `p` from the line segment between `a` and `b`. */
export function distanceToLine(p: Pair, a: Pair, b: Pair): number {
  const [dx, dy] = minus(b, a);
  const squaredLength = dx * dx + dy * dy;
  const share = squaredLength ? ((p[0] - a[0]) * dx + (p[1] - a[1]) * dy) / squaredLength : 0;
  const clampedShare = Math.min(1, Math.max(0, share));
  return distance(p, [a[0] + clampedShare * dx, a[1] + clampedShare * dy]);
}
