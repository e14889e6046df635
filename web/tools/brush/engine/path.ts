/** The way of a stroke, and the places on it where dabs fall. Nothing here draws. */

export interface PathPoint {
  x: number;
  y: number;
  /** Composition pixels for each millisecond. */
  speed: number;
  /** Pen pressure as a factor, tilt from 0 to 1 and its direction. */
  pr: number;
  tl: number;
  az: number;
}

/** A place where a dab falls. */
export interface Stop {
  x: number;
  y: number;
  /** The direction of the stroke, which turns a little late. */
  dir: number;
  /** The way up to here. */
  arc: number;
  speed: number;
  pr: number;
}

const NOTHING = 0.000001;
/** How far the direction turns with each step. */
const TURN = 0.35;
const FULL = Math.PI * 2;

export function pathLength(points: readonly PathPoint[]): number {
  let length = 0;
  for (let i = 1; i < points.length; i++) {
    length += Math.hypot(points[i]!.x - points[i - 1]!.x, points[i]!.y - points[i - 1]!.y);
  }
  return length;
}

/** A uniform Catmull-Rom spline from b to c. */
function spline(a: number, b: number, c: number, d: number, t: number): number {
  return (
    0.5 * (2 * b + (c - a) * t + (2 * a - 5 * b + 4 * c - d) * t * t + (3 * b - a - 3 * c + d) * t * t * t)
  );
}

/** Walks along a path and stops at equal distances, across all its segments. */
export class Walk {
  /** The way so far. */
  arc = 0;
  dir = 0;
  #last: { x: number; y: number } | null = null;
  /** The first stop waits until the stroke has a direction. */
  #first: { x: number; y: number; speed: number; pr: number } | null = null;
  #since = 0;

  constructor(
    readonly spacing: number,
    readonly stop: (stop: Stop) => void,
  ) {}

  /** Goes on from here on its own. */
  copy(stop: (stop: Stop) => void): Walk {
    const copy = new Walk(this.spacing, stop);
    copy.arc = this.arc;
    copy.dir = this.dir;
    copy.#last = this.#last;
    copy.#first = this.#first;
    copy.#since = this.#since;
    return copy;
  }

  /** The segment after point `i`; its neighbours bend it. */
  segment(points: readonly PathPoint[], i: number): void {
    const [from, to] = [points[i]!, points[i + 1]!];
    const before = points[i - 1] ?? from;
    const after = points[i + 2] ?? to;
    const length = Math.hypot(to.x - from.x, to.y - from.y);
    const steps = Math.max(1, Math.ceil(length / Math.max(0.4, 0.5 * this.spacing)));
    const straight = before === from && after === to;
    if (!this.#last) this.#step(from.x, from.y, from.speed, from.pr);
    for (let k = 1; k <= steps; k++) {
      const t = k / steps;
      const x = straight ? from.x + (to.x - from.x) * t : spline(before.x, from.x, to.x, after.x, t);
      const y = straight ? from.y + (to.y - from.y) * t : spline(before.y, from.y, to.y, after.y, t);
      const pressure = (from.pr || 1) + ((to.pr || 1) - (from.pr || 1)) * t;
      this.#step(x, y, from.speed + (to.speed - from.speed) * t, pressure);
    }
  }

  #turn(towards: number): void {
    let by = (towards - this.dir) % FULL;
    if (by > Math.PI) by -= FULL;
    if (by < -Math.PI) by += FULL;
    this.dir += by * TURN;
  }

  #step(x: number, y: number, speed: number, pr: number): void {
    if (!this.#last) {
      this.#last = { x, y };
      this.#first = { x, y, speed, pr };
      return;
    }
    const [dx, dy] = [x - this.#last.x, y - this.#last.y];
    const length = Math.hypot(dx, dy);
    if (length < NOTHING) return;
    const towards = Math.atan2(dy, dx);
    if (this.#first) {
      this.dir = towards;
      this.stop({ ...this.#first, dir: towards, arc: 0 });
      this.#first = null;
    } else this.#turn(towards);
    this.#since += length;
    while (this.#since >= this.spacing) {
      const back = this.#since - this.spacing;
      const k = back / length;
      this.stop({ x: x - dx * k, y: y - dy * k, dir: this.dir, arc: this.arc + length - back, speed, pr });
      this.#since -= this.spacing;
    }
    this.arc += length;
    this.#last = { x, y };
  }
}
