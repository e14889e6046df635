import { util } from "../../../core/util";
import { Renderer } from "../../../engine/renderer/api";
import type { InkOp, Track, WhiteboardPlan, WhiteboardSettings } from "../whiteboard-api";
import { along } from "./plan/track";
import { doneOf } from "./progress";

type Ctx = CanvasRenderingContext2D;

/** The picture's diagonal is so many times as long as lines are wide that have no width of their own. */
const THIN = 300;
const THINNEST = 1.2;

/** The finished lines of a plan: thousands of them take too long to be drawn in every frame. */
interface Sheet {
  plan: WhiteboardPlan;
  /** Where and how they are drawn. */
  look: string;
  ctx: Ctx;
  /** So many operations are on it. */
  count: number;
}

/** The one used last comes first. */
let sheets: Sheet[] = [];
/** Pixels that all sheets together may have. */
const ROOM = 16e6;
/** Sheets that nobody needs for so many milliseconds go. */
const forgetSoon = util.debounce(() => {
  sheets = [];
}, 10_000);

const areaOf = ({ ctx: { canvas } }: Sheet): number => canvas.width * canvas.height;

function newSheet(target: Ctx, plan: WhiteboardPlan, look: string): Sheet {
  const canvas = document.createElement("canvas");
  canvas.width = target.canvas.width;
  canvas.height = target.canvas.height;
  const ctx = canvas.getContext("2d")!;
  const sheet = { plan, look, ctx, count: 0 };
  canvas.addEventListener("contextlost", () => {
    sheets = sheets.filter((one) => one !== sheet);
  });
  return sheet;
}

function sheetFor(target: Ctx, plan: WhiteboardPlan, style: string, upTo: number): Sheet {
  const { a, b, c, d, e, f } = target.getTransform();
  const { width, height } = target.canvas;
  const look = [a, b, c, d, e, f, width, height, style].join();
  let sheet = sheets.find((one) => one.plan === plan && one.look === look);
  if (!sheet || sheet.count > upTo) {
    const old = sheet ?? sheets.find((one) => one.plan === plan);
    const fits = old && old.ctx.canvas.width === width && old.ctx.canvas.height === height;
    sheet = fits ? Object.assign(old, { look, count: 0 }) : newSheet(target, plan, look);
    sheet.ctx.reset();
    sheet.ctx.setTransform(a, b, c, d, e, f);
    sheet.ctx.lineCap = sheet.ctx.lineJoin = "round";
  }
  let room = ROOM - areaOf(sheet);
  const others = sheets.filter((one) => one !== sheet && one.plan !== plan);
  sheets = [sheet, ...others.filter((one) => (room -= areaOf(one)) > 0)];
  forgetSoon();
  return sheet;
}

/** Draws a line up to a length. */
function strokePart(ctx: Ctx, track: Track, length: number): void {
  const { k, p } = along(track, length);
  ctx.beginPath();
  for (let i = 0; i < Math.max(1, k); i++) ctx.lineTo(...track.pts[i]!);
  ctx.lineTo(...p);
  ctx.stroke();
}

/** All lines before the operation `current`, and as much of that one as is drawn at `u`. */
export function drawInk(
  ctx: Ctx,
  plan: WhiteboardPlan,
  current: number,
  u: number,
  { color, lineW }: WhiteboardSettings,
): void {
  const width = lineW > 0 ? lineW : Math.max(THINNEST, plan.diag / THIN);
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
