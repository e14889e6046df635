import { canvasBytes, MemoryCache, untilReset } from "../../../core/memory";
import { Renderer } from "../../../engine/renderer/api";
import type { InkOp, Track, WhiteboardPlan, WhiteboardSettings } from "../whiteboard-api";
import { pointAlong } from "./plan/track";
import { finishedShareOf } from "./progress";

type Ctx = CanvasRenderingContext2D;

/** The default line width is the picture's diagonal divided by this number. */
const DIAGONAL_PER_LINE_WIDTH = 300;
const MIN_LINE_WIDTH = 1.2;

/** A canvas with the lines that an animated hand has already finished. */
interface Lines {
  ctx: Ctx;
  /** Number of pen movements whose lines are already on the canvas. */
  count: number;
  hasInk: boolean;
}

/**
 * Caches the lines that an animated hand has finished. Drawing thousands of lines again in every frame would take too
 * long.
 */
const cachedLines = new MemoryCache<WhiteboardPlan, Lines>({
  id: "whiteboard-lines",
  kind: "buffers",
  bytes: ({ ctx }) => canvasBytes(ctx.canvas),
  until: untilReset,
});

function emptySheet({ canvas: { width, height } }: Ctx, plan: WhiteboardPlan): Ctx {
  const old = cachedLines.take(plan)?.ctx;
  if (old?.canvas.width === width && old.canvas.height === height) {
    old.reset();
    return old;
  }
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.addEventListener("contextlost", () => cachedLines.forget(plan));
  return canvas.getContext("2d")!;
}

function linesFor(target: Ctx, plan: WhiteboardPlan, style: string, upTo: number): Lines {
  const { a, b, c, d, e, f } = target.getTransform();
  const { width, height } = target.canvas;
  const look = [a, b, c, d, e, f, width, height, style].join();
  const known = cachedLines.get(plan, look);
  if (known && known.count <= upTo) return known;
  const ctx = emptySheet(target, plan);
  ctx.setTransform(a, b, c, d, e, f);
  ctx.lineCap = ctx.lineJoin = "round";
  return cachedLines.keep(plan, { ctx, count: 0, hasInk: false }, "nothing", look);
}

/** Draws a line up to the given length. */
function strokePart(ctx: Ctx, track: Track, length: number): void {
  const { k, p } = pointAlong(track, length);
  ctx.beginPath();
  for (let i = 0; i < Math.max(1, k); i++) ctx.lineTo(...track.pts[i]!);
  ctx.lineTo(...p);
  ctx.stroke();
}

/**
 * Draws the lines that an animated hand has drawn so far: all lines before the pen movement with the index `current`,
 * and the finished part of that movement. `progress` tells how much of the whole drawing is finished, from 0 to 1.
 */
export function drawInk(
  ctx: Ctx,
  plan: WhiteboardPlan,
  current: number,
  progress: number,
  { color, lineW }: WhiteboardSettings,
): void {
  const width = lineW > 0 ? lineW : Math.max(MIN_LINE_WIDTH, plan.diag / DIAGONAL_PER_LINE_WIDTH);
  const ink = color || "#1b1b1b";
  const setUp = (pen: Ctx, { col, lw, a }: InkOp) => {
    pen.strokeStyle = col ?? ink;
    pen.lineWidth = lw === undefined ? width : Math.max(0.5, lw);
    pen.globalAlpha = a ?? 1;
  };
  const finishedLines = linesFor(ctx, plan, `${ink},${width}`, current);
  for (; finishedLines.count < current; finishedLines.count++) {
    const op = plan.ops[finishedLines.count]!;
    if (op.k !== "ink") continue;
    setUp(finishedLines.ctx, op);
    finishedLines.ctx.stroke(op.path);
    finishedLines.hasInk = true;
  }
  // Copy the canvas with the finished lines only if there are any. On a graphics card, an emptied canvas may still show
  // its old picture.
  if (finishedLines.hasInk) Renderer.paste(ctx, finishedLines.ctx);
  const op = plan.ops[current];
  if (op?.k !== "ink") return;
  ctx.save();
  ctx.lineCap = ctx.lineJoin = "round";
  setUp(ctx, op);
  const finishedShare = finishedShareOf(op, progress);
  if (finishedShare < 1) strokePart(ctx, op, finishedShare * op.cum.at(-1)!);
  else ctx.stroke(op.path);
  ctx.restore();
}
