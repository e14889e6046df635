/**
 * A point in the picture of a hand with a pen. `along` is the distance from the pen's tip, measured along the pen.
 * `across` is the distance from the pen's axis, towards the hand.
 */
export type PenPoint = readonly [along: number, across: number];

const roundedToTenth = (v: number) => Math.round(v * 10) / 10 + 0;

/**
 * Converts a point into x and y of the picture. The pen's tip lies at (0, 0), and the pen points from there to the
 * upper right.
 */
export const toPictureXY = ([along, across]: PenPoint): [x: number, y: number] => [
  roundedToTenth(0.8 * along + 0.6 * across),
  roundedToTenth(-0.6 * along + 0.8 * across),
];

/** Returns a command of SVG path data, such as "L" for a line, followed by the points as x and y coordinates. */
export const pathCommand = (letter: string, ...points: PenPoint[]): string =>
  letter + points.map((point) => toPictureXY(point).join()).join(" ");

export const polygon = ([first, ...others]: readonly PenPoint[]): string =>
  `${pathCommand("M", first!)}${others.map((point) => pathCommand("L", point)).join("")}Z`;

/** Returns a curve from `p` to `q`. The neighbouring points determine its direction at both ends. */
function curveCommand(before: PenPoint, p: PenPoint, q: PenPoint, after: PenPoint): string {
  const control = (at: PenPoint, from: PenPoint, towards: PenPoint): PenPoint => [
    at[0] + (towards[0] - from[0]) / 6,
    at[1] + (towards[1] - from[1]) / 6,
  ];
  return pathCommand("C", control(p, before, q), control(q, after, p), q);
}

/** Returns a smooth closed outline through the points. */
export function closedCurve(points: readonly PenPoint[]): string {
  const at = (i: number) => points[(i + points.length) % points.length]!;
  const bends = points.map((p, i) => curveCommand(at(i - 1), p, at(i + 1), at(i + 2)));
  return `${pathCommand("M", at(0))}${bends.join("")}Z`;
}

/** Returns a smooth open line through the points. */
export function openCurve(points: readonly PenPoint[]): string {
  const at = (i: number) => points[Math.max(0, Math.min(points.length - 1, i))]!;
  const bends = points.slice(1).map((q, i) => curveCommand(at(i - 1), at(i), q, at(i + 2)));
  return `${pathCommand("M", at(0))}${bends.join("")}`;
}

export interface Finger {
  d: string;
  /** Points on both edges of the finger, one for each joint. */
  left: PenPoint[];
  right: PenPoint[];
}

/** A fingertip is drawn as a half circle. This factor makes it slightly longer. */
const FINGERTIP_FACTOR = 1.05;

/** Returns the direction from one point to another as a vector of length 1. */
function direction([fromAlong, fromAcross]: PenPoint, [toAlong, toAcross]: PenPoint): PenPoint {
  const length = Math.hypot(toAlong - fromAlong, toAcross - fromAcross) || 1;
  return [(toAlong - fromAlong) / length, (toAcross - fromAcross) / length];
}

/** Returns the outline of a finger: a tube around the finger's joints, from the knuckle to the tip. */
export function finger(joints: readonly PenPoint[], widths: readonly number[]): Finger {
  const last = joints.length - 1;
  const side = (sign: number) =>
    joints.map(([along, across], i): PenPoint => {
      const [dAlong, dAcross] = direction(joints[Math.max(0, i - 1)]!, joints[Math.min(last, i + 1)]!);
      const half = (sign * widths[i]!) / 2;
      return [along - dAcross * half, across + dAlong * half];
    });
  const [left, right] = [side(1), side(-1)];
  const [lastAlong, lastAcross] = joints[last]!;
  const [dAlong, dAcross] = direction(joints[last - 1]!, joints[last]!);
  const tip = [1, 2, 3, 4, 5].map((step): PenPoint => {
    const angle = (step * Math.PI) / 6;
    const across = (widths[last]! / 2) * Math.cos(angle);
    const along = (widths[last]! / 2) * Math.sin(angle) * FINGERTIP_FACTOR;
    return [lastAlong - dAcross * across + dAlong * along, lastAcross + dAlong * across + dAcross * along];
  });
  return { d: closedCurve([...left, ...tip, ...right.toReversed()]), left, right };
}
