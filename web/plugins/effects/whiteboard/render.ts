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
 * Maximum error of the edge of a coloured area, as a fraction of the width of the line with which an animated hand
 * colours.
 */
const MAX_EDGE_ERROR = 0.01;
const cachedCorners = new WeakMap<FillPath, ReadonlySet<PathPoint>>();

/**
 * Returns the few points that are needed to draw the path on which an animated hand colours. Drawing all points of a
 * spiral would take too long.
 */
function cornersOf(fillPath: FillPath): ReadonlySet<PathPoint> {
  const corners = cachedCorners.get(fillPath) ?? new Set(rdp(fillPath.pts, MAX_EDGE_ERROR * fillPath.width));
  cachedCorners.set(fillPath, corners);
  return corners;
}

/**
 * Limits drawing to the part of a rectangle that an animated hand has coloured so far. `z` is the path of the hand,
 * and `done` the finished fraction of this path.
 */
function clipToColoured(ctx: Ctx, { z }: FillOp, done: number): void {
  const { x, y, w, h } = z.rect;
  const { a, b } = ctx.getTransform();
  // Extend the rectangle by half a pixel. Otherwise a thin line would remain between neighbouring rectangles.
  const pixel = 1 / (Math.hypot(a, b) || 1);
  ctx.beginPath();
  ctx.rect(x - pixel / 2, y - pixel / 2, w + pixel, h + pixel);
  ctx.clip();
  for (const other of z.without ?? []) {
    ctx.beginPath();
    ctx.rect(x - pixel, y - pixel, w + 2 * pixel, h + 2 * pixel);
    ctx.rect(other.x, other.y, other.w, other.h);
    ctx.clip("evenodd");
  }
  if (done >= 1) return;
  const { k, p } = pointAlong(z, done * z.len);
  const way = new Path2D();
  const needed = cornersOf(z);
  const points = [...z.pts.slice(0, k).filter((point) => needed.has(point)), p];
  for (const [i, to] of points.entries()) if (i) addPenTrail(way, points[i - 1]!, to, z.width / 2);
  ctx.clip(way);
}

/**
 * Draws the picture in the areas that an animated hand has coloured so far. `u` is the progress of the drawing from 0
 * to 1.
 */
function drawColoured(
  ctx: Ctx,
  fills: readonly FillOp[],
  u: number,
  picture: CanvasImageSource,
  { w, h }: WhiteboardPlan,
): void {
  // If coloured areas overlap, half-transparent pixels must not be drawn twice. With several areas, their shapes are
  // first combined on a separate canvas.
  const target = fills.length > 1 ? Renderer.canvasLike(ctx) : ctx;
  for (const fill of fills) {
    target.save();
    clipToColoured(target, fill, fill === fills.at(-1) ? finishedShareOf(fill, u) : 1);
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

/** Fades from the drawing of an animated hand to the finished picture, without the background showing through. */
function crossfade(ctx: Ctx, picture: CanvasImageSource, { w, h }: WhiteboardPlan, u: number): void {
  const { width, height } = ctx.canvas;
  ctx.globalAlpha = u;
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
  { phase, u }: RevealState,
): void {
  if (phase !== "out" && ctx.globalAlpha === 1) {
    drawSoFar(ctx, plan, picture, settings, u);
    return;
  }
  // The background, the lines and the coloured areas overlap. They are first drawn on a separate canvas, so that the
  // layer's opacity applies to all of them together.
  const own = Renderer.canvasLike(ctx);
  drawSoFar(own, plan, picture, settings, phase === "out" ? Infinity : u);
  if (phase === "out") crossfade(own, picture, plan, u);
  Renderer.paste(ctx, own);
}
