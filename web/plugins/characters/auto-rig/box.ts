import { App } from "../../../core/app";
import { invMat, mulMat, type Point, pointAt } from "../../../core/geometry";
import { type Drawing, paintedRegion, type Region } from "../../../core/painted-region";
import type { Layer, LayerSize, Matrix } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Draw } from "../../../layers/drawing/api";
import type { PartBox } from "../auto-rig-api";
import type { PaintedPoints } from "./limb";
import { type Painted, paintedAreaOfMedium } from "./paint";

/** Number of pixels to check along the longer side of a body part when measuring its shape. */
const MAX_POINTS_PER_SIDE = 600;
/** Minimum alpha, from 0 to 255, of a painted pixel. Soft edges have less. */
const MIN_PAINTED_ALPHA = 128;

/** Returns a function that draws the layer's picture; null if the picture is missing. */
function drawingOf(layer: Layer, t: number, size: LayerSize): Drawing | null {
  const { w, h, cx = 0, cy = 0 } = size;
  const type = App.layerType(layer);
  const picture = type?.picture?.(layer, t);
  if (picture) return (pen) => pen.drawImage(picture, 0, 0, w, h);
  if (type?.picture) return null;
  return (pen) => {
    pen.translate(w / 2 - cx, h / 2 - cy);
    Renderer.drawContent(pen as unknown as CanvasRenderingContext2D, layer, t, size);
  };
}

/** Returns the painted region of the layer's frame; null if nothing is painted. */
function paintedAreaOf(layer: Layer, t: number, size: LayerSize): Painted | null {
  const { w, h } = size;
  if (w < 1 || h < 1) return null;
  const known = layer.type === "image" ? paintedAreaOfMedium(layer.data.mediaId) : undefined;
  if (known !== undefined) return known;
  const draw = drawingOf(layer, t, size);
  return draw && paintedRegion(draw, w, h, layer.type === "drawing" ? Draw.painted(layer) : undefined);
}

const boxAround = (corners: readonly Point[]): PartBox => {
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  const [x0, y0, x1, y1] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  return { x0, y0, x1, y1, w: x1 - x0, h: y1 - y0, cx: (x0 + x1) / 2, cy: (y0 + y1) / 2 };
};

/** Returns the painted pixels in composition coordinates. `matrix` converts from the picture to the composition. */
function pointsOf({ x0, y0, scale, image }: Region, matrix: Matrix): PaintedPoints | null {
  const { data, width, height } = image;
  const pixelStep = Math.ceil(Math.max(width, height) / MAX_POINTS_PER_SIDE);
  const points: number[] = [];
  for (let y = 0; y < height; y += pixelStep) {
    for (let x = 0; x < width; x += pixelStep) {
      if (data[(y * width + x) * 4 + 3]! < MIN_PAINTED_ALPHA) continue;
      const place = pointAt(matrix, x0 + (x + 0.5) / scale, y0 + (y + 0.5) / scale);
      points.push(place.x, place.y);
    }
  }
  const [a, b, c, d] = matrix;
  const step = (pixelStep / scale) * Math.sqrt(Math.abs(a * d - b * c));
  return points.length ? { points: Float32Array.from(points), step } : null;
}

/** Number of sample points along the longer side of a layer for finding the body part on which the layer lies. */
const SAMPLE_POINTS_PER_SIDE = 48;

/**
 * Whether the picture has an opaque pixel at a point. If only the bounding box of these pixels is known, every point
 * in the box counts.
 */
function isPainted(found: Painted, x: number, y: number): boolean {
  const { x0, y0, x1, y1 } = found.painted;
  if (x < x0 || y < y0 || x >= x1 || y >= y1) return false;
  if (!("image" in found)) return true;
  const { image, scale } = found;
  const [column, row] = [Math.floor((x - found.x0) * scale), Math.floor((y - found.y0) * scale)];
  return image.data[(row * image.width + column) * 4 + 3]! >= MIN_PAINTED_ALPHA;
}

/**
 * Returns evenly spaced painted points. If the sampling misses thin lines, the points cover the whole bounding box.
 */
function samplePoints(found: Painted): Point[] {
  const { x0, y0, x1, y1 } = found.painted;
  const step = Math.max(x1 - x0, y1 - y0) / SAMPLE_POINTS_PER_SIDE;
  const along = (from: number, to: number) => {
    const count = Math.max(1, Math.round((to - from) / step));
    return Array.from({ length: count }, (_, i) => from + ((i + 0.5) * (to - from)) / count);
  };
  const all = along(y0, y1).flatMap((y) => along(x0, x1).map((x) => ({ x, y })));
  const met = all.filter(({ x, y }) => isPainted(found, x, y));
  return met.length ? met : all;
}

/** Position and painted pixels of a layer in the composition. */
export interface MeasuredLayer {
  box: PartBox;
  paint(): PaintedPoints | null;
  /** Returns evenly spaced painted points; an empty list if nothing is painted. */
  places(): Point[];
  /** Whether the layer is painted at this point. */
  covers(place: Point): boolean;
}

/**
 * Measures where a layer's painted pixels lie in the composition. The layer's frame isn't enough: body parts are
 * often drawn on transparent pictures of the same size, so their frames tell nothing about shoulders and hips.
 */
export function measureLayer(layer: Layer, t: number): MeasuredLayer {
  const size = Renderer.layerSize(layer, t);
  const found = paintedAreaOf(layer, t, size);
  if (!found) {
    const box = boxAround(Renderer.corners(layer, t));
    return { box, paint: () => null, places: () => [], covers: () => false };
  }
  const { w, h, cx = 0, cy = 0 } = size;
  const matrix = mulMat(Renderer.worldMatrix(layer, t), [1, 0, 0, 1, cx - w / 2, cy - h / 2]);
  const inverse = invMat(matrix);
  const { x0, y0, x1, y1 } = found.painted;
  const corners = [x0, x1].flatMap((x) => [y0, y1].map((y) => pointAt(matrix, x, y)));
  return {
    box: boxAround(corners),
    paint: () => ("image" in found ? pointsOf(found, matrix) : null),
    places: () => samplePoints(found).map(({ x, y }) => pointAt(matrix, x, y)),
    covers(place) {
      const { x, y } = pointAt(inverse, place.x, place.y);
      return isPainted(found, x, y);
    },
  };
}
