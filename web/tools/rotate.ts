import { App } from "../core/app";
import type { DragBreak, ToolEvent } from "../core/defs";
import type { Point } from "../core/geometry";
import type { ViewerApi } from "../core/ports";
import { tools } from "../core/registry";
import { Renderer } from "../engine/renderer/api";
import { History, type HistoryTx } from "../model/history/api";
import { draggedLayers } from "./dragged-layers";
import { countLabel, endMove, movedOnCanvas, now, number, targetAt } from "./edited-layers";
import { watchOverruled } from "./overruled";
import { type Turning, TurnMeter, turnAll, turning } from "./turning";

const YELLOW = "#ffd45c";
/** Radius in pixels around the anchor point in which the pointer's angle is too inexact to be used. */
const DEAD_ZONE_PX = 3;

interface Rotation {
  tx: HistoryTx;
  items: Turning[];
  /**
   * Number of layers that rotate. `items` contains only some of them: the others are attached to these, and rotate
   * with them.
   */
  count: number;
  /** Measures how far the pointer has moved around the anchor point. */
  meter: TurnMeter;
  press: Point;
  pointer: Point;
  /** Angle in degrees by which the layers have been rotated since the press. */
  delta: number;
  shift: boolean;
  tellIfUnchanged: () => void;
}

let drag: Rotation | null = null;
let hovered: Point | null = null;

function onPointerDown(event: ToolEvent): void {
  if (event.button !== 0) return;
  const layers = targetAt(event);
  const turned = draggedLayers(layers, "rotation");
  if (!turned.length) return;
  const center = Renderer.anchorWorld(turned[0]!, now());
  if (Math.hypot(event.x - center.x, event.y - center.y) < DEAD_ZONE_PX) return;
  const press = { x: event.x, y: event.y };
  drag = {
    tx: History.begin(countLabel("Xoay", layers.length)),
    items: turned.map(turning),
    count: layers.length,
    meter: new TurnMeter(center, press),
    press,
    pointer: press,
    delta: 0,
    shift: event.shift,
    tellIfUnchanged: watchOverruled(turned, ["rotation"], [now()], "không xoay theo tay kéo"),
  };
}

function onPointerMove(event: ToolEvent): void {
  hovered = { x: event.x, y: event.y };
  if (!drag) return;
  drag.pointer = hovered;
  drag.shift = event.shift;
  drag.delta = turnAll(drag.items, drag.items[0], drag.meter.move(event), event.shift ? 45 : 0);
  movedOnCanvas();
}

function endDrag(why?: DragBreak): void {
  const ended = drag;
  drag = null;
  if (!why) ended?.tellIfUnchanged();
  endMove(ended?.tx, why);
}

function drawHint(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  if (!hovered || !viewer.mouse || !App.state.selection.length) return;
  const { x, y } = viewer.compToScreen(hovered.x, hovered.y);
  ctx.font = "11px sans-serif";
  ctx.fillStyle = "rgba(255, 255, 255, 0.65)";
  ctx.fillText("Kéo để xoay quanh điểm neo (Shift: 45°)", x + 14, y - 10);
}

function drawSpokes(ctx: CanvasRenderingContext2D, { x, y }: Point, radius: number): void {
  ctx.save();
  ctx.setLineDash([3, 4]);
  ctx.strokeStyle = "rgba(255, 255, 255, 0.35)";
  ctx.beginPath();
  for (let i = 0; i < 8; i++) {
    const angle = (i * Math.PI) / 4;
    ctx.moveTo(x, y);
    ctx.lineTo(x + Math.cos(angle) * radius * 1.15, y + Math.sin(angle) * radius * 1.15);
  }
  ctx.stroke();
  ctx.restore();
}

function drawProtractor(ctx: CanvasRenderingContext2D, viewer: ViewerApi, state: Rotation): void {
  const toScreen = ({ x, y }: Point) => viewer.compToScreen(x, y);
  const c = toScreen(state.meter.center);
  const p = toScreen(state.pointer);
  const first = toScreen(state.press);
  const from = Math.atan2(first.y - c.y, first.x - c.x);
  const turn = (state.delta * Math.PI) / 180;
  const radius = Math.min(110, Math.max(30, Math.hypot(p.x - c.x, p.y - c.y)));
  if (state.shift) drawSpokes(ctx, c, radius);
  ctx.strokeStyle = YELLOW;
  ctx.lineWidth = 1.5;
  ctx.beginPath();
  for (const angle of [from, from + turn]) {
    ctx.moveTo(c.x, c.y);
    ctx.lineTo(c.x + Math.cos(angle) * radius, c.y + Math.sin(angle) * radius);
  }
  ctx.stroke();
  ctx.beginPath();
  if (Math.abs(turn) < Math.PI * 2) ctx.moveTo(c.x, c.y);
  ctx.arc(c.x, c.y, radius * 0.7, from, from + turn, turn < 0);
  ctx.closePath();
  ctx.fillStyle = "rgba(255, 212, 92, 0.18)";
  ctx.fill();
  ctx.stroke();
  drawLabel(ctx, viewer, p, state);
}

/** Draws the angle next to the pointer, but always inside the viewer. */
function drawLabel(
  ctx: CanvasRenderingContext2D,
  viewer: ViewerApi,
  p: Point,
  { delta, items, count }: Rotation,
): void {
  const sign = delta >= 0 ? "+" : "";
  const many = count > 1 ? ` • ${count} lớp` : "";
  const rotation = number(items[0].layer, "rotation").toFixed(1);
  const text = `${sign}${delta.toFixed(1)}°   (Xoay: ${rotation}°${many})`;
  ctx.font = "bold 12px sans-serif";
  const width = ctx.measureText(text).width + 14;
  const x = Math.max(0, Math.min(p.x + 16, viewer.stageW - width));
  const y = Math.max(0, Math.min(p.y + 18, viewer.stageH - 20));
  ctx.lineWidth = 1;
  ctx.fillStyle = "rgba(20, 21, 24, 0.9)";
  ctx.fillRect(x, y, width, 20);
  ctx.strokeRect(x + 0.5, y + 0.5, width - 1, 19);
  ctx.fillStyle = YELLOW;
  ctx.fillText(text, x + 7, y + 14);
}

App.registerIcon("rotate", '<path d="M18 6.7A8 8 0 1 0 20 12"/><path d="M18.5 2.5v4.6h-4.6"/>');

tools.add({
  id: "rotate",
  label: "Xoay (Rotation)",
  icon: "rotate",
  shortcut: "W",
  group: "basic",
  order: 12,
  cursor: "crosshair",
  hint: "Kéo để xoay lớp đang chọn quanh điểm neo • Shift: bước 45° • nhiều lớp xoay cùng lúc",
  onPointerDown,
  onPointerMove,
  onPointerUp: () => endDrag(),
  onCancel: endDrag,
  drawOverlay: (ctx, viewer) => (drag ? drawProtractor(ctx, viewer, drag) : drawHint(ctx, viewer)),
});
