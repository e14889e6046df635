/**
 * The hands are drawn in a frame that lies along the pen: `k` runs from its tip to its end, `m` across it towards the
 * hand. Path data and gradients get the points as they stand on the screen.
 */
export type PenPoint = readonly [k: number, m: number];

const tenth = (v: number) => Math.round(v * 10) / 10 + 0;

/** The pen rises to the right. */
export const toHand = ([k, m]: PenPoint): [number, number] => [
  tenth(0.8 * k + 0.6 * m),
  tenth(-0.6 * k + 0.8 * m),
];

/** A command of path data with its points. */
export const to = (letter: string, ...points: PenPoint[]): string =>
  letter + points.map((point) => toHand(point).join()).join(" ");

export const polygon = ([first, ...others]: readonly PenPoint[]): string =>
  `${to("M", first!)}${others.map((point) => to("L", point)).join("")}Z`;

/** A curve from `p` to `q` that runs through both as the line from `before` to `after` suggests. */
function bend(before: PenPoint, p: PenPoint, q: PenPoint, after: PenPoint): string {
  const control = (at: PenPoint, from: PenPoint, towards: PenPoint): PenPoint => [
    at[0] + (towards[0] - from[0]) / 6,
    at[1] + (towards[1] - from[1]) / 6,
  ];
  return to("C", control(p, before, q), control(q, after, p), q);
}

/** A smooth outline through the points. */
export function blob(points: readonly PenPoint[]): string {
  const at = (i: number) => points[(i + points.length) % points.length]!;
  const bends = points.map((p, i) => bend(at(i - 1), p, at(i + 1), at(i + 2)));
  return `${to("M", at(0))}${bends.join("")}Z`;
}

/** A smooth line through the points. */
export function curve(points: readonly PenPoint[]): string {
  const at = (i: number) => points[Math.max(0, Math.min(points.length - 1, i))]!;
  const bends = points.slice(1).map((q, i) => bend(at(i - 1), at(i), q, at(i + 2)));
  return `${to("M", at(0))}${bends.join("")}`;
}

export interface Finger {
  d: string;
  /** Its edges beside each joint. */
  left: PenPoint[];
  right: PenPoint[];
}

/** So much longer than a half circle is a fingertip. */
const TIP = 1.05;

function direction([ak, am]: PenPoint, [bk, bm]: PenPoint): PenPoint {
  const length = Math.hypot(bk - ak, bm - am) || 1;
  return [(bk - ak) / length, (bm - am) / length];
}

/** A tube around the joints, from the knuckle to the tip. */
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
    const along = (widths[last]! / 2) * Math.sin(angle) * TIP;
    return [k - dm * across + dk * along, m + dk * across + dm * along];
  });
  return { d: blob([...left, ...tip, ...right.toReversed()]), left, right };
}
