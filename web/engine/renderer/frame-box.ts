import { pointAt } from "../../core/geometry";
import type { LayerSize, Matrix } from "../../core/records";
import { type Box, boxOf } from "../mesh/mesh";

/** The edges of a layer are drawn smoothly. They may therefore cover this many pixels beyond the layer's box. */
const SMOOTH_EDGE = 1;

/**
 * Returns the area of a canvas that the layer's content may touch; null if it is outside. `matrix` converts layer
 * units to pixels of the canvas.
 */
export function areaOnCanvas(
  canvas: { width: number; height: number },
  matrix: Matrix,
  { w, h, cx = 0, cy = 0, bleed = 0 }: LayerSize,
): Box | null {
  const places = [-1, 1].flatMap((i) =>
    [-1, 1].flatMap((k) => {
      const { x, y } = pointAt(matrix, cx + i * (w / 2 + bleed), cy + k * (h / 2 + bleed));
      return [x - SMOOTH_EDGE, y - SMOOTH_EDGE, x + SMOOTH_EDGE, y + SMOOTH_EDGE];
    }),
  );
  return boxOf(Float32Array.from(places), canvas);
}
