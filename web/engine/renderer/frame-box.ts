import { pointAt } from "../../core/geometry";
import type { LayerSize, Matrix } from "../../core/records";
import { type Box, boxOf } from "../mesh/mesh";

/** A smooth edge reaches so many pixels beyond it. */
const EDGE = 1;

/** The pixels of a canvas that a layer's content may touch; null when it lies outside. The matrix takes layer units to them. */
export function frameOn(
  canvas: { width: number; height: number },
  matrix: Matrix,
  { w, h, cx = 0, cy = 0, bleed = 0 }: LayerSize,
): Box | null {
  const places = [-1, 1].flatMap((i) =>
    [-1, 1].flatMap((k) => {
      const { x, y } = pointAt(matrix, cx + i * (w / 2 + bleed), cy + k * (h / 2 + bleed));
      return [x - EDGE, y - EDGE, x + EDGE, y + EDGE];
    }),
  );
  return boxOf(Float32Array.from(places), canvas);
}
