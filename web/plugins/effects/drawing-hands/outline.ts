/**
 * A point in coordinates along the pen: `k` runs from the pen's tip to its end, and `m` across the pen towards the
 * hand. Path data and gradients are converted into the coordinates of the hand.
 */
export type PenPoint = readonly [k: number, m: number];

const roundedToTenth = (v: number) => Math.round(v * 10) / 10 + 0;

/**
 * Converts a point from coordinates along the pen into coordinates of the hand's picture, in which the pen rises to
 * the right.
 */
export const toHand = ([k, m]: PenPoint): [number, number] => [
  roundedToTenth(0.8 * k + 0.6 * m),
  roundedToTenth(-0.6 * k + 0.8 * m),
];

/** Returns a command of SVG path data with its points. */
export const pathCommand = (letter: string, ...points: PenPoint[]): string =>
  letter + points.map((point) => toHand(point).join()).join(" ");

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
  /** Edges of the finger at each joint. */
  left: PenPoint[];
  right: PenPoint[];
}

/** Factor by which the drawn fingertips are longer than a half circle. */
const FINGERTIP_FACTOR = 1.05;

function direction([ak, am]: PenPoint, [bk, bm]: PenPoint): PenPoint {
  const length = Math.hypot(bk - ak, bm - am) || 1;
  return [(bk - ak) / length, (bm - am) / length];
}

/** Returns a finger as a tube around its joints, from the knuckle to the tip. */
export function finger(joints: readonly PenPoint[], widths: readonly number[]): Finger {
  const last = joints.length - 1;
  const side = (sign: number) =>
    joints.map(([k, m], i): PenPoint => {
      const [dk, dm] = direction(joints[Math.max(0, i - 1)]!, joints[Math.min(last, i + 1)]!);
      const half = (sign * widths[i]!) / 2;
      return [k - dm * half, m + dk * half];
    });
  const [left, right] = [side(1), side(-1)];
  const [k, m] = joints[last]!;
  const [dk, dm] = direction(joints[last - 1]!, joints[last]!);
  const tip = [1, 2, 3, 4, 5].map((step): PenPoint => {
    const angle = (step * Math.PI) / 6;
    const across = (widths[last]! / 2) * Math.cos(angle);
    const along = (widths[last]! / 2) * Math.sin(angle) * FINGERTIP_FACTOR;
    return [k - dm * across + dk * along, m + dk * across + dm * along];
  });
  return { d: closedCurve([...left, ...tip, ...right.toReversed()]), left, right };
}
