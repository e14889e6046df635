import { App } from "../../../core/app";
import { invMat, mulMat, type Point, pointAt } from "../../../core/geometry";
import { type Drawing, paintedRegion, type Region } from "../../../core/painted-region";
import type { Layer, LayerSize, Matrix } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Draw } from "../../../layers/drawing/api";
import type { PartBox } from "../auto-rig-api";
import type { Paint } from "./limb";
import { type Painted, seenOf } from "./paint";

/** So many points along its longer side tell the shape of a part. */
const POINTS = 600;
/** Fainter pixels are the soft edge. */
const HALF = 128;

/** What the layer draws into its frame; null while its picture is missing. */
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

/** The region of the layer's frame in which something is painted. */
function paintOf(layer: Layer, t: number, size: LayerSize): Painted | null {
  const { w, h } = size;
  if (w < 1 || h < 1) return null;
  const known = layer.type === "image" ? seenOf(layer.data.mediaId) : undefined;
  if (known !== undefined) return known;
  const draw = drawingOf(layer, t, size);
  return draw && paintedRegion(draw, w, h, layer.type === "drawing" ? Draw.painted(layer) : undefined);
}

const boxAround = (corners: readonly Point[]): PartBox => {
  const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)];
  const [x0, y0, x1, y1] = [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  return { x0, y0, x1, y1, w: x1 - x0, h: y1 - y0, cx: (x0 + x1) / 2, cy: (y0 + y1) / 2 };
};

/** The painted places of a region, through the matrix that leads from the picture to the composition. */
function pointsOf({ x0, y0, scale, image }: Region, matrix: Matrix): Paint | null {
  const { data, width, height } = image;
  const every = Math.ceil(Math.max(width, height) / POINTS);
  const points: number[] = [];
  for (let y = 0; y < height; y += every) {
    for (let x = 0; x < width; x += every) {
      if (data[(y * width + x) * 4 + 3]! < HALF) continue;
      const place = pointAt(matrix, x0 + (x + 0.5) / scale, y0 + (y + 0.5) / scale);
      points.push(place.x, place.y);
    }
  }
  const [a, b, c, d] = matrix;
  const step = (every / scale) * Math.sqrt(Math.abs(a * d - b * c));
  return points.length ? { points: Float32Array.from(points), step } : null;
}

/** So many places along its longer side tell where a layer lies. */
const PLACES = 48;

/** Whether the picture is painted at a place of its frame. */
function isPainted(found: Painted, x: number, y: number): boolean {
  const { x0, y0, x1, y1 } = found.painted;
  if (x < x0 || y < y0 || x >= x1 || y >= y1) return false;
  if (!("image" in found)) return true;
  const { image, scale } = found;
  const [column, row] = [Math.floor((x - found.x0) * scale), Math.floor((y - found.y0) * scale)];
  return image.data[(row * image.width + column) * 4 + 3]! >= HALF;
}

/** Places all over the paint; over its box where that is too thin to be met. */
function placesOf(found: Painted): Point[] {
  const { x0, y0, x1, y1 } = found.painted;
  const step = Math.max(x1 - x0, y1 - y0) / PLACES;
  const along = (from: number, to: number) => {
    const count = Math.max(1, Math.round((to - from) / step));
    return Array.from({ length: count }, (_, i) => from + ((i + 0.5) * (to - from)) / count);
  };
  const all = along(y0, y1).flatMap((y) => along(x0, x1).map((x) => ({ x, y })));
  const met = all.filter(({ x, y }) => isPainted(found, x, y));
  return met.length ? met : all;
}

/** Where a layer is seen in the composition. */
export interface Seen {
  box: PartBox;
  paint(): Paint | null;
  /** Places that are painted, spread evenly; none where nothing is. */
  places(): Point[];
  /** Whether it is painted there. */
  covers(place: Point): boolean;
}

/**
 * Where a part is seen in the composition, and its paint there. Parts are often drawn on sheets as large as the whole
 * picture: their frames are all alike and tell nothing of shoulders and hips.
 */
export function seen(layer: Layer, t: number): Seen {
  const size = Renderer.layerSize(layer, t);
  const found = paintOf(layer, t, size);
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
    places: () => placesOf(found).map(({ x, y }) => pointAt(matrix, x, y)),
    covers(place) {
      const { x, y } = pointAt(inverse, place.x, place.y);
      return isPainted(found, x, y);
    },
  };
}
