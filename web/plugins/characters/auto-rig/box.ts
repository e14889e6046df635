import { App } from "../../../core/app";
import { newBitmap, paintedBox, penOf } from "../../../core/bitmap";
import { type Box, wholePixels } from "../../../core/box";
import type { Layer, LayerSize } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import type { PartBox } from "../auto-rig-api";

/** Pixels along the longer side of a quick look at the whole picture, and of an exact one. */
const COARSE = 480;
const FINE = 2048;

/** What is painted in a region of a picture of that size, to one of so many pixels along the region's longer side. */
function paintIn(picture: CanvasImageSource, { w, h }: LayerSize, region: Box, most: number): Box | null {
  const { x0, y0, x1, y1 } = region;
  const scale = Math.min(1, most / Math.max(x1 - x0, y1 - y0));
  const pen = penOf(newBitmap(Math.ceil((x1 - x0) * scale), Math.ceil((y1 - y0) * scale)));
  pen.setTransform(scale, 0, 0, scale, -x0 * scale, -y0 * scale);
  pen.drawImage(picture, 0, 0, w, h);
  const box = paintedBox(pen.getImageData(0, 0, pen.canvas.width, pen.canvas.height));
  if (!box) return null;
  return {
    x0: x0 + box.x0 / scale,
    y0: y0 + box.y0 / scale,
    x1: Math.min(x1, x0 + box.x1 / scale),
    y1: Math.min(y1, y0 + box.y1 / scale),
  };
}

/** What is painted of the picture that fills the layer's frame, in the layer's own coordinates. */
function paintOf(layer: Layer, t: number, size: LayerSize): Box | null {
  const { w, h, cx = 0, cy = 0 } = size;
  const picture = w >= 1 && h >= 1 && App.layerType(layer)?.picture?.(layer, t);
  if (!picture) return null;
  const all = { x0: 0, y0: 0, x1: w, y1: h };
  // Reading every sheet of a figure pixel by pixel would take a second.
  const about = wholePixels(paintIn(picture, size, all, COARSE), w, h, Math.ceil(Math.max(w, h) / COARSE));
  const box = paintIn(picture, size, about ?? all, FINE);
  if (!box) return null;
  const [left, top] = [cx - w / 2, cy - h / 2];
  return { x0: left + box.x0, y0: top + box.y0, x1: left + box.x1, y1: top + box.y1 };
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
