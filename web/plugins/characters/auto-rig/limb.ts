import { minus, type Pair, type Point } from "../../../core/geometry";

/** Painted places of the composition, x and y in turn, so many pixels apart. */
export interface Paint {
  points: Float32Array;
  step: number;
}

/** Where a limb joins the body, and where the next part joins it. */
export interface Limb {
  joint: Point;
  tip: Point;
}

/** The joint lies half a width inside of the end, but no further than this part of the length. */
const DEEPEST = 0.2;
/** Shapes that are hardly longer than wide don't tell by their paint which way they lead. */
const LONG = 1.3;
/** How far the paint reaches from its middle, compared with its mean distance from there, to tell one end by. */
const CLEAR = 0.3;
/** What leans less than this, sideways for each pixel down, hangs. */
const LEANING = 0.4;
const DOWN: Pair = [0, 1];

interface Spread {
  centre: Pair;
  /** The direction in which the paint is longest, and its mean distance from the centre along it and across. */
  axis: Pair;
  along: number;
  across: number;
}

function spreadOf({ points, step }: Paint): Spread {
  const count = points.length / 2;
  let [x, y, xx, xy, yy] = [0, 0, 0, 0, 0];
  // Sums of large squares would lose what makes the difference.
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

/** Which way the limb leads away from the body, where `body` is the place that it hangs on. */
function directionOf({ centre, axis, along, across }: Spread, body: Pair): Pair {
  const [dx, dy] = minus(centre, body);
  if (along / across >= LONG) {
    const away = dot(axis, [dx, dy]);
    if (Math.abs(away) > CLEAR * along) return away > 0 ? axis : [-axis[0], -axis[1]];
    return DOWN;
  }
  const far = Math.hypot(dx, dy);
  return !far || (dy > 0 && Math.abs(dx) < LEANING * dy) ? DOWN : [dx / far, dy / far];
}

/** From where to where the paint reaches in a direction, seen from a place; only of the slice around `at` across it. */
function reach({ points, step }: Paint, [x, y]: Pair, [u, v]: Pair, at?: number): Pair {
  let [least, most] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  for (let i = 0; i < points.length; i += 2) {
    const [dx, dy] = [points[i]! - x, points[i + 1]! - y];
    if (at !== undefined && Math.abs(dx * v - dy * u - at) > step) continue;
    const along = dx * u + dy * v;
    if (along < least) least = along;
    if (along > most) most = along;
  }
  const edge = (step * (Math.abs(u) + Math.abs(v))) / 2;
  return [least - edge, most + edge];
}

/**
 * The joints of a limb that may be drawn in any direction: in the middle of its paint, near the end that lies towards
 * the body. Of an arm that hangs down this is the middle of its frame, a little below the upper edge.
 */
export function limbOf(paint: Paint, body: Pair): Limb {
  const spread = spreadOf(paint);
  const { centre } = spread;
  const [u, v] = directionOf(spread, body);
  const [start, end] = reach(paint, centre, [u, v]);
  const [left, right] = reach(paint, centre, [-v, u]);
  const depth = Math.min((right - left) / 2, DEEPEST * (end - start));
  const place = (at: number): Point => {
    const [from, to] = reach(paint, centre, [-v, u], at);
    const side = Number.isFinite(from) ? (from + to) / 2 : (left + right) / 2;
    return { x: centre[0] + u * at - v * side, y: centre[1] + v * at + u * side };
  };
  return { joint: place(start + depth), tip: place(end - depth) };
}
