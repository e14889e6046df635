import {
  areaFactor,
  distance,
  invMat,
  minus,
  type Pair,
  plus,
  transformDirection,
} from "../../../../core/geometry";
import type { Matrix } from "../../../../core/records";
import type { Output, Pins, Points } from "../../puppet-api";

/** A function that calculates the new positions of a picture's points after its pins have moved. */
export type Rule = (points: Points, pins: Pins, into: Output) => Output;

/**
 * `originalPlace` tries at most this many points. It stops earlier at a point that is wrong by at most `EXACT_PX`
 * pixels.
 */
const STEPS = 12;
const EXACT_PX = 1e-3;
/**
 * To measure how the picture is rotated and stretched at a point, two neighbouring points are moved too. They are this
 * many pixels away.
 */
const PROBE_PX = 0.5;
/**
 * Where the pins squeeze the picture to less than this fraction of its area, the picture's rotation can't be measured
 * exactly and is ignored.
 */
const MIN_AREA = 0.05;

/**
 * Exchanges the original and the present positions of the pins. Each pin consists of four numbers: original x and y,
 * present x and y.
 */
const reversed = (pins: Pins): Pins => pins.map((_, i) => pins[i ^ 2]!);

/**
 * Estimates a point's original position: calculates where the point would go if the pins moved back to their original
 * positions.
 */
function estimate(rule: Rule, pins: Pins, [x, y]: Pair): Pair {
  const [backX, backY] = rule({ n: 1, rx: [x], ry: [y] }, reversed(pins), new Float64Array(2));
  return [backX!, backY!];
}

/** Returns the new position of a point, and a matrix that tells how the picture is rotated and stretched there. */
function movedWithSurroundings(rule: Rule, pins: Pins, [x, y]: Pair): { place: Pair; change: Matrix } {
  const points = { n: 3, rx: [x, x + PROBE_PX, x], ry: [y, y, y + PROBE_PX] };
  const out = rule(points, pins, new Float64Array(6));
  const [place, right, below] = [0, 2, 4].map((i) => [out[i]!, out[i + 1]!]) as [Pair, Pair, Pair];
  const change = [...minus(right, place), ...minus(below, place)].map((value) => value / PROBE_PX);
  return { place, change: [...change, 0, 0] as Matrix };
}

/**
 * Pins deform a picture. Returns which point of the original picture now lies at `target`, or a point that lies near it
 * if there is none. The search begins at `start`, or at an estimate.
 */
export function originalPlace(
  rule: Rule,
  pins: Pins,
  target: Pair,
  start = estimate(rule, pins, target),
): Pair {
  let point = start;
  let best = { point, miss: Number.POSITIVE_INFINITY };
  for (let step = 0; step < STEPS && best.miss > EXACT_PX; step++) {
    const { place, change } = movedWithSurroundings(rule, pins, point);
    const error = minus(target, place);
    const miss = distance(target, place);
    if (miss < best.miss) best = { point, miss };
    const correction =
      Math.abs(areaFactor(change)) > MIN_AREA ? transformDirection(invMat(change), error) : error;
    point = plus(point, correction);
  }
  return best.point;
}
