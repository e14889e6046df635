import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import type { InkOp, Track, WhiteboardPlan, WhiteboardSettings } from "../whiteboard-api";
import { along } from "./plan/track";
import { doneOf } from "./progress";

type Ctx = CanvasRenderingContext2D;

/** The default line width is the picture's diagonal divided by this number. */
const DIAGONAL_PER_LINE_WIDTH = 300;
const MIN_LINE_WIDTH = 1.2;

/** Caches the finished lines of a plan, because drawing thousands of lines takes too long for every frame. */
interface CachedLines {
  plan: WhiteboardPlan;
  /** A key for the position and look of the lines. */
  look: string;
  ctx: Ctx;
  /** Number of operations that are already drawn. */
  count: number;
}

/** The cached pictures. The one that was used last comes first. */
let cachedLines: CachedLines[] = [];
/** Maximum number of pixels of all cached pictures together. */
const MAX_CACHED_PIXELS = 16e6;
/** Frees the cached pictures when they haven't been used for some seconds. */
const forgetSoon = util.debounce(() => {
  cachedLines = [];
}, 10_000);

const areaOf = ({ ctx: { canvas } }: CachedLines): number => canvas.width * canvas.height;

function newSheet(target: Ctx, plan: WhiteboardPlan, look: string): CachedLines {
  const canvas = document.createElement("canvas");
  canvas.width = target.canvas.width;
  canvas.height = target.canvas.height;
  const ctx = canvas.getContext("2d")!;
  const sheet = { plan, look, ctx, count: 0 };
  canvas.addEventListener("contextlost", () => {
    cachedLines = cachedLines.filter((one) => one !== sheet);
  });
  return sheet;
}

function sheetFor(target: Ctx, plan: WhiteboardPlan, style: string, upTo: number): CachedLines {
  const { a, b, c, d, e, f } = target.getTransform();
  const { width, height } = target.canvas;
  const look = [a, b, c, d, e, f, width, height, style].join();
  let sheet = cachedLines.find((one) => one.plan === plan && one.look === look);
  if (!sheet || sheet.count > upTo) {
    const old = sheet ?? cachedLines.find((one) => one.plan === plan);
    const fits = old && old.ctx.canvas.width === width && old.ctx.canvas.height === height;
    sheet = fits ? Object.assign(old, { look, count: 0 }) : newSheet(target, plan, look);
    sheet.ctx.reset();
    sheet.ctx.setTransform(a, b, c, d, e, f);
    sheet.ctx.lineCap = sheet.ctx.lineJoin = "round";
  }
  let room = MAX_CACHED_PIXELS - areaOf(sheet);
  const others = cachedLines.filter((one) => one !== sheet && one.plan !== plan);
  cachedLines = [sheet, ...others.filter((one) => (room -= areaOf(one)) > 0)];
  forgetSoon();
  return sheet;
}

/** Draws a line up to the given length. */
function strokePart(ctx: Ctx, track: Track, length: number): void {
  const { k, p } = along(track, length);
  ctx.beginPath();
  for (let i = 0; i < Math.max(1, k); i++) ctx.lineTo(...track.pts[i]!);
  ctx.lineTo(...p);
  ctx.stroke();
}

/** Draws all lines before the operation `current`, and the finished part of that operation. */
export function drawInk(
  ctx: Ctx,
  plan: WhiteboardPlan,
  current: number,
  u: number,
  { color, lineW }: WhiteboardSettings,
): void {
  const width = lineW > 0 ? lineW : Math.max(MIN_LINE_WIDTH, plan.diag / DIAGONAL_PER_LINE_WIDTH);
  const ink = color || "#1b1b1b";
  const dip = (pen: Ctx, { col, lw, a }: InkOp) => {
    pen.strokeStyle = col ?? ink;
    pen.lineWidth = lw === undefined ? width : Math.max(0.5, lw);
    pen.globalAlpha = a ?? 1;
  };
  const sheet = sheetFor(ctx, plan, `${ink},${width}`, current);
  for (; sheet.count < current; sheet.count++) {
    const op = plan.ops[sheet.count]!;
    if (op.k !== "ink") continue;
    dip(sheet.ctx, op);
    sheet.ctx.stroke(op.path);
  }
  Renderer.paste(ctx, sheet.ctx);
  const op = plan.ops[current];
  if (op?.k !== "ink") return;
  ctx.save();
  ctx.lineCap = ctx.lineJoin = "round";
  dip(ctx, op);
  const done = doneOf(op, u);
  if (done < 1) strokePart(ctx, op, done * op.cum.at(-1)!);
  else ctx.stroke(op.path);
  ctx.restore();
}
