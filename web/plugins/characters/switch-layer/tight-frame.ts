import { paintedBox } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";

/** Pixels around the painted area for soft edges. */
export const EDGE_MARGIN_PX = 2;
const MAX_CANVAS_SIDE_PX = 4096;

/** Rounds a box outwards to whole pixels and adds the margin. */
export const withMargin = ({ x0, y0, x1, y1 }: Box): Box => ({
  x0: Math.floor(x0) - EDGE_MARGIN_PX,
  y0: Math.floor(y0) - EDGE_MARGIN_PX,
  x1: Math.ceil(x1) + EDGE_MARGIN_PX,
  y1: Math.ceil(y1) + EDGE_MARGIN_PX,
});

/** Returns the bounding box of the layer's painted pixels in the composition; null if nothing is painted. */
export function tightFrame(layer: Layer, box: Box, t: number): Box | null {
  const { x0, y0, x1, y1 } = withMargin(box);
  const [w, h] = [Math.max(1, x1 - x0), Math.max(1, y1 - y0)];
  const scale = Math.min(1, MAX_CANVAS_SIDE_PX / w, MAX_CANVAS_SIDE_PX / h);
  const size = [w, h].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  const painted = Renderer.borrowing(() => {
    const ctx = Renderer.canvas(...size, { read: true });
    ctx.setTransform(scale, 0, 0, scale, -x0 * scale, -y0 * scale);
    Renderer.drawLayer(ctx, layer, t);
    return paintedBox(ctx.getImageData(0, 0, ...size));
  });
  if (!painted) return null;
  return {
    x0: x0 + painted.x0 / scale,
    y0: y0 + painted.y0 / scale,
    x1: x0 + painted.x1 / scale,
    y1: y0 + painted.y1 / scale,
  };
}
