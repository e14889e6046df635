/*
 * Draws the frame, handles, anchor and name of the selected shape group over the viewer.
 * Everything is placed from the box that `ShapeXf.geo` returns, in viewer pixels, so the marks
 * keep their size at any zoom.
 */
import { App } from "../../../core/app";
import { overlayPainters, Viewer } from "../../../panels/viewer/api";
import { frameStandIns } from "../../../tools/select/handles";
import { type GroupBox, ShapeXf } from "../shape-transform-api";

type Ctx = CanvasRenderingContext2D;

const ACCENT = "#ffb02e";

function drawFrame(ctx: Ctx, { c, mids, knob }: GroupBox): void {
  ctx.strokeStyle = ACCENT;
  ctx.fillStyle = "#fff";
  ctx.lineWidth = 1.5;
  ctx.beginPath();
  // On an empty path, the first `lineTo` only sets the starting point, so no `moveTo` is needed.
  for (const { x, y } of c) ctx.lineTo(x, y);
  ctx.closePath();
  ctx.moveTo(mids[0]!.x, mids[0]!.y);
  ctx.lineTo(knob.x, knob.y);
  ctx.stroke();
  ctx.beginPath();
  ctx.arc(knob.x, knob.y, 5, 0, Math.PI * 2);
  for (const { x, y } of c) ctx.rect(x - 4, y - 4, 8, 8);
  for (const { x, y } of mids) ctx.rect(x - 3, y - 3, 6, 6);
  ctx.fill();
  ctx.stroke();
}

function drawAnchor(ctx: Ctx, { anchorStage: { x, y } }: GroupBox): void {
  ctx.beginPath();
  ctx.arc(x, y, 6, 0, Math.PI * 2);
  ctx.moveTo(x - 11, y);
  ctx.lineTo(x + 11, y);
  ctx.moveTo(x, y - 11);
  ctx.lineTo(x, y + 11);
  // The same path is stroked twice: a wide dark line first, then a thin coloured one on top, which
  // keeps the cross visible on bright pictures.
  ctx.lineWidth = 3;
  ctx.strokeStyle = "rgba(0, 0, 0, 0.7)";
  ctx.stroke();
  ctx.lineWidth = 1.4;
  ctx.strokeStyle = ACCENT;
  ctx.stroke();
}

const shownBox = () => (App.state.tool === "select" && !ShapeXf.state.vtx ? ShapeXf.geo(Viewer) : null);

frameStandIns.add({ id: "shape-group", order: 10, stands: (layer) => shownBox()?.layer === layer });

overlayPainters.add({
  id: "shape-group",
  order: 45,
  draw(ctx) {
    const box = shownBox();
    if (!box) return;
    drawFrame(ctx, box);
    drawAnchor(ctx, box);
    ctx.font = "11px sans-serif";
    ctx.fillStyle = ACCENT;
    ctx.fillText(box.group.name, box.c[0]!.x, box.c[0]!.y - 6);
  },
});
