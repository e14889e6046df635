import { Renderer } from "../../../engine/renderer/api";
import type { PathPoint } from "../../../model/path/bezier";
import type { FillOp, RevealState, WhiteboardPlan, WhiteboardSettings } from "./api";
import { drawInk } from "./ink";
import { along } from "./plan/track";
import { doneOf, opAt } from "./progress";

type Ctx = CanvasRenderingContext2D;

/** Adds what a round pen covers on its way. */
function addWay(path: Path2D, [ax, ay]: PathPoint, [bx, by]: PathPoint, radius: number): void {
  const angle = Math.atan2(by - ay, bx - ax);
  const [right, left] = [angle + Math.PI / 2, angle - Math.PI / 2];
  path.moveTo(ax + radius * Math.cos(right), ay + radius * Math.sin(right));
  path.arc(ax, ay, radius, right, left);
  path.arc(bx, by, radius, left, right);
  path.closePath();
}

/** The picture, wherever the pen has coloured. */
function drawColoured(
  ctx: Ctx,
  { z }: FillOp,
  done: number,
  picture: CanvasImageSource,
  plan: WhiteboardPlan,
) {
  const { w, h } = plan;
  const { x, y, w: width, h: height } = z.rect;
  ctx.save();
  ctx.beginPath();
  ctx.rect(x, y, width, height);
  ctx.clip();
  if (done < 1) {
    const { k, p } = along(z, done * z.len);
    const way = new Path2D();
    const points = [...z.pts.slice(0, k), p];
    for (const [i, to] of points.entries()) if (i) addWay(way, points[i - 1]!, to, z.width / 2);
    ctx.clip(way);
  }
  ctx.drawImage(picture, -w / 2, -h / 2, w, h);
  ctx.restore();
}

function drawSoFar(
  ctx: Ctx,
  plan: WhiteboardPlan,
  picture: CanvasImageSource,
  settings: WhiteboardSettings,
  u: number,
) {
  const { w, h, ops } = plan;
  if (settings.paper) {
    ctx.fillStyle = settings.paper;
    ctx.fillRect(-w / 2, -h / 2, w, h);
  }
  const current = opAt(plan, u);
  if (current < 0) return;
  if (ops.some(({ k }) => k === "ink")) drawInk(ctx, plan, current, u, settings);
  for (const [i, op] of ops.slice(0, current + 1).entries()) {
    if (op.k === "fill") drawColoured(ctx, op, i < current ? 1 : doneOf(op, u), picture, plan);
  }
}

/** Goes over from the finished drawing to the picture, without a moment at which either shines through. */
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

/** Draws how far the plan has come, around the middle of the picture. */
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
  // Lines, paper and colours lie on each other: only all of them together can be transparent.
  const own = Renderer.canvasLike(ctx);
  drawSoFar(own, plan, picture, settings, phase === "out" ? Infinity : u);
  if (phase === "out") crossfade(own, picture, plan, u);
  Renderer.paste(ctx, own);
}
