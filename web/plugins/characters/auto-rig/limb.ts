import { minus, type Pair, type Point } from "../../../core/geometry";

/** Painted points in the composition as x, y, x, y, … Neighbouring points are `step` pixels apart. */
export interface PaintedPoints {
  points: Float32Array;
  step: number;
}

/**
 * The joints of a limb: `joint` is where the limb is attached to the body, `tip` is where the next body part is
 * attached to the limb.
 */
export interface Limb {
  joint: Point;
  tip: Point;
}

/**
 * A joint lies inside the limb, at half the limb's width from its end, but at most at this fraction of the limb's
 * length.
 */
const MAX_JOINT_DEPTH = 0.2;
/**
 * A painted shape shows the direction of its limb only if the shape is at least this many times as long as it is wide.
 */
const MIN_LENGTH_RATIO = 1.3;
/**
 * A limb points from the body towards the centre of the limb's painted area. If this centre is closer to the body than
 * about a tenth of the limb's length, the limb is assumed to hang straight down. This factor is multiplied by `along`,
 * which is about a third of the length.
 */
const MIN_CENTRE_DISTANCE = 0.3;
/** Maximum slope at which a limb counts as hanging straight down, in horizontal pixels for each vertical pixel. */
const MAX_HANGING_SLOPE = 0.4;
const DOWN: Pair = [0, 1];

interface Spread {
  centre: Pair;
  /**
   * Direction in which the painted area is longest. `along` and `across` tell how far the painted points are spread
   * in this direction and at right angles to it, as standard deviations in pixels.
   */
  axis: Pair;
  along: number;
  across: number;
}

function spreadOf({ points, step }: PaintedPoints): Spread {
  const count = points.length / 2;
  let [x, y, xx, xy, yy] = [0, 0, 0, 0, 0];
  // The sums use distances from the first point, because squares of large coordinates would lose precision.
  const [x0, y0] = [points[0]!, points[1]!];
  for (let i = 0; i < points.length; i += 2) {
    const [dx, dy] = [points[i]! - x0, points[i + 1]! - y0];
    x += dx;
    y += dy;
    xx += dx * dx;
    xy += dx * dy;
    yy += dy * dy;
  }
  const [mx, my] = [x / count, y / count];
  const [a, b, c] = [xx / count - mx * mx, xy / count - mx * my, yy / count - my * my];
  const angle = Math.atan2(2 * b, a - c) / 2;
  const half = Math.hypot(a - c, 2 * b) / 2;
  const mean = (a + c) / 2;
  return {
    centre: [x0 + mx, y0 + my],
    axis: [Math.cos(angle), Math.sin(angle)],
    along: Math.sqrt(mean + half) || step,
    across: Math.sqrt(Math.max(mean - half, 0)) || step,
  };
}

const dot = ([x, y]: Pair, [u, v]: Pair): number => x * u + y * v;

/**
 * Returns the direction in which the limb points away from the body. `body` is the point where the limb is attached.
 */
function directionOf({ centre, axis, along, across }: Spread, body: Pair): Pair {
  const [dx, dy] = minus(centre, body);
  if (along / across >= MIN_LENGTH_RATIO) {
    const away = dot(axis, [dx, dy]);
    if (Math.abs(away) > MIN_CENTRE_DISTANCE * along) return away > 0 ? axis : [-axis[0], -axis[1]];
    return DOWN;
  }
  const distance = Math.hypot(dx, dy);
  return !distance || (dy > 0 && Math.abs(dx) < MAX_HANGING_SLOPE * dy)
    ? DOWN
    : [dx / distance, dy / distance];
}

/**
 * Returns the smallest and largest position of the painted points along a line. The line goes through the point [x,
 * y] in the direction [u, v], and positions are measured from [x, y]. With `sideOffset`, only points at this distance
 * from the line count.
 */
function extentAlong({ points, step }: PaintedPoints, [x, y]: Pair, [u, v]: Pair, sideOffset?: number): Pair {
  let [least, most] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (let i = 0; i < points.length; i += 2) {
    const [dx, dy] = [points[i]! - x, points[i + 1]! - y];
    if (sideOffset !== undefined && Math.abs(dx * v - dy * u - sideOffset) > step) continue;
    const along = dx * u + dy * v;
    if (along < least) least = along;
    if (along > most) most = along;
  }
  const edge = (step * (Math.abs(u) + Math.abs(v))) / 2;
  return [least - edge, most + edge];
}

/**
 * Finds both joints of a limb that may point in any direction. Joints lie in the middle of the limb's width, near its
 * ends. For an arm that hangs down, the first joint is a little below the upper edge.
 */
export function limbOf(paint: PaintedPoints, body: Pair): Limb {
  const spread = spreadOf(paint);
  const { centre } = spread;
  const [u, v] = directionOf(spread, body);
  const [start, end] = extentAlong(paint, centre, [u, v]);
  const [left, right] = extentAlong(paint, centre, [-v, u]);
  const depth = Math.min((right - left) / 2, MAX_JOINT_DEPTH * (end - start));
  const place = (at: number): Point => {
    const [from, to] = extentAlong(paint, centre, [-v, u], at);
    const side = Number.isFinite(from) ? (from + to) / 2 : (left + right) / 2;
    return { x: centre[0] + u * at - v * side, y: centre[1] + v * at + u * side };
  };
  return { joint: place(start + depth), tip: place(end - depth) };
}
