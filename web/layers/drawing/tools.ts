import { App } from "../../core/app";
import type { Pen } from "../../core/bitmap";
import type { ToolEvent } from "../../core/defs";
import type { Point } from "../../core/geometry";
import type { Layer } from "../../core/records";
import { Renderer } from "../../engine/renderer/api";
import { Draw, type DrawApi, type PaintEdit } from "./api";
import type { FreehandConfig, Handlers, ShapeConfig, ShapeStyle } from "./tool-kinds";

interface Drag {
  layer: Layer;
  edit: PaintEdit;
}

function start(event: ToolEvent): Drag | null {
  const edit = event.button === 0 ? Draw.beginPress({ grow: true }) : null;
  return edit && { layer: edit.layer, edit };
}

/** Undoes everything that the drag has painted. */
function discard({ edit, layer }: Drag): void {
  Draw.reset(edit);
  Draw.cancelGrow(layer);
  Renderer.request();
}

const option = (key: string, otherwise: number) => Number(App.state.toolOpts[key]) || otherwise;

function styleFor(layer: Layer): ShapeStyle {
  const { fg, bg, toolOpts } = App.state;
  return {
    size: Draw.sizeFor(layer, option("size", 8)),
    color: fg,
    bg,
    fill: Boolean(toolOpts.shapeFill),
    stroke: toolOpts.shapeStroke !== false,
  };
}

function shape(config: ShapeConfig): Handlers {
  let drag: (Drag & { from: Point }) | null = null;

  const redraw = (event: ToolEvent) => {
    if (!drag) return;
    const { layer, edit } = drag;
    let { x: x0, y: y0 } = drag.from;
    let { x: x1, y: y1 } = Draw.toLocal(layer, event.x, event.y);
    Draw.tellBeyond(edit, event, { x: x1, y: y1 });
    if (event.shift && config.constrain) [x1, y1] = config.constrain(x0, y0, x1, y1);
    if (event.alt && config.centered) [x0, y0] = [2 * x0 - x1, 2 * y0 - y1];
    Draw.reset(edit);
    const style = styleFor(layer);
    const { ctx } = edit;
    ctx.save();
    ctx.lineCap = ctx.lineJoin = "round";
    ctx.lineWidth = style.size;
    config.draw(ctx, x0, y0, x1, y1, style);
    ctx.restore();
    const reach = config.radial ? Math.hypot(x1 - x0, y1 - y0) : 0;
    Draw.grow(edit, x0, y0, style.size + reach);
    Draw.grow(edit, x1, y1, style.size);
    Renderer.request();
  };

  const finish = () => {
    if (drag) Draw.end(drag.edit, config.label);
    drag = null;
  };

  return {
    cursor: "crosshair",
    onPointerDown(event) {
      const started = start(event);
      if (!started) return;
      const from = Draw.toLocal(started.layer, event.x, event.y);
      Draw.grow(started.edit, from.x, from.y, 4);
      drag = { ...started, from };
    },
    onPointerMove: redraw,
    onPointerUp(event) {
      redraw(event);
      finish();
    },
    onCancel(why) {
      if (why === "interrupt") finish();
      else if (drag) discard(drag);
      drag = null;
    },
    onDeactivate: finish,
  };
}

function styleLine(ctx: Pen, size: number, color: string, erase: boolean): void {
  ctx.lineCap = ctx.lineJoin = "round";
  ctx.lineWidth = size;
  ctx.strokeStyle = ctx.fillStyle = color;
  if (erase) ctx.globalCompositeOperation = "destination-out";
}

const middle = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });

function strokePath(
  ctx: Pen,
  points: readonly Point[],
  size: number,
  color: string,
  alpha = 1,
  erase = false,
): void {
  const [first, ...rest] = points;
  if (!first) return;
  ctx.save();
  styleLine(ctx, size, color, erase);
  ctx.globalAlpha = alpha;
  ctx.beginPath();
  if (!rest.length) {
    ctx.arc(first.x, first.y, size / 2, 0, Math.PI * 2);
    ctx.fill();
  } else {
    ctx.moveTo(first.x, first.y);
    for (let i = 0; i < rest.length - 1; i++) {
      const to = middle(rest[i]!, rest[i + 1]!);
      ctx.quadraticCurveTo(rest[i]!.x, rest[i]!.y, to.x, to.y);
    }
    const last = rest.at(-1)!;
    ctx.lineTo(last.x, last.y);
    ctx.stroke();
  }
  ctx.restore();
}

