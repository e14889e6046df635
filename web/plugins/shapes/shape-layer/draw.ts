/*
 * Paints the groups of a shape layer on a canvas and finds the group under a point. Both start
 * from the evaluated groups, which are ordered from the lowest to the topmost: painting follows
 * this order, so later groups cover earlier ones, while the hit test searches backwards. Within a
 * group, all paths form one filled area, and the stroke is drawn over it along the trimmed
 * outlines.
 */
import { at, invMat } from "../../../core/geometry";
import type { Layer, LayerSize } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import { addTo, type FlatPath, type PathPoint, vertexCount } from "../../../model/path/bezier";
import { flatten, inPoly, segDist, slice, trimRanges } from "../../../model/path/polyline";
import { Viewer } from "../../../panels/viewer/api";
import type { ShapeApi, ShapeStyle } from "../shape-layer-api";
import { type GroupNow, groupsNow, isIdentity, scaleOf } from "./evaluate";

type Ctx = CanvasRenderingContext2D;
type Outline = GroupNow["paths"][number];

/** Distance in pixels of the viewer at which a click still hits a line. */
const LINE_REACH_PX = 5;

/**
 * One cache for open and one for closed outlines, since the same points give different results.
 * The key is the array itself, so changed points must arrive in a new array to be seen.
 */
const cachedPaths = [new WeakMap<FlatPath, Path2D>(), new WeakMap<FlatPath, Path2D>()];

function pathOf(path: FlatPath, closed: boolean): Path2D {
  const cache = cachedPaths[Number(closed)]!;
  let made = cache.get(path);
  if (!made) {
    made = new Path2D();
    addTo(made, path, closed);
    cache.set(path, made);
  }
  return made;
}

/**
 * A single path is returned as it is and can be a cached object, so callers must not add anything
 * to the result.
 */
function joined(paths: readonly Path2D[]): Path2D | null {
  if (paths.length < 2) return paths[0] ?? null;
  const all = new Path2D();
  for (const path of paths) all.addPath(path);
  return all;
}

/**
 * Combines all paths into one area. Paths with the opposite direction cut holes. Open paths are closed by a straight
 * line.
 */
const areaOf = (paths: readonly Outline[]): Path2D | null =>
  joined(paths.filter(({ path }) => vertexCount(path) > 1).map(({ path }) => pathOf(path, true)));

function trimmed({ path, closed }: Outline, { on, s, e, o }: ShapeStyle["trim"]): Path2D[] {
  const ranges = on ? trimRanges(s, e, o, closed) : [[0, 1] as const];
  // An untrimmed outline keeps its real curves and comes from the cache. Only trimmed ones are
  // turned into short straight lines.
  if (ranges[0]?.[0] === 0 && ranges[0][1] === 1) return [pathOf(path, closed)];
  return ranges.flatMap((range) => {
    const points = slice(flatten(path, closed), [...range]);
    const line = new Path2D();
    for (const point of points) line.lineTo(...point);
    // A piece with fewer than two points has no length and is left out.
    return points.length < 2 ? [] : [line];
  });
}

const isFilled = ({ fill }: ShapeStyle): boolean => fill.on && fill.op > 0;
const isStroked = ({ stroke }: ShapeStyle): boolean => stroke.on && stroke.w > 0 && stroke.op > 0;

function strokePaths(ctx: Ctx, { stroke, trim }: ShapeStyle, paths: readonly Outline[]): void {
  ctx.strokeStyle = stroke.color;
  ctx.lineWidth = stroke.w;
  ctx.lineCap = stroke.cap;
  ctx.lineJoin = stroke.join;
  ctx.miterLimit = 4;
  // A dash of 10 without a gap becomes [10, 10]. An empty list makes the line solid.
  ctx.setLineDash(stroke.dash ? [stroke.dash, stroke.gap || stroke.dash] : []);
  const lines = paths.flatMap((path) => trimmed(path, trim));
  // If the stroke is transparent, all lines are drawn together. Drawn separately, they would be darker where they
  // cross.
  for (const line of ctx.globalAlpha < 1 ? [joined(lines)] : lines) if (line) ctx.stroke(line);
}

function drawGroup(ctx: Ctx, { matrix, style, paths }: GroupNow): void {
  if (!isIdentity(matrix)) ctx.transform(...matrix);
  // Kept because the fill overwrites the context's alpha. With 0.5 here and a fill opacity of 0.5,
  // the fill gets 0.25, but the stroke must start from 0.5 again.
  const alpha = ctx.globalAlpha;
  const area = isFilled(style) ? areaOf(paths) : null;
  if (area) {
    ctx.globalAlpha = alpha * style.fill.op;
    ctx.fillStyle = style.fill.color;
    ctx.fill(area);
  }
  if (!isStroked(style)) return;
  ctx.globalAlpha = alpha * style.stroke.op;
  strokePaths(ctx, style, paths);
}

const shownGroups = (layer: Layer, t: number): GroupNow[] =>
  groupsNow(layer, t)
    .map((group) => ({ ...group, paths: group.paths.filter(({ path }) => vertexCount(path) > 0) }))
    .filter(({ paths, opacity }) => paths.length && opacity);

/** Draws a shape layer. The context uses layer coordinates, and its alpha is the layer's opacity. */
export function draw(ctx: Ctx, layer: Layer, t: number, size: LayerSize): void {
  for (const group of shownGroups(layer, t)) {
    ctx.save();
    // Multiplies, because the alpha already contains the layer's opacity.
    ctx.globalAlpha *= group.opacity;
    // The inner half of the stroke lies over the fill. Painted one by one with reduced alpha, the
    // fill would shine through there, so both are first combined into one picture.
    if (isFilled(group.style) && isStroked(group.style)) {
      Renderer.asOne(ctx, (whole) => drawGroup(whole, group), size);
    } else drawGroup(ctx, group);
    ctx.restore();
  }
}

/**
 * Counts the fills and strokes of all shown groups. A single group with both already gives two, so
 * the result is false.
 */
export const paintsOnce = (layer: Layer, t: number): boolean =>
  shownGroups(layer, t).flatMap(({ style }) => [isFilled(style), isStroked(style)].filter(Boolean)).length <
  2;

function isNear(points: readonly PathPoint[], x: number, y: number, reach: number): boolean {
  // The first point has no predecessor and is compared with itself, so even a path with one point
  // can be hit.
  return points.some((point, i) => segDist(points[i - 1] ?? point, point, x, y) <= reach);
}

function isHit({ matrix, style, paths }: GroupNow, lx: number, ly: number): boolean {
  const [x, y] = at(invMat(matrix), [lx, ly]);
  const zoom = Viewer.effZoom() || 1;
  // The reach is measured in the group's own coordinates. At zoom 2 and a group scale of 2.5, 5
  // pixels of the viewer become 1 unit; half the stroke's width counts if it is larger.
  const reach = Math.max(style.stroke.on ? style.stroke.w / 2 : 0, LINE_REACH_PX / zoom / scaleOf(matrix));
  return paths.some(({ path, closed }) => {
    const points = flatten(path, closed);
    // The outline can be hit without a visible stroke. The inside counts only if the fill is on.
    return (style.fill.on && points.length > 2 && inPoly(points, x, y)) || isNear(points, x, y, reach);
  });
}

export const hitting = {
  hitGroup: (layer: Layer, t: number, x: number, y: number): string | null =>
    groupsNow(layer, t).findLast((group) => isHit(group, x, y))?.id ?? null,
} satisfies Partial<ShapeApi>;
