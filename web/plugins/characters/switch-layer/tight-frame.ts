import { paintedBox } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import type { Layer } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";

/** Room for soft edges. */
export const MARGIN = 2;
const LARGEST = 4096;

/** The whole pixels around a box, with the margin. */
export const widened = ({ x0, y0, x1, y1 }: Box): Box => ({
  x0: Math.floor(x0) - MARGIN,
  y0: Math.floor(y0) - MARGIN,
  x1: Math.ceil(x1) + MARGIN,
  y1: Math.ceil(y1) + MARGIN,
});

/** What of the layer's box is painted, in the composition; null when nothing is. */
export function tightFrame(layer: Layer, box: Box, t: number): Box | null {
  const { x0, y0, x1, y1 } = widened(box);
  const [w, h] = [Math.max(1, x1 - x0), Math.max(1, y1 - y0)];
  const scale = Math.min(1, LARGEST / w, LARGEST / h);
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
