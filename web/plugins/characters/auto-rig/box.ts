import { App } from "../../../core/app";
import { newBitmap, paintedBox, penOf } from "../../../core/bitmap";
import { type Box, wholePixels } from "../../../core/box";
import { mulMat, pointAt } from "../../../core/geometry";
import type { Layer, LayerSize, Matrix } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { Draw } from "../../../layers/drawing/api";
import type { PartBox } from "../auto-rig-api";
import type { Paint } from "./limb";

/** Pixels along the longer side of a quick look at the whole picture, and of an exact one. */
const COARSE = 480;
const FINE = 2048;
/** So many points along its longer side tell the shape of a part. */
const POINTS = 600;
/** Fainter pixels are the soft edge. */
const HALF = 128;

/** A region of a layer's picture; its pixels are `scale` to one of the picture's. */
interface Region extends Box {
  scale: number;
  image: ImageData;
}

type Drawing = (pen: OffscreenCanvasRenderingContext2D) => void;

function look(draw: Drawing, { x0, y0, x1, y1 }: Box, most: number): Region {
  const scale = Math.min(1, most / Math.max(x1 - x0, y1 - y0));
  const pen = penOf(newBitmap(Math.ceil((x1 - x0) * scale), Math.ceil((y1 - y0) * scale)));
  pen.setTransform(scale, 0, 0, scale, -x0 * scale, -y0 * scale);
  draw(pen);
  return { x0, y0, x1, y1, scale, image: pen.getImageData(0, 0, pen.canvas.width, pen.canvas.height) };
}

/** What is painted there, in the picture's own pixels. */
function paintedIn({ x0, y0, x1, y1, scale, image }: Region): Box | null {
  const box = paintedBox(image);
  if (!box) return null;
  return {
    x0: x0 + box.x0 / scale,
    y0: y0 + box.y0 / scale,
    x1: Math.min(x1, x0 + box.x1 / scale),
    y1: Math.min(y1, y0 + box.y1 / scale),
  };
}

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
function paintOf(layer: Layer, t: number, size: LayerSize): (Region & { painted: Box }) | null {
  const { w, h } = size;
  const draw = w >= 1 && h >= 1 && drawingOf(layer, t, size);
  if (!draw) return null;
  const all = { x0: 0, y0: 0, x1: w, y1: h };
  // Reading every sheet of a figure pixel by pixel would take a second.
  const roughly = layer.type === "drawing" ? Draw.painted(layer) : paintedIn(look(draw, all, COARSE));
  const about = wholePixels(roughly, w, h, Math.ceil(Math.max(w, h) / COARSE));
  const region = look(draw, about ?? all, FINE);
  const painted = paintedIn(region);
  return painted && { ...region, painted };
}

const boxAround = (corners: readonly { x: number; y: number }[]): PartBox => {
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

/**
 * Where a part is seen in the composition, and its paint there. Parts are often drawn on sheets as large as the whole
 * picture: their frames are all alike and tell nothing of shoulders and hips.
 */
export function seen(layer: Layer, t: number): { box: PartBox; paint(): Paint | null } {
  const size = Renderer.layerSize(layer, t);
  const found = paintOf(layer, t, size);
  if (!found) return { box: boxAround(Renderer.corners(layer, t)), paint: () => null };
  const { w, h, cx = 0, cy = 0 } = size;
  const matrix = mulMat(Renderer.worldMatrix(layer, t), [1, 0, 0, 1, cx - w / 2, cy - h / 2]);
  const { x0, y0, x1, y1 } = found.painted;
  const corners = [x0, x1].flatMap((x) => [y0, y1].map((y) => pointAt(matrix, x, y)));
  return { box: boxAround(corners), paint: () => pointsOf(found, matrix) };
}
