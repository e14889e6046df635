import { at } from "../../../core/geometry";
import type { LayerSize } from "../../../core/records";
import { type FlatPath, transformed, verts } from "../../../model/path/bezier";
import { boundsOf } from "../../../model/path/polyline";
import type { MaskNow } from "../masks-api";

/** A box in whole pixels of a canvas. */
export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

type Points = readonly (readonly [x: number, y: number])[];

function boxAround(points: Points, margin: number): Box {
  const { x0, y0, x1, y1 } = boundsOf(points) ?? { x0: 0, y0: 0, x1: 0, y1: 0 };
  return {
    left: Math.floor(x0) - margin,
    top: Math.floor(y0) - margin,
    right: Math.ceil(x1) + margin,
    bottom: Math.ceil(y1) + margin,
  };
}

const overlap = (a: Box, b: Box): Box => ({
  left: Math.max(a.left, b.left),
  top: Math.max(a.top, b.top),
  right: Math.min(a.right, b.right),
  bottom: Math.min(a.bottom, b.bottom),
});

const union = (a: Box, b: Box): Box => ({
  left: Math.min(a.left, b.left),
  top: Math.min(a.top, b.top),
  right: Math.max(a.right, b.right),
  bottom: Math.max(a.bottom, b.bottom),
});

function cornersOf({ w, h, cx = 0, cy = 0, bleed = 0 }: LayerSize, { a, b, c, d, e, f }: DOMMatrix): Points {
  return [-1, 1].flatMap((i) =>
    [-1, 1].map((k) => at([a, b, c, d, e, f], [cx + i * (w / 2 + bleed), cy + k * (h / 2 + bleed)])),
  );
}

/** Returns points that enclose the path. A curve always lies between its vertices and the ends of their handles. */
function hullOf(path: FlatPath, { a, b, c, d, e, f }: DOMMatrix): Points {
  return verts(transformed(path, [a, b, c, d, e, f])).flatMap(({ x, y, ix, iy, ox, oy }) => [
    [x, y] as const,
    [x + ix, y + iy] as const,
    [x + ox, y + oy] as const,
  ]);
}

/**
 * How far a blurred edge extends, as a multiple of the mask's feather. `EDGE_MARGIN_PX` is an additional margin in
 * pixels for smooth edges.
 */
const FEATHER_REACH = 1.6;
const EDGE_MARGIN_PX = 3;

const marginOf = (feather: number, scale: number) =>
  Math.ceil(feather * scale * FEATHER_REACH) + EDGE_MARGIN_PX;

/**
 * Returns the part of the canvas area `within` that the mask can affect. `m` is the transform from the layer to the
 * canvas.
 */
function reachOf(mask: MaskNow, m: DOMMatrix, scale: number, within: Box): Box {
  if (mask.inverted) return within;
  const growth = Math.ceil(Math.max(0, mask.expansion) * scale);
  return overlap(within, boxAround(hullOf(mask.path, m), marginOf(mask.feather, scale) + growth));
}

/**
 * Returns the area in which the shape of a mask must be drawn and blurred, so that it is right in the canvas area
 * `within`. It is larger than this area, because blurring mixes each pixel with those around it.
 */
export function blurredBox(mask: MaskNow, m: DOMMatrix, scale: number, within: Box): Box {
  const margin = mask.feather ? marginOf(mask.feather, scale) : 0;
  const { left, top, right, bottom } = within;
  const grown = { left: left - margin, top: top - margin, right: right + margin, bottom: bottom + margin };
  return reachOf(mask, m, scale, grown);
}

/**
 * Returns the part of a canvas that a masked layer can change: its frame, limited by its masks. Without a frame, the
 * layer's picture may be anywhere.
 */
export function changeableBox(
  { width, height }: HTMLCanvasElement,
  size: LayerSize | null,
  m: DOMMatrix,
  scale: number,
  masks: readonly MaskNow[],
): Box {
  const canvas = { left: 0, top: 0, right: width, bottom: height };
  const frame = size ? overlap(canvas, boxAround(cornersOf(size, m), EDGE_MARGIN_PX)) : canvas;
  if (masks[0]!.mode === "subtract") return frame;
  const keeping = masks.filter(({ mode }, i) => mode === "add" || i === 0);
  return keeping.map((mask) => reachOf(mask, m, scale, frame)).reduce(union);
}
