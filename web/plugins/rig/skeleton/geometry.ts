import type { Matrix } from "../../../core/records";
import type { Point } from "../../../engine/renderer/api";

export type Pair = [number, number];

export const pairOf = ({ x, y }: Point): Pair => [x, y];

export const at = ([a, b, c, d, e, f]: Matrix, [x, y]: Pair): Pair => [a * x + c * y + e, b * x + d * y + f];

/** A direction through a matrix: without its shift. */
export const along = ([a, b, c, d]: Matrix, [x, y]: Pair): Pair => [a * x + c * y, b * x + d * y];

export const minus = ([x, y]: Pair, [u, v]: Pair): Pair => [x - u, y - v];
export const plus = ([x, y]: Pair, [u, v]: Pair): Pair => [x + u, y + v];
export const distance = ([x, y]: Pair, [u, v]: Pair): number => Math.hypot(x - u, y - v);
export const angle = ([x, y]: Pair): number => Math.atan2(y, x);
export const middle = ([x, y]: Pair, [u, v]: Pair): Pair => [(x + u) / 2, (y + v) / 2];

/** A turn about a point; a positive angle goes clockwise on the screen. */
export function turnAbout([x, y]: Pair, degrees: number): Matrix {
  const c = Math.cos((degrees * Math.PI) / 180);
  const s = Math.sin((degrees * Math.PI) / 180);
  return [c, s, -s, c, x - c * x + s * y, y - s * x - c * y];
}

/** The frame of a bone at rest: its origin on the root joint, its x axis towards the tip, not stretched. */
export function frameAlong(root: Pair, tip: Pair): Matrix {
  const a = angle(minus(tip, root));
  return [Math.cos(a), Math.sin(a), -Math.sin(a), Math.cos(a), ...root];
}

/** How far a point lies from the line between two others. */
export function distanceToLine(p: Pair, a: Pair, b: Pair): number {
  const [dx, dy] = minus(b, a);
  const length = dx * dx + dy * dy;
  const share = length ? ((p[0] - a[0]) * dx + (p[1] - a[1]) * dy) / length : 0;
  const u = Math.min(1, Math.max(0, share));
  return distance(p, [a[0] + u * dx, a[1] + u * dy]);
}
