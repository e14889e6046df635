import { at, invMat } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { addTo, type FlatPath, type PathPoint, vertexCount } from "../../../model/path/bezier";
import { flatten, inPoly, segDist, slice, trimRanges } from "../../../model/path/polyline";
import { Viewer } from "../../../panels/viewer/api";
import type { ShapeApi, ShapeStyle } from "../shape-layer-api";
import { type GroupNow, groupsNow, isIdentity, scaleOf } from "./evaluate";

type Ctx = CanvasRenderingContext2D;
type Outline = GroupNow["paths"][number];

/** Stage pixels beside a line that still hit it. */
const REACH = 5;

const known = [new WeakMap<FlatPath, Path2D>(), new WeakMap<FlatPath, Path2D>()];

function pathOf(path: FlatPath, closed: boolean): Path2D {
  const cache = known[Number(closed)]!;
  let made = cache.get(path);
  if (!made) {
    made = new Path2D();
    addTo(made, path, closed);
    cache.set(path, made);
  }
  return made;
}

/** All paths as one area: those that wind the other way cut holes. Open ones are closed by a line. */
function areaOf(paths: readonly Outline[]): Path2D | null {
  const areas = paths.filter(({ path }) => vertexCount(path) > 1).map(({ path }) => pathOf(path, true));
  if (areas.length < 2) return areas[0] ?? null;
  const all = new Path2D();
  for (const area of areas) all.addPath(area);
  return all;
}

function strokeTrimmed(ctx: Ctx, { path, closed }: Outline, { s, e, o }: ShapeStyle["trim"]): void {
  const ranges = trimRanges(s, e, o, closed);
  const [first] = ranges;
  if (first?.[0] === 0 && first[1] === 1) {
    ctx.stroke(pathOf(path, closed));
    return;
  }
  for (const range of ranges) {
    const points = slice(flatten(path, closed), range);
    if (points.length < 2) continue;
    ctx.beginPath();
    for (const point of points) ctx.lineTo(...point);
    ctx.stroke();
  }
}

function drawGroup(ctx: Ctx, { fill, stroke, trim }: ShapeStyle, paths: readonly Outline[], opacity: number) {
  const alpha = ctx.globalAlpha * opacity;
  const area = fill.on && fill.op > 0 ? areaOf(paths) : null;
  if (area) {
    ctx.globalAlpha = alpha * fill.op;
    ctx.fillStyle = fill.color;
    ctx.fill(area);
  }
  if (!stroke.on || !stroke.w || !stroke.op) return;
  ctx.globalAlpha = alpha * stroke.op;
  ctx.strokeStyle = stroke.color;
  ctx.lineWidth = stroke.w;
  ctx.lineCap = stroke.cap;
  ctx.lineJoin = stroke.join;
  ctx.miterLimit = 4;
  ctx.setLineDash(stroke.dash ? [stroke.dash, stroke.gap || stroke.dash] : []);
  for (const path of paths) {
    if (trim.on) strokeTrimmed(ctx, path, trim);
    else ctx.stroke(pathOf(path.path, path.closed));
  }
}

/** The context stands in layer coordinates; the layer's opacity is its alpha. */
export function draw(ctx: Ctx, layer: Layer, t: number): void {
  for (const { matrix, style, opacity, paths } of groupsNow(layer, t)) {
    const shown = paths.filter(({ path }) => vertexCount(path) > 0);
    if (!shown.length || !opacity) continue;
    ctx.save();
    if (!isIdentity(matrix)) ctx.transform(...matrix);
    drawGroup(ctx, style, shown, opacity);
    ctx.restore();
  }
}

function isNear(points: readonly PathPoint[], x: number, y: number, reach: number): boolean {
  return points.some((point, i) => segDist(points[i - 1] ?? point, point, x, y) <= reach);
}

function isHit({ matrix, style, paths }: GroupNow, lx: number, ly: number): boolean {
  const [x, y] = at(invMat(matrix), [lx, ly]);
  const zoom = Viewer.effZoom() || 1;
  const reach = Math.max(style.stroke.on ? style.stroke.w / 2 : 0, REACH / zoom / scaleOf(matrix));
  return paths.some(({ path, closed }) => {
    const points = flatten(path, closed);
    return (style.fill.on && points.length > 2 && inPoly(points, x, y)) || isNear(points, x, y, reach);
  });
}

export const hitting = {
  hitGroup: (layer: Layer, t: number, x: number, y: number): string | null =>
    groupsNow(layer, t).findLast((group) => isHit(group, x, y))?.id ?? null,
} satisfies Partial<ShapeApi>;
