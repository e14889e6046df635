/*
 * Makes selections from wand clicks, dragged shapes and paths. Each way finds a layer, converts
 * the input from composition coordinates to pixels of that layer, gets a mask with one byte per
 * pixel, and passes it to `combine` within a `step`. Shapes and paths do this at once, but the
 * wand waits for its mask and must then check that project and layer still fit. A result of false
 * means that no new mask was applied.
 */
import { App } from "../../../core/app";
import type { Point } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { Draw } from "../../../layers/drawing/api";
import {
  corner,
  ellipse,
  type FlatPath,
  flat,
  rect,
  transformed,
  vertexCount,
  verts,
} from "../../../model/path/bezier";
import { UI } from "../../../ui/api";
import { PixelSel, type PixelSelApi, type SelectionOp } from "../selection-api";
import { wandOn } from "./masks/away";
import { bentMask } from "./masks/bent";
import { refineMask } from "./masks/refine";
import { pathMask } from "./masks/shape";
import type { Refinement } from "./masks/wand";
import { pictureOf } from "./source";
import { combine } from "./state";
import { opLabel, step } from "./steps";
import { compToBmp, NOT_LOADED, needTarget, sizeOf } from "./target";

const LABELS = { rect: "Khung chọn chữ nhật", ellipse: "Khung chọn elip", lasso: "Lasso" };
const MIN_VERTICES = 3;
/** Minimum radius in pixels, so that an ellipse without width still has an inside. */
const MIN_RADIUS_PX = 0.01;

/**
 * A missing option, or one that isn't a number, counts as 0.
 */
const option = (key: string) => Number(App.state.toolOpts[key]) || 0;

export const refineOpts = (): Refinement => ({ min: option("selMinSize"), smooth: option("selSmooth") });

/**
 * Returns the mean position of a path's vertices. The layer at this position is the one whose pixels the path
 * selects.
 */
export function pathCenter(path: FlatPath): Point {
  // Only the vertices count, not the curves between them: (0, 0), (30, 0) and (0, 30) give (10,
  // 10). The path needs at least one vertex, or the division gives NaN.
  const vertices = verts(path);
  const mean = (coordinateOf: (vertex: Point) => number) =>
    vertices.reduce((sum, vertex) => sum + coordinateOf(vertex), 0) / vertices.length;
  return { x: mean(({ x }) => x), y: mean(({ y }) => y) };
}

function selectInside(layer: Layer, path: FlatPath, op: SelectionOp, label: string): true {
  const { w, h } = sizeOf(layer);
  const pathInLayer = transformed(path, compToBmp(layer));
  // The plain mask of the path is used only if `bentMask` returns none for this layer.
  const mask = bentMask(layer, pathInLayer, w, h) ?? pathMask(pathInLayer, w, h);
  step(opLabel(label, op), () => combine(layer, mask, op));
  return true;
}

function shapeOf(kind: keyof typeof LABELS, points: readonly Point[]): FlatPath {
  // Rectangle and ellipse need exactly these two corners, while a lasso uses all points as
  // vertices.
  const [a, b] = points as [Point, Point];
  if (kind === "rect") return rect(a.x, a.y, b.x, b.y);
  if (kind === "lasso") return flat(points.map(({ x, y }) => corner(x, y)));
  const radius = (from: number, to: number) => Math.max(MIN_RADIUS_PX, Math.abs(to - from) / 2);
  // The corners (10, 20) and (50, 40) give the center (30, 30) and the radii 20 and 10.
  return ellipse((a.x + b.x) / 2, (a.y + b.y) / 2, radius(a.x, b.x), radius(a.y, b.y));
}

export const making = {
  refineMask,

  async wandAt(x, y, op = "replace") {
    const layer = needTarget({ x, y });
    if (!layer) return false;
    const { mark } = App.project;
    const size = sizeOf(layer);
    const at = Draw.toLocal(layer, x, y);
    const [px, py] = [Math.floor(at.x), Math.floor(at.y)];
    // Valid pixels run from 0 to `w` - 1 and `h` - 1. A click beside them drops the old selection
    // if it was to be replaced, but leaves it alone when adding or subtracting.
    if (px < 0 || py < 0 || px >= size.w || py >= size.h) {
      if (op === "replace") PixelSel.clear();
      return false;
    }
    // Only an explicit false turns this off, so an unset option means contiguous.
    const contiguous = App.state.toolOpts.selContig !== false;
    const task = { x: px, y: py, tolerance: option("selTol"), contiguous, ...refineOpts() };
    const mask = await wandOn(layer, size, task);
    // Look the layer up again, because it may have been deleted or changed while its pixels were examined.
    const layerNow = App.project.mark === mark ? App.findLayer(layer.id) : null;
    // The mask fits only the size it was made for: 100 by 50 pixels give 5000 bytes, which are
    // useless once the layer has 100 by 60.
    if (!mask || !layerNow || sizeOf(layerNow).w * sizeOf(layerNow).h !== mask.length) return false;
    step(opLabel("Đũa thần", op), () => combine(layerNow, mask, op));
    return true;
  },

  shapeSelect(kind, points, op = "replace") {
    // The first point alone decides which layer is used, wherever the rest of the shape lies.
    // Without points, nothing is selected.
    const layer = points[0] ? needTarget(points[0]) : null;
    return layer ? selectInside(layer, shapeOf(kind, points), op, LABELS[kind]) : false;
  },

  pathSelect(path, op = "replace", given = null, label = "Bút → vùng chọn") {
    if (!path || vertexCount(path) < MIN_VERTICES) {
      UI.toast("Đường cần ít nhất 3 đỉnh để thành vùng chọn", "warn");
      return false;
    }
    // A given layer is used as it is. Otherwise the path's center decides, which the vertex check
    // above has made sure exists.
    const layer = given ?? needTarget(pathCenter(path));
    if (!layer) return false;
    if (pictureOf(layer)) return selectInside(layer, path, op, label);
    UI.toast(NOT_LOADED, "warn");
    return false;
  },
} satisfies Partial<PixelSelApi>;
