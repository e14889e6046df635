import type { LayerSize } from "../../../core/records";
import { Renderer } from "../../../engine/renderer/api";
import type { PathPoint } from "../../../model/path/bezier";
import type { FillOp, FillPath, RevealState, WhiteboardPlan, WhiteboardSettings } from "../whiteboard-api";
import { drawInk } from "./ink";
import { pointAlong } from "./plan/track";
import { finishedShareOf, opIndexAt } from "./progress";
import { rdp } from "./trace/lines";

type Ctx = CanvasRenderingContext2D;

/** Adds the area that a round pen covers between two points. */
function addPenTrail(path: Path2D, [ax, ay]: PathPoint, [bx, by]: PathPoint, radius: number): void {
  const angle = Math.atan2(by - ay, bx - ax);
  const [right, left] = [angle + Math.PI / 2, angle - Math.PI / 2];
  path.moveTo(ax + radius * Math.cos(right), ay + radius * Math.sin(right));
  path.arc(ax, ay, radius, right, left);
  path.arc(bx, by, radius, left, right);
  path.closePath();
}

/**
 * An animated hand colours a picture with a broad line. The edge of this line may be inaccurate by at most this
 * fraction of the line's width.
 */
const MAX_EDGE_ERROR = 0.01;
const cachedCorners = new WeakMap<FillPath, ReadonlySet<PathPoint>>();

/**
 * An animated hand colours a picture along a path with very many points, for example a spiral. Returns only those
 * points that are needed to draw the path, because drawing all of them would take too long.
 */
function cornersOf(fillPath: FillPath): ReadonlySet<PathPoint> {
  const corners = cachedCorners.get(fillPath) ?? new Set(rdp(fillPath.pts, MAX_EDGE_ERROR * fillPath.width));
  cachedCorners.set(fillPath, corners);
  return corners;
}

/**
 * Limits drawing to the part of a rectangle that an animated hand has coloured so far. `fillPath` is the path of the
 * hand's pen, and `done` the finished fraction of this path.
 */
function clipToColoured(ctx: Ctx, { z: fillPath }: FillOp, done: number): void {
  const { x, y, w, h } = fillPath.rect;
  const { a, b } = ctx.getTransform();
  // An animated hand colours the picture in several rectangles. Extend each one by half a pixel on every side,
  // because thin lines would otherwise remain between them.
  const pixel = 1 / (Math.hypot(a, b) || 1);
  ctx.beginPath();
  ctx.rect(x - pixel / 2, y - pixel / 2, w + pixel, h + pixel);
  ctx.clip();
  for (const uncolouredArea of fillPath.without ?? []) {
    ctx.beginPath();
    ctx.rect(x - pixel, y - pixel, w + 2 * pixel, h + 2 * pixel);
    ctx.rect(uncolouredArea.x, uncolouredArea.y, uncolouredArea.w, uncolouredArea.h);
    ctx.clip("evenodd");
  }
  if (done >= 1) return;
  const { k, p } = pointAlong(fillPath, done * fillPath.len);
  const trail = new Path2D();
  const needed = cornersOf(fillPath);
  const points = [...fillPath.pts.slice(0, k).filter((point) => needed.has(point)), p];
  for (const [i, to] of points.entries()) if (i) addPenTrail(trail, points[i - 1]!, to, fillPath.width / 2);
  ctx.clip(trail);
}

/**
 * Draws the picture in the areas that an animated hand has coloured so far. `progress` is from 0 to 1, for the whole
 * drawing.
 */
function drawColoured(
  ctx: Ctx,
  fills: readonly FillOp[],
  progress: number,
  picture: CanvasImageSource,
  { w, h }: WhiteboardPlan,
): void {
  // An animated hand colours a picture in several areas, which may overlap. Combine the areas on a separate canvas
  // first, so that semitransparent pixels aren't drawn twice.
  const target = fills.length > 1 ? Renderer.canvasLike(ctx) : ctx;
  for (const fill of fills) {
    target.save();
    clipToColoured(target, fill, fill === fills.at(-1) ? finishedShareOf(fill, progress) : 1);
    if (target === ctx) ctx.drawImage(picture, -w / 2, -h / 2, w, h);
    else target.fillRect(-w, -h, 2 * w, 2 * h);
    target.restore();
  }
  if (target === ctx) return;
  target.globalCompositeOperation = "source-in";
  target.drawImage(picture, -w / 2, -h / 2, w, h);
  Renderer.paste(ctx, target);
}

function drawSoFar(
  ctx: Ctx,
  plan: WhiteboardPlan,
  picture: CanvasImageSource,
  settings: WhiteboardSettings,
  u: number,
) {
  const { ops } = plan;
  if (settings.paper) {
    const { w, h, cx = 0, cy = 0 }: LayerSize = plan.sheet ?? plan;
    ctx.fillStyle = settings.paper;
    ctx.fillRect(cx - w / 2, cy - h / 2, w, h);
  }
  const current = opIndexAt(plan, u);
  if (current < 0) return;
  if (ops.some(({ k }) => k === "ink")) drawInk(ctx, plan, current, u, settings);
  const fills = ops.slice(0, current + 1).filter((op) => op.k === "fill");
  if (fills.length) drawColoured(ctx, fills, u, picture, plan);
}

/**
 * Fades from the lines and colours that an animated hand has drawn to the layer's own picture. `progress`: 0 to 1.
 * The background never shows through.
 */
function crossfade(ctx: Ctx, picture: CanvasImageSource, { w, h }: WhiteboardPlan, progress: number): void {
  const { width, height } = ctx.canvas;
  ctx.globalAlpha = progress;
  ctx.save();
  ctx.setTransform(1, 0, 0, 1, 0, 0);
  ctx.globalCompositeOperation = "destination-out";
  ctx.fillStyle = "#000";
  ctx.fillRect(0, 0, width, height);
  ctx.restore();
  ctx.globalCompositeOperation = "lighter";
  ctx.drawImage(picture, -w / 2, -h / 2, w, h);
}

/**
 * Draws everything that an animated hand has drawn and coloured so far. `phase` tells what the hand is doing, and `u`
 * is the progress from 0 to 1. The origin is the picture's centre.
 */
export function render(
  ctx: Ctx,
  plan: WhiteboardPlan,
  picture: CanvasImageSource,
  settings: WhiteboardSettings,
  { phase, u: progress }: RevealState,
): void {
  if (phase !== "out" && ctx.globalAlpha === 1) {
    drawSoFar(ctx, plan, picture, settings, progress);
    return;
  }
  // The background, the lines and the coloured areas overlap. They are first drawn on a separate canvas, so that the
  // layer's opacity applies to all of them together. In the phase "out", the hand leaves, and the finished picture
  // gradually replaces the drawing.
  const own = Renderer.canvasLike(ctx);
  drawSoFar(own, plan, picture, settings, phase === "out" ? Infinity : progress);
  if (phase === "out") crossfade(own, picture, plan, progress);
  Renderer.paste(ctx, own);
}
