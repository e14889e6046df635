import { at, invMat, type Point, pairOf } from "../core/geometry";

/** Largest movement in pixels with which a press on the picture still counts as a click. */
export const MAX_CLICK_PX = 2;
/** Pixels between the upper edge of an object's frame and the knob for rotating the object. */
export const KNOB_DISTANCE_PX = 26;

/** Maximum share of an object's side that its handles may cover. The remaining part is for moving the object. */
const MAX_HANDLE_SHARE = 1 / 4;

/**
 * Tells how deep a point lies inside the frame around an object, which may be rotated. The first result is measured
 * from the left or right side of the frame, the second one from the top or bottom side.
 *
 * `handleReach`: distance in pixels from which the user can grab a handle of the frame.
 */
function depthsInFrame(
  [topLeft, topRight, , bottomLeft]: readonly Point[],
  point: Point,
  handleReach: number,
) {
  const [shareAcross, shareDown] = at(
    invMat([
      topRight!.x - topLeft!.x,
      topRight!.y - topLeft!.y,
      bottomLeft!.x - topLeft!.x,
      bottomLeft!.y - topLeft!.y,
      topLeft!.x,
      topLeft!.y,
    ]),
    pairOf(point),
  );
  const side = (share: number, end: Point) => {
    const length = Math.hypot(end.x - topLeft!.x, end.y - topLeft!.y);
    const depth = Math.min(share, 1 - share) * length;
    return {
      /**
       * Distance in pixels from the point to the nearer of two opposite sides of the frame; negative outside the frame.
       */
      depth,
      /** Whether the point is so far inside the frame that it can't grab a handle. */
      isDeep: depth > Math.min(handleReach, length * MAX_HANDLE_SHARE),
      /**
       * Whether the frame is so short in this direction that its handles can only be grabbed from a smaller distance
       * than usual.
       */
      isSmall: length * MAX_HANDLE_SHARE < handleReach,
    };
  };
  return [side(shareAcross, topRight!), side(shareDown, bottomLeft!)];
}

/**
 * Whether a point lies inside a frame, but too far from the frame's corners to grab one of them. `frame` contains the
 * corners in the coordinates of the viewer.
 */
export function isPastCorners(frame: readonly Point[], point: Point, reach: number): boolean {
  const sides = depthsInFrame(frame, point, reach);
  return sides.every(({ depth }) => depth >= 0) && sides.some(({ isDeep }) => isDeep);
}

/**
 * Whether a point lies in the middle of a small object. The handles on the object's edges are within reach there, but
 * pressing should move the object instead of resizing it.
 */
export function isMiddleOfSmall(frame: readonly Point[], point: Point, reach: number): boolean {
  const sides = depthsInFrame(frame, point, reach);
  return sides.every(({ isDeep }) => isDeep) && sides.some(({ isSmall }) => isSmall);
}
