/** Computes the path of a stroke and the positions of its dabs. Nothing is drawn here. */

export interface PathPoint {
  x: number;
  y: number;
  /** Speed in composition pixels per millisecond. */
  speed: number;
  /**
   * `pr`: pen pressure as a size factor. `tl`: tilt of the pen from 0 (upright) to 1. `az`: direction of the tilt in
   * radians.
   */
  pr: number;
  tl: number;
  az: number;
}

/** A position on the path where a dab is placed. */
export interface DabPosition {
  x: number;
  y: number;
  /** Direction of the stroke in radians. It follows the path with a slight delay. */
  dir: number;
  /** Length of the path from its start to this position, in pixels of the bitmap. */
  arc: number;
  speed: number;
  /** Pen pressure as a size factor. */
  pr: number;
}

const MIN_STEP = 0.000001;
/**
 * Brush tips can rotate with the direction of the stroke. With each small step along the path, the tip turns by this
 * fraction of the remaining angle.
 */
const TURN_PER_STEP = 0.35;
const FULL_TURN = Math.PI * 2;

export function pathLength(points: readonly PathPoint[]): number {
  let length = 0;
  for (let i = 1; i < points.length; i++) {
    length += Math.hypot(points[i]!.x - points[i - 1]!.x, points[i]!.y - points[i - 1]!.y);
  }
  return length;
}

/** Interpolates between `b` and `c` with a uniform Catmull-Rom spline. */
function spline(a: number, b: number, c: number, d: number, t: number): number {
  return (
    0.5 * (2 * b + (c - a) * t + (2 * a - 5 * b + 4 * c - d) * t * t + (3 * b - a - 3 * c + d) * t * t * t)
  );
}

/** Walks along the path of a stroke and places dabs at equal distances. A dab is one imprint of the brush tip. */
export class PathWalker {
  /** Length of the path that was already followed, in pixels of the bitmap. */
  arc = 0;
  /** Direction of the path at the point that was reached, in radians. */
  dir = 0;
  #last: { x: number; y: number } | null = null;
  /**
   * The stroke's first point. The brush tip may rotate with the stroke, so the first dab (imprint of the brush tip)
   * is painted only when the stroke's direction is known. `pr`: pen pressure as a size factor.
   */
  #first: { x: number; y: number; speed: number; pr: number } | null = null;
  #sinceLastDab = 0;

  constructor(
    readonly spacing: number,
    /** Called for each position at which a dab (imprint of the brush tip) must be painted. */
    readonly placeDab: (dab: DabPosition) => void,
  ) {}

  /** Returns an independent copy that continues from the present position. */
  copy(placeDab: (dab: DabPosition) => void): PathWalker {
    const copy = new PathWalker(this.spacing, placeDab);
    copy.arc = this.arc;
    copy.dir = this.dir;
    copy.#last = this.#last;
    copy.#first = this.#first;
    copy.#sinceLastDab = this.#sinceLastDab;
    return copy;
  }

  /**
   * Walks along the segment from point `i` to the next point and places dabs. The points before and after the segment
   * determine its curve.
   */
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
    let by = (towards - this.dir) % FULL_TURN;
    if (by > Math.PI) by -= FULL_TURN;
    if (by < -Math.PI) by += FULL_TURN;
    this.dir += by * TURN_PER_STEP;
  }

  #step(x: number, y: number, speed: number, pr: number): void {
    if (!this.#last) {
      this.#last = { x, y };
      this.#first = { x, y, speed, pr };
      return;
    }
    const [dx, dy] = [x - this.#last.x, y - this.#last.y];
    const length = Math.hypot(dx, dy);
    if (length < MIN_STEP) return;
    const towards = Math.atan2(dy, dx);
    if (this.#first) {
      this.dir = towards;
      this.placeDab({ ...this.#first, dir: towards, arc: 0 });
      this.#first = null;
    } else this.#turn(towards);
    this.#sinceLastDab += length;
    while (this.#sinceLastDab >= this.spacing) {
      const back = this.#sinceLastDab - this.spacing;
      const k = back / length;
      this.placeDab({
        x: x - dx * k,
        y: y - dy * k,
        dir: this.dir,
        arc: this.arc + length - back,
        speed,
        pr,
      });
      this.#sinceLastDab -= this.spacing;
    }
    this.arc += length;
    this.#last = { x, y };
  }
}
