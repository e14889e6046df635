import type { Output, Pins, Points } from "../../puppet-api";

const TINY = 1e-9;

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/**
 * Returns the weight of a pin: the squared distance to the power of −stiffness. The common values avoid the slow
 * power function.
 */
function weightOf(square: number, stiffness: number): number {
  if (stiffness === 1) return 1 / square;
  if (stiffness === 2) return 1 / (square * square);
  return square ** -stiffness;
}

/**
 * Calculates the new positions of the points of a picture after the user has moved pins. Each point is moved and
 * rotated like the pins around it, and near pins have more weight.
 *
 * The weights are normalised, because for pictures of normal size they would be too small to compute with.
 */
export function deform(
  { n, rx, ry }: Points,
  pins: Pins,
  pinCount: number,
  stiffness: number,
  out: Output,
): Output {
  const weights = new Float64Array(pinCount);
  for (let i = 0; i < n; i++) {
    const x = rx[i]!;
    const y = ry[i]!;
    let sum = 0;
    let on = -1;
    for (let k = 0; k < pinCount && on < 0; k++) {
      const square = (x - pins[4 * k]!) ** 2 + (y - pins[4 * k + 1]!) ** 2;
      if (square < 1e-6) on = k;
      else sum += weights[k] = weightOf(square, stiffness);
    }
    if (on >= 0) {
      out[2 * i] = pins[4 * on + 2]!;
      out[2 * i + 1] = pins[4 * on + 3]!;
      continue;
    }
    let [px, py, qx, qy] = [0, 0, 0, 0];
    for (let k = 0; k < pinCount; k++) {
      const w = (weights[k] = weights[k]! / sum);
      px += w * pins[4 * k]!;
      py += w * pins[4 * k + 1]!;
      qx += w * pins[4 * k + 2]!;
      qy += w * pins[4 * k + 3]!;
    }
    let [a, b] = [0, 0];
    for (let k = 0; k < pinCount; k++) {
      const [dx, dy] = [pins[4 * k]! - px, pins[4 * k + 1]! - py];
      const [ex, ey] = [pins[4 * k + 2]! - qx, pins[4 * k + 3]! - qy];
      a += weights[k]! * (ex * dx + ey * dy);
      b += weights[k]! * (ey * dx - ex * dy);
    }
    const length = Math.hypot(a, b);
    const cos = length > TINY ? a / length : 1;
    const sin = length > TINY ? b / length : 0;
    out[2 * i] = qx + cos * (x - px) - sin * (y - py);
    out[2 * i + 1] = qy + cos * (y - py) + sin * (x - px);
  }
  return out;
}

/** A bone of a deformed picture: the connection between two neighbouring pins. */
interface Bone {
  /** Position of the bone's start: originally (ax, ay), now (cx, cy). */
  ax: number;
  ay: number;
  cx: number;
  cy: number;
  /** Vector from the start of the bone to its end, in the original position. */
  dx: number;
  dy: number;
  length: number;
  turn: number;
}

function bonesOf(pins: Pins, pinCount: number): Bone[] {
  return Array.from({ length: pinCount - 1 }, (_, k) => {
    const [ax, ay, cx, cy, bx, by, ex, ey] = pins.subarray(4 * k, 4 * k + 8) as unknown as number[];
    const [dx, dy] = [bx! - ax!, by! - ay!];
    const turn = Math.atan2(ey! - cy!, ex! - cx!) - Math.atan2(dy, dx);
    return { ax: ax!, ay: ay!, cx: cx!, cy: cy!, dx, dy, length: Math.hypot(dx, dy), turn };
  });
}

/**
 * Returns the new position of the point (x, y) if it moves with the bone. The start of the bone has moved from (ax,
 * ay) to (cx, cy). `cos` and `sin` belong to the bone's rotation.
 */
function movedWithBone(
  { ax, ay, cx, cy }: Bone,
  cos: number,
  sin: number,
  x: number,
  y: number,
): [number, number] {
  return [cx + cos * (x - ax) - sin * (y - ay), cy + sin * (x - ax) + cos * (y - ay)];
}

/**
 * Calculates the new positions of the points of a picture that bends softly at its joints. Each point follows the
 * nearest bone. Near a joint, it follows both bones.
 */
