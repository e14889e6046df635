import { pointAt } from "../../../core/geometry";
import type { Matrix } from "../../../core/records";

/** A rectangle of the composition in whole pixels. */
export interface Frame {
  x: number;
  y: number;
  w: number;
  h: number;
}

interface Placed {
  w: number;
  h: number;
  /** From the layer, whose origin is the middle of its bitmap, to the composition. */
  world: Matrix;
}

/**
 * One side of the frame: what the layers cover and the composition itself, cut to the largest side around the middle.
 * A bitmap and a composition that are both even, or both odd, lie pixel on pixel.
 */
function side(values: readonly number[], size: number, most: number): [from: number, length: number] {
  const from = Math.min(0, Math.floor(Math.min(...values)));
  const to = Math.max(size, Math.ceil(Math.max(...values)));
  const cut = to - from > most;
  const length = Math.max(1, Math.min(most, to - from));
  return [cut ? Math.round((from + to) / 2 - most / 2) : from, length + Math.abs((length - size) % 2)];
}

/** What a drawing has to cover to show all bitmaps where they are. */
export function frameAround(
  bitmaps: readonly Placed[],
  comp: { width: number; height: number },
  most: number,
): Frame {
  const corners = bitmaps.flatMap(({ w, h, world }) =>
    [-w / 2, w / 2].flatMap((x) => [-h / 2, h / 2].map((y) => pointAt(world, x, y))),
  );
  const [x, w] = side(
    corners.map((corner) => corner.x),
    Math.round(comp.width),
    most,
  );
  const [y, h] = side(
    corners.map((corner) => corner.y),
    Math.round(comp.height),
    most,
  );
  return { x, y, w, h };
}
