import { App } from "../../core/app";
import type { PressOwner, ToolEvent } from "../../core/defs";
import type { ViewerApi } from "../../core/ports";
import { commands } from "../../core/registry";
import { Renderer } from "../../engine/renderer/api";
import { Draw } from "../../layers/drawing/api";
import { drawingAt } from "../edited-layers";
import { Brush, type BrushApi, type BrushKind, brushAssistants, type HoldTakeover } from "./api";
import { Painter } from "./painter";

/** Draws a line from the pointer to the brush tip that lags behind it. */
function drawLagLine(ctx: CanvasRenderingContext2D, viewer: ViewerApi, { layer, stroke }: Painter): void {
  const smooth = stroke._effSmooth(stroke.lastMods);
  if (!stroke.brush || stroke.mode !== "free" || smooth <= 0 || !viewer.mouse || !layer.rt.canvas) return;
  const { width, height } = layer.rt.canvas;
  const { x, y } = stroke.brush;
  const at = Renderer.toComp(layer, App.state.time, x - width / 2, y - height / 2);
  const tip = viewer.compToScreen(at.x, at.y);
  const pointer = viewer.compToScreen(viewer.mouse.x, viewer.mouse.y);
  ctx.save();
  ctx.setLineDash([3, 3]);
  ctx.lineWidth = 1;
  ctx.beginPath();
  ctx.moveTo(tip.x, tip.y);
  ctx.lineTo(pointer.x, pointer.y);
  ctx.strokeStyle = "rgba(0, 0, 0, 0.6)";
  ctx.stroke();
  ctx.lineDashOffset = 3;
  ctx.strokeStyle = "rgba(255, 255, 255, 0.9)";
  ctx.stroke();
  ctx.restore();
}

/**
 * A stroke that turns into another action if the user holds the pointer still (`takeover`), for example into picking a
 * colour.
 */
interface Hold {
  press: ToolEvent;
  takeover: HoldTakeover;
  timer: ReturnType<typeof setTimeout>;
}

function makeTool(kind: BrushKind): ReturnType<BrushApi["makeTool"]> {
  let painter: Painter | null = null;
  /** Receives the current drag instead of the brush, for example while the user picks a colour from the picture. */
  let helper: PressOwner | null | undefined = null;
  let hold: Hold | null = null;

  const cancelHold = () => {
    clearTimeout(hold?.timer);
    hold = null;
  };
  const discard = () => {
    cancelHold();
    painter?.discard();
    painter = null;
  };
  const takeOver = ({ takeover }: Hold) => {
    discard();
    helper = takeover.take();
  };
  const waitFor = (press: ToolEvent) => {
    const takeover = brushAssistants.first((one) => one.hold?.(press, kind));
    if (!takeover) return;
    const waiting: Hold = { press, takeover, timer: setTimeout(() => takeOver(waiting), takeover.ms) };
    hold = waiting;
  };
  const stop = (end: (by: PressOwner) => void) => {
    const owner = helper;
    helper = null;
    if (owner) end(owner);
  };

  // If the user selects another tool during a stroke, the stroke is removed.
  App.on("drag:interrupt", (by) => {
    if (by?.tool) discard();
  });

  return {
    cursor: "none",

    onPointerDown(event) {
      if (event.button !== 0) return;
      discard();
      helper = brushAssistants.first((one) => one.press?.(event, kind));
      if (helper) return;
      const { blend, size } = Brush.get(kind);
      const erases = kind === "eraser" || blend === "erase";
      const options = { grow: true, late: true };
      const edit = erases
        ? Draw.beginPress(options, () => drawingAt(event), { x: event.x, y: event.y, reach: size / 2 })
        : Draw.beginPress(options);
      if (!edit) return;
      painter = new Painter(kind, edit, event);
      waitFor(event);
    },

    onPointerMove(event) {
      if (helper) helper.move?.(event);
      if (!painter) return;
      if (hold && Math.hypot(event.sx - hold.press.sx, event.sy - hold.press.sy) > hold.takeover.maxMove)
        cancelHold();
      painter.move(event);
    },

    onPointerUp(event) {
      cancelHold();
      stop((owner) => owner.up?.(event));
      painter?.finish(event);
      painter = null;
    },

    onCancel(why) {
      stop((owner) => owner.end?.(why));
      // Undo, for example, may have removed the layer from the project during the stroke.
      if (why === "interrupt" && painter && App.findLayer(painter.layer.id) === painter.layer)
        painter.finish();
      else discard();
      cancelHold();
      painter = null;
    },

    onDeactivate() {
      stop((owner) => owner.end?.("cancel"));
      discard();
    },

    drawOverlay(ctx, viewer) {
      if (brushAssistants.first((one) => one.draw?.(ctx, viewer, kind))) return;
      Draw.brushCursor(ctx, viewer, Brush.get(kind).size);
      if (painter) drawLagLine(ctx, viewer, painter);
    },
  };
}

/** Returns the options for the tools panel. The first four edit the same parameters as the brush panel. */
function optionsFor(kind: BrushKind): ReturnType<BrushApi["optionsFor"]> {
  const eraser = kind === "eraser";
  const row = (key: "size" | "opacity" | "smooth" | "hardness", label: string, more: object) => {
    const option = Brush.OPT[kind][key];
    return {
      type: "range",
      key: option,
      label,
      step: 1,
      ...more,
      get: () => App.state.toolOpts[option],
      set: (value: number) => Brush.set(kind, key, value),
    };
  };
  return [
    row("size", eraser ? "Cỡ tẩy" : "Cỡ nét", {
      min: 1,
      max: eraser ? 400 : 300,
      default: eraser ? 30 : 12,
      suffix: " px",
    }),
    row("opacity", eraser ? "Độ đậm tẩy" : "Độ đậm", { min: 1, max: 100, default: 100, suffix: "%" }),
    row("hardness", "Độ cứng", { min: 0, max: 100, default: 100, suffix: "%" }),
    row("smooth", "Làm mượt", { min: 0, max: 100, default: 0 }),
    {
      type: "range",
      key: "brushShiftSmooth",
      label: "Độ mượt Shift",
      min: 0,
      max: 100,
      step: 1,
      default: Brush.SHIFT_SMOOTH_DEF,
      get: () => Brush.shiftSmooth(),
      set: (value: number) => Brush.setShiftSmooth(value),
    },
    {
      type: "button",
      label: 'Mở bảng "Cọ vẽ" (preset, đầu cọ...)',
      when: () => commands.has("brush.panel"),
      run: () => void App.runCommand("brush.panel"),
    },
  ];
}

export const tool = {
  lastEnd: null,
  makeTool,
  optionsFor,
} satisfies Partial<BrushApi>;