export function skin(
  { n, rx, ry }: Points,
  pins: Pins,
  pinCount: number,
  softness: number,
  out: Output,
): Output {
  const bones = bonesOf(pins, pinCount);
  const turns = bones.map(({ turn }) => [Math.cos(turn), Math.sin(turn)] as const);
  const shortest = Math.min(...bones.map(({ length }) => length));
  const width = Math.max(0.5, clamp(softness, 0, 1) * 0.25 * shortest);
  const distances = new Float64Array(bones.length);
  for (let i = 0; i < n; i++) {
    const x = rx[i]!;
    const y = ry[i]!;
    let nearest = Number.POSITIVE_INFINITY;
    bones.forEach(({ ax, ay, dx, dy, length }, k) => {
      const along = clamp(((x - ax) * dx + (y - ay) * dy) / Math.max(length * length, TINY), 0, 1);
      distances[k] = Math.hypot(x - ax - along * dx, y - ay - along * dy);
      nearest = Math.min(nearest, distances[k]!);
    });
    let [sum, ox, oy] = [0, 0, 0];
    bones.forEach((bone, k) => {
      const weight = Math.exp(-(((distances[k]! - nearest) / width) ** 2));
      if (weight < 1e-6) return;
      const [px, py] = movedWithBone(bone, ...turns[k]!, x, y);
      sum += weight;
      ox += weight * px;
      oy += weight * py;
    });
    out[2 * i] = ox / sum;
    out[2 * i + 1] = oy / sum;
  }
  return out;
}

/**
 * The line at which two neighbouring bones meet. It goes through the joint (`x`, `y`), at right angles to the
 * direction (`nx`, `ny`). The picture bends up to a distance of `half` pixels on both sides of this line.
 */
interface Border {
  x: number;
  y: number;
  nx: number;
  ny: number;
  half: number;
  /**
   * Difference between the rotations of the two bones in radians: that of the later bone in the chain minus that of
   * the earlier one.
   */
  turn: number;
}

function bordersOf(bones: Bone[], zone: number): Border[] {
  const directions = bones.map(({ dx, dy, length }) =>
    length > TINY ? [dx / length, dy / length] : [1, 0],
  ) as [number, number][];
  return bones.slice(1).map((next, k) => {
    const [before, after] = [directions[k]!, directions[k + 1]!];
    const sum = [before[0] + after[0], before[1] + after[1]];
    const length = Math.hypot(sum[0]!, sum[1]!);
    const [nx, ny] = length < 1e-3 ? after : [sum[0]! / length, sum[1]! / length];
    const turn = next.turn - bones[k]!.turn;
    return {
      x: next.ax,
      y: next.ay,
      nx,
      ny,
      half: Math.max(0.5, zone * 0.5 * Math.min(bones[k]!.length, next.length)),
      turn: turn - 2 * Math.PI * Math.round(turn / (2 * Math.PI)),
    };
  });
}

/**
 * Calculates the new positions of the points of a picture that bends sharply at its joints, like a jointed doll. Each
 * point follows one bone. Only points close to a joint follow two.
 */
export function skinHard(
  { n, rx, ry }: Points,
  pins: Pins,
  pinCount: number,
  zone: number,
  out: Output,
): Output {
  const bones = bonesOf(pins, pinCount);
  const borders = bordersOf(bones, zone);
  const turns = bones.map(({ turn }) => [Math.cos(turn), Math.sin(turn)] as const);
  for (let i = 0; i < n; i++) {
    const x = rx[i]!;
    const y = ry[i]!;
    const past = ({ x: jx, y: jy, nx, ny }: Border) => (x - jx) * nx + (y - jy) * ny;
    let own = 0;
    while (own < borders.length && past(borders[own]!) > 0) own++;
    let joint = -1;
    let share = 1;
    for (const k of [own - 1, own]) {
      const border = borders[k];
      const part = border ? Math.abs(past(border)) / border.half : 1;
      if (part >= share) continue;
      share = part;
      joint = k;
    }
    const [px, py] =
      joint < 0
        ? movedWithBone(bones[own]!, ...turns[own]!, x, y)
        : bendAt(borders[joint]!, bones[joint]!, turns[joint]!, bones[joint + 1]!, past, x, y);
    out[2 * i] = px;
    out[2 * i + 1] = py;
  }
  return out;
}

function bendAt(
  border: Border,
  first: Bone,
  turn: readonly [number, number],
  second: Bone,
  past: (border: Border) => number,
  x: number,
  y: number,
): [number, number] {
  const part = clamp((past(border) + border.half) / (2 * border.half), 0, 1);
  const share = part * part * (3 - 2 * part);
  const [ax, ay] = movedWithBone(first, ...turn, border.x, border.y);
  const angle = first.turn + border.turn * share;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const [dx, dy] = [x - border.x, y - border.y];
  return [
    ax + (second.cx - ax) * share + cos * dx - sin * dy,
    ay + (second.cy - ay) * share + sin * dx + cos * dy,
  ];
}
