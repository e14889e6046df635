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
  /**
   * Transform from the layer to the composition. The origin of the layer's coordinates is the centre of its bitmap.
   */
  world: Matrix;
}

/**
 * Several drawings are merged into one new bitmap, which covers the composition and all these drawings. Returns where
 * the bitmap begins horizontally or vertically, and its length in this direction, in pixels of the composition.
 */
function mergedSide(
  cornerPositions: readonly number[],
  compLength: number,
  maxLength: number,
): [from: number, length: number] {
  const from = Math.min(0, Math.floor(Math.min(...cornerPositions)));
  const to = Math.max(compLength, Math.ceil(Math.max(...cornerPositions)));
  const cut = to - from > maxLength;
  const length = Math.max(1, Math.min(maxLength, to - from));
  // Both the bitmap and the composition must have an even length, or both an odd one. Otherwise the bitmap's pixels
  // would lie halfway between those of the composition, which blurs the picture.
  return [
    cut ? Math.round((from + to) / 2 - maxLength / 2) : from,
    length + Math.abs((length - compLength) % 2),
  ];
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
  const [x, w] = mergedSide(
    corners.map((corner) => corner.x),
    Math.round(comp.width),
    maxSide,
  );
  const [y, h] = mergedSide(
    corners.map((corner) => corner.y),
    Math.round(comp.height),
    maxSide,
  );
  return { x, y, w, h };
}
