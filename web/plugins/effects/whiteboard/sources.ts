import { App } from "../../../core/app";
import type { Bitmap } from "../../../core/bitmap";
import { type Box, union } from "../../../core/box";
import { at, mulMat } from "../../../core/geometry";
import type { Layer, LayerSize } from "../../../core/records";
import { readBitmap } from "../../../core/resting";
import type { DrawingData } from "../../../layers/drawing/api";
import { Anim } from "../../../model/anim/api";
import { type FlatPath, type PathPoint, vertexCount } from "../../../model/path/bezier";
import { boundsOf } from "../../../model/path/polyline";
import type { Stroke, WhiteboardApi, WhiteboardTrace } from "../whiteboard-api";

/**
 * Finds the lines that an animated hand draws for shape layers and for drawings with recorded brush strokes. For all
 * other pictures, the lines are detected in the pixels by other code.
 */

/** Maximum side in pixels of the downscaled copy in which painted areas are searched. */
const MAX_SIDE_PX = 400;
/**
 * Margin in pixels around painted areas. `MIN_ALPHA` (0 to 255) is the minimum alpha of a pixel that counts as
 * painted.
 */
const MARGIN_PX = 3;
const MIN_ALPHA = 8;

/**
 * Returns the size and centre of the background behind a drawing layer. If the drawing was made from an image, the
 * background has the size of this image, even if the bitmap was enlarged later.
 */
export function sheetOf({ data }: Layer, size: LayerSize): LayerSize {
  const { imgRect } = data as DrawingData;
  if (!imgRect) return size;
  const [x, y, w, h] = imgRect;
  return { w, h, cx: x + (w - size.w) / 2, cy: y + (h - size.h) / 2 };
}

/** Returns the bounding box of the painted pixels in a bitmap, or null if nothing is painted. */
export function alphaBox(bitmap: Bitmap): Box | null {
  const { width, height } = bitmap;
  const scale = Math.min(1, MAX_SIDE_PX / Math.max(width, height, 1));
  const [w, h] = [width, height].map((side) => Math.max(1, Math.round(side * scale))) as [number, number];
  const pen = new OffscreenCanvas(w, h).getContext("2d", { willReadFrequently: true })!;
  pen.drawImage(bitmap, 0, 0, w, h);
  const { data } = pen.getImageData(0, 0, w, h);
  const box = { x0: w, y0: h, x1: -1, y1: -1 };
  for (let i = 0; i < w * h; i++) {
    if (data[4 * i + 3]! <= MIN_ALPHA) continue;
    const [x, y] = [i % w, Math.floor(i / w)];
    box.x0 = Math.min(box.x0, x);
    box.y0 = Math.min(box.y0, y);
    box.x1 = Math.max(box.x1, x);
    box.y1 = Math.max(box.y1, y);
  }
  if (box.x1 < 0) return null;
  return {
    x0: Math.max(0, (box.x0 - MARGIN_PX) / scale),
    y0: Math.max(0, (box.y0 - MARGIN_PX) / scale),
    x1: Math.min(width, (box.x1 + 1 + MARGIN_PX) / scale),
    y1: Math.min(height, (box.y1 + 1 + MARGIN_PX) / scale),
  };
}

export const edgesOf = (box: Box | null): WhiteboardTrace["box"] => box && [box.x0, box.y0, box.x1, box.y1];

const pairs = (numbers: readonly number[]): PathPoint[] =>
  Array.from({ length: Math.floor(numbers.length / 2) }, (_, i) => [numbers[2 * i]!, numbers[2 * i + 1]!]);

/** Returns the strokes that the user painted in a drawing layer. Erasing strokes (`e`) are left out. */
export function logTrace(layer: Layer, { w, h }: LayerSize): WhiteboardTrace {
  const records = (App.StrokeLog?.list(layer) ?? []).filter(({ e, p }) => !e && p.length > 1);
  const strokes = records.map(({ p }) => pairs(p));
  let box = alphaBox(readBitmap(layer.rt)!);
  for (const [i, stroke] of strokes.entries()) {
    const { x0, y0, x1, y1 } = boundsOf(stroke)!;
    const half = records[i]!.w / 2;
    box = union(box, { x0: x0 - half, y0: y0 - half, x1: x1 + half, y1: y1 + half });
  }
  const inside = box && {
    x0: Math.max(0, box.x0),
    y0: Math.max(0, box.y0),
    x1: Math.min(w, box.x1),
    y1: Math.min(h, box.y1),
  };
  const styles = records.map(({ c, w: width, a }) => ({ c, w: width, a }));
  return { w, h, strokes, styles, ordered: true, box: edgesOf(inside) };
}

/** Returns a hash of the strokes' shape, rounded to a tenth of a pixel. */
function hashOfStrokes(strokes: readonly Stroke[]): number {
  let sum = 0;
  const add = (v: number) => {
    sum = (Math.imul(sum, 31) + Math.round(v * 10)) | 0;
  };
  for (const stroke of strokes) {
    add(stroke.length);
    for (const [x, y] of stroke) {
      add(x);
      add(y);
    }
  }
  return sum;
}

export interface ShapeLines {
  bounds: LayerSize;
  trace: WhiteboardTrace;
  /** Cache key that changes with the shape of the paths, but not with the layer's position. */
  key: string;
}

/** Returns the paths of a shape layer from the lowest to the topmost. Returns null if nothing is visible. */
export function shapeLines(layer: Layer, t: number): ShapeLines | null {
  const { Shape } = App;
  const bounds = Shape?.bounds(layer, t);
  if (!Shape || !bounds || (bounds.w <= 1 && bounds.h <= 1)) return null;
  const { w, h, cx = 0, cy = 0 } = bounds;
  const strokes: Stroke[] = [];
  for (const group of Shape.groupList(layer)) {
    if (group.hidden) continue;
    const toBox = mulMat([1, 0, 0, 1, w / 2 - cx, h / 2 - cy], Shape.groupMatrix(layer, group, t));
    for (const { id, closed } of group.paths) {
      const path = Anim.value(layer, `mask:${id}:path`, t) as FlatPath | undefined;
      if (!path || !vertexCount(path)) continue;
      const points = Shape.flatten(path, closed !== false);
      strokes.push(points.map((point) => at(toBox, point)));
    }
  }
  if (!strokes.length) return null;
  return {
    bounds,
    trace: { w, h, strokes, ordered: true },
    key: `${w.toFixed(1)},${h.toFixed(1)},${hashOfStrokes(strokes)}`,
  };
}

export const replaying = {
  canReplay: (layer) => layer.type === "drawing" && Boolean(App.StrokeLog?.has(layer)),
} satisfies Partial<WhiteboardApi>;
