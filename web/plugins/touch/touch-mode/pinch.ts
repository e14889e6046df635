import type { Point } from "../../../core/geometry";
import { Viewer } from "../../../panels/viewer/api";

/** Minimum distance in pixels between two fingers for computing the zoom. Smaller distances count as this one. */
export const MIN_FINGER_DISTANCE_PX = 10;
/** Minimum angle in degrees by which two fingers must turn to rotate an upright view. */
const MIN_ROTATION_DEGREES = 6;
/** A view that is rotated by less than this angle in degrees counts as upright. */
export const MAX_UPRIGHT_DEGREES = 0.01;

const wrap = (degrees: number) => ((degrees + 540) % 360) - 180;

function measure(a: Point, b: Point) {
  const [p, q] = [Viewer.clientToStage(a.x, a.y), Viewer.clientToStage(b.x, b.y)];
  return {
    distance: Math.max(MIN_FINGER_DISTANCE_PX, Math.hypot(q.x - p.x, q.y - p.y)),
    angle: (Math.atan2(q.y - p.y, q.x - p.x) * 180) / Math.PI,
    middle: { x: (p.x + q.x) / 2, y: (p.y + q.y) / 2 },
  };
}

/**
 * Starts zooming, rotating and panning the picture with two fingers. Returns a function to call after each movement.
 */
export function grabPicture(a: Point, b: Point): () => void {
  const start = measure(a, b);
  const { zoom } = Viewer;
  const rot = Viewer.rot || 0;
  const held = Viewer._s2c(start.middle.x, start.middle.y);
  return () => {
    const { distance, angle, middle } = measure(a, b);
    const turned = wrap(rot + wrap(angle - start.angle));
    const upright = Math.abs(rot) < MAX_UPRIGHT_DEGREES && Math.abs(turned) < MIN_ROTATION_DEGREES;
    const next = (zoom * distance) / start.distance;
    Viewer.setViewAt(next, upright ? 0 : turned, held.x, held.y, middle.x, middle.y);
  };
}
