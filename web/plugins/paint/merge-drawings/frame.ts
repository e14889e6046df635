import { pointAt } from "../../../core/geometry";
import type { Matrix } from "../../../core/records";

/** A rectangle in whole pixels of the composition. */
export interface Frame {
  x: number;
  y: number;
  w: number;
  h: number;
}

interface Placed {
  w: number;
  h: number;
  /** Transform from the layer to the composition. The layer's origin is the centre of its bitmap. */
  world: Matrix;
}

/**
 * Returns the start and length of one side of the merged drawing's frame. The frame contains the layers and the
 * composition, but is limited to `maxLength` pixels around its middle.
 *
 * The length is adjusted so that it is even or odd like `size`. The pixels of the bitmap then coincide with those of
 * the composition.
 */
function frameSide(
  values: readonly number[],
  size: number,
  maxLength: number,
): [from: number, length: number] {
  const from = Math.min(0, Math.floor(Math.min(...values)));
  const to = Math.max(size, Math.ceil(Math.max(...values)));
  const cut = to - from > maxLength;
  const length = Math.max(1, Math.min(maxLength, to - from));
  return [cut ? Math.round((from + to) / 2 - maxLength / 2) : from, length + Math.abs((length - size) % 2)];
}

/** Returns the rectangle of the composition that the merged drawing must cover to contain all bitmaps. */
export function frameAround(
  bitmaps: readonly Placed[],
  comp: { width: number; height: number },
  maxSide: number,
): Frame {
  const corners = bitmaps.flatMap(({ w, h, world }) =>
    [-w / 2, w / 2].flatMap((x) => [-h / 2, h / 2].map((y) => pointAt(world, x, y))),
  );
  const [x, w] = frameSide(
    corners.map((corner) => corner.x),
    Math.round(comp.width),
    maxSide,
  );
  const [y, h] = frameSide(
    corners.map((corner) => corner.y),
    Math.round(comp.height),
    maxSide,
  );
  return { x, y, w, h };
}
