import type { UV } from "../distort-api";

type Offsets = readonly number[];

/** A projective transform as a 3 × 3 matrix, row by row. The last entry is 1. */
export type Homography = readonly number[];

const CORNERS: readonly UV[] = [
  [0, 0],
  [1, 0],
  [1, 1],
  [0, 1],
];
const IDENTITY: Homography = [1, 0, 0, 0, 1, 0, 0, 0, 1];
const MAX_ZERO_OFFSET = 1e-6;
const MIN_DETERMINANT = 1e-14;

export const ident8 = (): number[] => Array(8).fill(0);
export const ident18 = (): number[] => Array(18).fill(0);

/** Whether all offsets are practically 0. Also true for null and for invalid values from damaged files. */
export const nearZero = (list: Offsets | null | undefined): boolean =>
  !(Array.isArray(list) && list.some((x) => Math.abs(x) > MAX_ZERO_OFFSET));

export const distortCorners = (distort: Offsets): UV[] =>
  CORNERS.map(([u, v], k) => [u + (distort[2 * k] ?? 0), v + (distort[2 * k + 1] ?? 0)]);

/** Returns the position of a point of the deformation grid. `column` and `row` are from 0 to 2. */
export function gridPoint(warp: Offsets, column: number, row: number): UV {
  const at = 2 * (3 * row + column);
  return [column / 2 + (warp[at] ?? 0), row / 2 + (warp[at + 1] ?? 0)];
}

/**
 * Solves linear equations. Each row contains the coefficients and the result. Returns null if there is no unique
 * solution.
 */
function solveEquations(rows: number[][]): number[] | null {
  for (let column = 0; column < rows.length; column++) {
    let pivot = column;
    for (let i = column + 1; i < rows.length; i++) {
      if (Math.abs(rows[i]![column]!) > Math.abs(rows[pivot]![column]!)) pivot = i;
    }
    const row = rows[pivot]!;
    if (Math.abs(row[column]!) < MIN_DETERMINANT) return null;
    rows[pivot] = rows[column]!;
    const scaled = row.map((x) => x / row[column]!);
    rows[column] = scaled;
    for (const [i, other] of rows.entries()) {
      const factor = other[column]!;
      if (i !== column && factor) rows[i] = other.map((x, k) => x - factor * scaled[k]!);
    }
  }
  return rows.map((row) => row.at(-1)!);
}

/**
 * Returns the perspective transform that moves the corners of the frame to `corners`. If three of `corners` lie on
 * one line, there is no such transform, and the result changes nothing.
 */
export function homography(corners: readonly UV[]): Homography {
  const equations = CORNERS.flatMap(([x, y], k) => {
    const [u, v] = corners[k]!;
    return [
      [x, y, 1, 0, 0, 0, -x * u, -y * u, u],
      [0, 0, 0, x, y, 1, -x * v, -y * v, v],
    ];
  });
  const found = solveEquations(equations);
  return found ? [...found, 1] : IDENTITY;
}

export function project([a, b, c, d, e, f, g, h]: Homography, [u, v]: UV): UV {
  const w = g! * u + h! * v + 1;
  const divisor = Math.abs(w) < 1e-12 ? 1e-12 : w;
  return [(a! * u + b! * v + c!) / divisor, (d! * u + e! * v + f!) / divisor];
}

export function inverse([a, b, c, d, e, f, g, h, i]: Homography): Homography | null {
  const adjugate = [
    e! * i! - f! * h!,
    c! * h! - b! * i!,
    b! * f! - c! * e!,
    f! * g! - d! * i!,
    a! * i! - c! * g!,
    c! * d! - a! * f!,
    d! * h! - e! * g!,
    b! * g! - a! * h!,
    a! * e! - b! * d!,
  ];
  const determinant = a! * adjugate[0]! + b! * adjugate[3]! + c! * adjugate[6]!;
  const last = adjugate[8]! / determinant;
  if (Math.abs(determinant) < MIN_DETERMINANT || Math.abs(last) < MIN_DETERMINANT) return null;
  return adjugate.map((x) => x / determinant / last);
}

function catmullRom(q0: number, q1: number, q2: number, q3: number, s: number): number {
  const [s2, s3] = [s * s, s * s * s];
  return (
    0.5 * (2 * q1 + (q2 - q0) * s + (2 * q0 - 5 * q1 + 4 * q2 - q3) * s2 + (3 * q1 - q0 - 3 * q2 + q3) * s3)
  );
}

/** Returns the value at `t` of a smooth curve that has the value `p0` at 0, `p1` at 0.5 and `p2` at 1. */
function smoothThrough(p0: number, p1: number, p2: number, t: number): number {
  // Beyond its ends, the curve continues as a straight line.
  if (t < 0) return p0 + 2 * (p1 - p0) * t;
  if (t > 1) return p2 + 2 * (p2 - p1) * (t - 1);
  return t <= 0.5
    ? catmullRom(2 * p0 - p1, p0, p1, p2, 2 * t)
    : catmullRom(p0, p1, p2, 2 * p2 - p1, 2 * t - 1);
}

function warped(warp: Offsets, [u, v]: UV): UV {
  if (nearZero(warp)) return [u, v];
  const columns = [0, 1, 2].map((row) => {
    const [p0, p1, p2] = [0, 1, 2].map((column) => gridPoint(warp, column, row)) as [UV, UV, UV];
    return [smoothThrough(p0[0], p1[0], p2[0], u), smoothThrough(p0[1], p1[1], p2[1], u)] as UV;
  }) as [UV, UV, UV];
  const [p0, p1, p2] = columns;
  return [smoothThrough(p0[0], p1[0], p2[0], v), smoothThrough(p0[1], p1[1], p2[1], v)];
}

/**
 * Returns a function that deforms points of a layer's picture: first by the moved grid points (`warp`), then by the
 * moved corners (`distort`).
 */
export function mapping(distort: Offsets, warp: Offsets): (point: UV) => UV {
  const map = nearZero(distort) ? null : homography(distortCorners(distort));
  return (point) => (map ? project(map, warped(warp, point)) : warped(warp, point));
}

const MAX_STEPS = 20;
const GOOD_ERROR = 1e-6;
const MAX_ERROR = 1e-4;

/** Finds the point (u, v) that the deformation moves to (x, y), by approximation. Returns null if there is none. */
export function unmapped(distort: Offsets, warp: Offsets, [x, y]: UV): UV | null {
  const map = mapping(distort, warp);
  const inverseTransform = inverse(homography(distortCorners(distort)));
  let [u, v] = inverseTransform ? project(inverseTransform, [x, y]) : [x, y];
  for (let step = 0; step < MAX_STEPS; step++) {
    const [px, py] = map([u, v]);
    const [dx, dy] = [x - px, y - py];
    if (Math.hypot(dx, dy) < GOOD_ERROR) return [u, v];
    const [ax, ay] = map([u + MAX_ERROR, v]);
    const [bx, by] = map([u, v + MAX_ERROR]);
    const area = (ax - px) * (by - py) - (bx - px) * (ay - py);
    u += (MAX_ERROR * (dx * (by - py) - dy * (bx - px))) / area;
    v += (MAX_ERROR * (dy * (ax - px) - dx * (ay - py))) / area;
  }
  return null;
}
