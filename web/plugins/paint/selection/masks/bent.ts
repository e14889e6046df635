import type { Box } from "../../../../core/box";
import type { Layer } from "../../../../core/records";
import { drawMesh, Mesh } from "../../../../engine/mesh";
import { Renderer } from "../../../../engine/renderer/api";
import { Draw } from "../../../../layers/drawing/api";
import { addTo, type FlatPath } from "../../../../model/path/bezier";
import { alphaInto, boxOfPath } from "./shape";

/**
 * Number of grid cells along the longer side of the picture. With so many cells, even the finest deformation is exact
 * enough.
 */
const GRID_CELLS = 100;
const MIN_CELL_PX = 8;

type Triangle = [number, number, number];

function boxOf(points: Float64Array, corners: readonly number[]): Box {
  const [xs, ys] = [corners.map((i) => points[2 * i]!), corners.map((i) => points[2 * i + 1]!)];
  return { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) };
}

const overlaps = (a: Box, b: Box): boolean => a.x0 <= b.x1 && b.x0 <= a.x1 && a.y0 <= b.y1 && b.y0 <= a.y1;

function gridOf(w: number, h: number): { points: Float64Array; triangles: Triangle[] } {
  const side = Math.max(MIN_CELL_PX, Math.max(w, h) / GRID_CELLS);
  const [columns, rows] = [Math.ceil(w / side), Math.ceil(h / side)];
  const across = columns + 1;
  const points = new Float64Array(2 * across * (rows + 1));
  for (let i = 0; i < points.length / 2; i++) {
    points[2 * i] = ((i % across) / columns) * w;
    points[2 * i + 1] = (Math.floor(i / across) / rows) * h;
  }
  const triangles = Array.from({ length: columns * rows }, (_, cell): Triangle[] => {
    const a = Math.floor(cell / columns) * across + (cell % columns);
    return [
      [a, a + 1, a + across + 1],
      [a, a + across + 1, a + across],
    ];
  });
  return { points, triangles: triangles.flat() };
}

const relativeTo = (points: Float64Array, { x0, y0 }: Box) =>
  points.map((value, i) => value - (i % 2 ? y0 : x0));

/**
 * Returns the mask of the pixels of a deformed picture that lie inside a path, or null if the picture isn't deformed.
 *
 * The path is drawn on the deformed picture, but the mask belongs to the picture without its deformation, so the path's
 * area must be converted. Where deformed parts overlap, all of them are selected.
 */
export function bentMask(layer: Layer, path: FlatPath, w: number, h: number): Uint8Array | null {
  const { points, triangles } = gridOf(w, h);
  const deformedPoints = Draw.bentPoints(layer, points);
  if (!deformedPoints) return null;
  const mask = new Uint8Array(w * h);
  const pathBox = boxOfPath(path);
  const coveredTriangles = pathBox
    ? triangles.filter((triangle) => overlaps(boxOf(deformedPoints, triangle), pathBox)).flat()
    : [];
  if (!coveredTriangles.length) return mask;
  const corners = [...new Set(coveredTriangles)];
  const [source, target] = [boxOf(deformedPoints, corners), boxOf(points, corners)];
  const [left, top] = [Math.floor(target.x0), Math.floor(target.y0)];
  const [width, height] = [Math.ceil(target.x1) - left, Math.ceil(target.y1) - top];
  const [across, down] = [source.x1 - source.x0, source.y1 - source.y0];
  Renderer.borrowing(() => {
    const ctx = Renderer.canvas(width, height, { read: true });
    const mesh = new Mesh(across, down, relativeTo(deformedPoints, source), coveredTriangles);
    const picture = {
      width: across,
      height: down,
      longest: Draw.MAX_SIDE,
      draw(pen: CanvasRenderingContext2D) {
        pen.translate(-source.x0, -source.y0);
        pen.beginPath();
        addTo(pen, path, true);
        pen.fill();
      },
    };
    drawMesh(ctx, mesh, relativeTo(points, { ...target, x0: left, y0: top }), picture, false);
    alphaInto(mask, w, ctx.getImageData(0, 0, width, height), left, top);
  });
  return mask;
}