interface Line extends Drag {
  points: Point[];
  size: number;
  alpha: number;
  color: string;
  /**
   * End point of the part of the line that is already drawn. An opaque line is extended with each move of the
   * pointer.
   */
  drawn: Point;
}

function freehand({ sizeKey, alphaKey, erase = false }: FreehandConfig): Handlers {
  let line: Line | null = null;

  /**
   * Draws the whole line again. A semi-transparent line can't be drawn in pieces, because overlapping pieces would
   * look darker.
   */
  const redraw = ({ edit, points, size, color, alpha }: Line) => {
    Draw.reset(edit);
    strokePath(edit.ctx, points, size, color, alpha, erase);
  };

  const piece = (at: Line, control: Point | null, to: Point) => {
    const { ctx } = at.edit;
    ctx.save();
    styleLine(ctx, at.size, at.color, erase);
    ctx.beginPath();
    ctx.moveTo(at.drawn.x, at.drawn.y);
    if (control) ctx.quadraticCurveTo(control.x, control.y, to.x, to.y);
    else ctx.lineTo(to.x, to.y);
    ctx.stroke();
    ctx.restore();
    at.drawn = to;
  };

  const finish = () => {
    if (!line) return;
    if (line.alpha >= 1 && line.points.length > 1) piece(line, null, line.points.at(-1)!);
    Draw.end(line.edit, erase ? "Tẩy" : "Nét cọ");
    line = null;
  };

  return {
    cursor: "none",
    onPointerDown(event) {
      const started = start(event);
      if (!started) return;
      const { layer, edit } = started;
      edit.erase = erase;
      const at = Draw.toLocal(layer, event.x, event.y);
      const size = Draw.sizeFor(layer, option(sizeKey, 10));
      const alpha = alphaKey ? option(alphaKey, 100) / 100 : 1;
      line = { ...started, points: [at], size, alpha, color: App.state.fg, drawn: at };
      Draw.grow(edit, at.x, at.y, size);
      strokePath(edit.ctx, line.points, size, line.color, alpha, erase);
      Renderer.request();
    },
    onPointerMove(event) {
      if (!line) return;
      const at = Draw.toLocal(line.layer, event.x, event.y);
      Draw.tellBeyond(line.edit, event, at);
      const before = line.points.at(-1)!;
      line.points.push(at);
      Draw.grow(line.edit, at.x, at.y, line.size);
      if (line.alpha < 1) redraw(line);
      else piece(line, before, middle(before, at));
      Renderer.request();
    },
    onPointerUp: finish,
    onCancel(why) {
      if (why === "interrupt") finish();
      else if (line) discard(line);
      line = null;
    },
    onDeactivate: finish,
    drawOverlay: (ctx, viewer) => Draw.brushCursor(ctx, viewer, option(sizeKey, 10)),
  };
}

export const tools = {
  shape,
  freehand,
  strokePath,

  brushCursor(ctx, viewer, size) {
    if (!viewer.mouse) return;
    const { x, y } = viewer.compToScreen(viewer.mouse.x, viewer.mouse.y);
    const r = Math.max(2, (size * viewer.effZoom()) / 2);
    ctx.lineWidth = 1;
    for (const [radius, color] of [
      [r + 0.5, "rgba(0, 0, 0, 0.7)"],
      [r - 0.5, "rgba(255, 255, 255, 0.9)"],
    ] as const) {
      ctx.beginPath();
      ctx.arc(x, y, radius, 0, Math.PI * 2);
      ctx.strokeStyle = color;
      ctx.stroke();
    }
  },
} satisfies Partial<DrawApi>;
