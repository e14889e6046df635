import type { Box } from "../../../core/box";
import { pointAt } from "../../../core/geometry";
import type { Matrix } from "../../../core/records";
import { util } from "../../../core/util";

/** A rectangle in whole pixels of the composition. */
export interface Frame {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** A part of a drawing, in coordinates of its layer. */
interface DrawingPart extends Box {
  /** Transform from the layer to the composition. */
  world: Matrix;
}

/**
 * Several drawings are merged into one new bitmap, which covers the composition and all these drawings. Returns where
 * one side of the bitmap begins and how long it is, in pixels of the composition. Call this once for the width and once
 * for the height. A side that would be too long is shortened, but still covers the whole composition.
 */
function mergedSide(
  cornerPositions: readonly number[],
  compLength: number,
  maxLength: number,
): [from: number, length: number] {
  const from = Math.min(0, Math.floor(Math.min(...cornerPositions)));
  const to = Math.max(compLength, Math.ceil(Math.max(...cornerPositions)));
  const length = Math.max(1, Math.min(to - from, Math.max(maxLength, compLength)));
  const centred = Math.round((from + to) / 2 - length / 2);
  // Both the bitmap and the composition must have an even length, or both an odd one. Otherwise the bitmap's pixels
  // would lie halfway between those of the composition, which blurs the picture.
  return [
    length < to - from ? util.clamp(centred, compLength - length, 0) : from,
    length + Math.abs((length - compLength) % 2),
  ];
}

/** Returns the rectangle of the composition that the merged drawing must cover to contain all `parts` of drawings. */
export function frameAround(
  parts: readonly DrawingPart[],
  comp: { width: number; height: number },
  maxSide: number,
): Frame {
  const corners = parts.flatMap(({ x0, y0, x1, y1, world }) =>
    [x0, x1].flatMap((x) => [y0, y1].map((y) => pointAt(world, x, y))),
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
