import { Renderer } from "../../../engine/renderer/api";
import type { FillOp, InkOp, RevealState, Track, WhiteboardPlan, WhiteboardSettings } from "./api";
import { along } from "./plan/track";
import { doneOf, opAt } from "./progress";

type Ctx = CanvasRenderingContext2D;

/** The picture's diagonal is so many times as long as lines are wide that have no width of their own. */
const THIN = 300;
const THINNEST = 1.2;

function strokePart(ctx: Ctx, track: Track, length: number): void {
  const { k, p } = along(track, length);
  ctx.beginPath();
  for (let i = 0; i < Math.max(1, k); i++) ctx.lineTo(...track.pts[i]!);
  ctx.lineTo(...p);
  ctx.stroke();
}

function drawInk(
  ctx: Ctx,
  ops: readonly InkOp[],
  u: number,
  { color, lineW }: WhiteboardSettings,
  diag: number,
) {
  const width = lineW > 0 ? lineW : Math.max(THINNEST, diag / THIN);
  const alpha = ctx.globalAlpha;
  ctx.lineCap = ctx.lineJoin = "round";
  for (const op of ops) {
    ctx.strokeStyle = op.col ?? (color || "#1b1b1b");
    ctx.lineWidth = op.lw === undefined ? width : Math.max(0.5, op.lw);
    ctx.globalAlpha = alpha * (op.a ?? 1);
    const done = doneOf(op, u);
    if (done < 1) strokePart(ctx, op, done * op.cum.at(-1)!);
    else ctx.stroke(op.path);
  }
  ctx.globalAlpha = alpha;
}

/** The picture, wherever the pen has coloured. */
function drawColoured(
  ctx: Ctx,
  ops: readonly FillOp[],
  u: number,
  picture: CanvasImageSource,
  plan: WhiteboardPlan,
) {
  const { w, h } = plan;
  const own = Renderer.canvasLike(ctx);
  own.lineCap = own.lineJoin = "round";
  for (const op of ops) {
    const { rect, width, len } = op.z;
    const done = doneOf(op, u);
    if (!done) continue;
    own.save();
    own.beginPath();
    own.rect(rect.x, rect.y, rect.w, rect.h);
    own.clip();
    own.lineWidth = width;
    strokePart(own, op.z, done * len);
    own.restore();
  }
  own.globalCompositeOperation = "source-in";
  own.drawImage(picture, -w / 2, -h / 2, w, h);
  Renderer.paste(ctx, own);
}

function drawSoFar(
  ctx: Ctx,
  plan: WhiteboardPlan,
  picture: CanvasImageSource,
  settings: WhiteboardSettings,
  u: number,
) {
  const { w, h, diag } = plan;
  if (settings.paper) {
    ctx.fillStyle = settings.paper;
    ctx.fillRect(-w / 2, -h / 2, w, h);
  }
  const begun = plan.ops.slice(0, opAt(plan, u) + 1);
  const ink = begun.filter((op) => op.k === "ink");
  const fills = begun.filter((op) => op.k === "fill");
  drawInk(ctx, ink, u, settings, diag);
  if (fills.length) drawColoured(ctx, fills, u, picture, plan);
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
