import { App } from "../../../core/app";
import { newBitmap, paintedBox, penOf } from "../../../core/bitmap";
import type { Box } from "../../../core/box";
import type { Layer, LayerSize } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import type { PartBox } from "../rig-api";

/** Pixels along the longer side in which the paint is looked for. */
const LONGEST = 2048;

/** What is painted of the picture that fills the layer's frame, in the layer's own coordinates. */
function paintOf(layer: Layer, t: number, { w, h, cx = 0, cy = 0 }: LayerSize): Box | null {
  const picture = App.layerType(layer)?.picture?.(layer, t);
  if (!picture) return null;
  const scale = Math.min(1, LONGEST / Math.max(w, h));
  const [width, height] = [w, h].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  const pen = penOf(newBitmap(width, height));
  pen.drawImage(picture, 0, 0, width, height);
  const box = paintedBox(pen.getImageData(0, 0, width, height));
  if (!box) return null;
  const [left, top] = [cx - w / 2, cy - h / 2];
  return {
    x0: left + (box.x0 / width) * w,
    y0: top + (box.y0 / height) * h,
    x1: left + (box.x1 / width) * w,
    y1: top + (box.y1 / height) * h,
  };
}

/**
 * Where a part is seen. Parts are often drawn on sheets as large as the whole picture: their frames are all alike and
 * tell nothing of shoulders and hips.
 */
export function boxOf(layer: Layer, t: number): PartBox {
  const paint = paintOf(layer, t, Renderer.layerSize(layer, t));
  const corners = paint
    ? [paint.x0, paint.x1].flatMap((x) => [paint.y0, paint.y1].map((y) => Renderer.toComp(layer, t, x, y)))
    : Renderer.corners(layer, t);
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  const [x0, y0, x1, y1] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  return { x0, y0, x1, y1, w: x1 - x0, h: y1 - y0, cx: (x0 + x1) / 2, cy: (y0 + y1) / 2 };
}
