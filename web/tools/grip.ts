import { at, invMat, type Point, pairOf } from "../core/geometry";

/** Largest movement in pixels with which a press on the picture still counts as a click. */
export const MAX_CLICK_PX = 2;
/** Pixels between the upper edge of an object's frame and the knob for rotating the object. */
export const KNOB_DISTANCE_PX = 26;

/** Maximum share of an object's side that its handles may cover. The remaining part is for moving the object. */
const MAX_HANDLE_SHARE = 1 / 4;

/**
 * Describes where a point lies inside a frame that may be rotated. Returns one object for the horizontal direction
 * and one for the vertical direction.
 */
function depthsInFrame([topLeft, topRight, , bottomLeft]: readonly Point[], point: Point, reach: number) {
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
      /** Distance in pixels from the nearer side of the frame; negative outside the frame. */
      depth,
      /** Whether the point is too far inside the frame to grab a handle. */
      isDeep: depth > Math.min(reach, length * MAX_HANDLE_SHARE),
      /** Whether the frame is so small that the area for grabbing its handles is reduced. */
      isSmall: length * MAX_HANDLE_SHARE < reach,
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
