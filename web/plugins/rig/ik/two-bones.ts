import type { Point } from "../../../core/geometry";

const TINY = 1e-9;
const MIN_LENGTH = 1e-6;
/**
 * A limb, such as an arm, always stays slightly bent: this is the minimum difference in length from a fully stretched
 * or folded limb. Otherwise, the limb could suddenly bend to the other side.
 */
const MIN_BEND_PX = 1e-4;

const minus = (a: Point, b: Point): Point => ({ x: a.x - b.x, y: a.y - b.y });
const plus = (a: Point, b: Point): Point => ({ x: a.x + b.x, y: a.y + b.y });
const lengthOf = ({ x, y }: Point) => Math.hypot(x, y);
const angleOf = ({ x, y }: Point) => Math.atan2(y, x);

function turn({ x, y }: Point, angle: number): Point {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  return { x: x * cos - y * sin, y: x * sin + y * cos };
}

/** Normalises an angle to [−π, π]. Invalid numbers become 0. */
function normalisedAngle(angle: number): number {
  return Number.isFinite(angle) ? Math.atan2(Math.sin(angle), Math.cos(angle)) : 0;
}

export interface TwoBones {
  shoulder: Point;
  elbow: Point;
  wrist: Point;
  target: Point;
  /** Whether the elbow bends to the other side than in the given positions. */
  flip?: boolean;
}

/**
 * Returns the rotations in radians that bring the wrist to the target: first that of the whole chain around the
 * shoulder, then that of the lower segment around the elbow. Returns null if a segment has no length.
 */
export function solveTwoBones({ shoulder, elbow, wrist, target, flip }: TwoBones): [number, number] | null {
  const upper = minus(elbow, shoulder);
  const reach = minus(wrist, shoulder);
  const aim = minus(target, shoulder);
  const l1 = lengthOf(upper);
  const l2 = lengthOf(minus(wrist, elbow));
  if (!(l1 >= MIN_LENGTH && l2 >= MIN_LENGTH)) return null;

  const least = Math.abs(l1 - l2) + MIN_BEND_PX;
  const distance = Math.max(least, Math.min(lengthOf(aim), l1 + l2 - MIN_BEND_PX));
  const cross = reach.x * upper.y - reach.y * upper.x;
  const side = cross < -TINY !== Boolean(flip) ? -1 : 1;
  const cosine = (l1 ** 2 + distance ** 2 - l2 ** 2) / (2 * l1 * distance);
  const alpha = Math.acos(Math.max(-1, Math.min(1, cosine)));
  const direction = angleOf(lengthOf(aim) > TINY ? aim : reach);

  const first = normalisedAngle(direction + side * alpha - angleOf(upper));
  const turnedElbow = plus(shoulder, turn(upper, first));
  const turnedWrist = plus(shoulder, turn(reach, first));
  const second = normalisedAngle(
    angleOf(minus(target, turnedElbow)) - angleOf(minus(turnedWrist, turnedElbow)),
  );
  return [first, second];
}
