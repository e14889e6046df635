import { App } from "../../../core/app";
import type { DragBreak, PressOwner, ToolEvent } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { presses } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { History } from "../../../model/history/api";
import { shownClip } from "../../../model/moment";
import { overlayPainters, Viewer } from "../../../panels/viewer/api";
import { changedOnCanvas, editable, endStep, now } from "../../../tools/edited-layers";
import { frameStandIns } from "../../../tools/select/handles";
import { UI } from "../../../ui/api";
import type { DistortWarpApi } from "../distort-api";
import { type DistortMode, DistortWarp } from "../distort-api";
import { ident8, ident18 } from "./geometry";
import { gridLines, type Handle, handleAt, handlesOf, offsetsTowards } from "./handles";

const CYAN = "#3ad0e8";
const BLUE = "#4aa3ff";
const HANDLE_RADIUS_PX = 5;

let mode: DistortMode | null = null;
let layerId: string | null = null;
let dragging = false;

const NAMES = { distort: "Biến dạng", warp: "Uốn lưới" };
const STEPS = { distort: "Kéo góc biến dạng", warp: "Kéo điểm uốn lưới" };
const NO_OFFSETS = { distort: ident8, warp: ident18 };

export const isDragging = () => dragging;

/** Returns the layer whose deformation is being edited. */
function editedLayer(): Layer | null {
  const layer = mode && App.getLayer(layerId);
  return layer && DistortWarp.isVisual(layer) ? layer : null;
}

/** Returns the layer and mode if editing is possible now. Hidden and locked layers can't be deformed. */
function editableTarget(): { layer: Layer; mode: DistortMode } | null {
  const layer = editedLayer();
  return layer && mode && editable(layer) && Renderer.isActive(layer, now()) ? { layer, mode } : null;
}

/** Lets the user deform a layer with handles in the viewer. Only one layer can be deformed at a time. */
export const editing = {
  CYAN,
  mode: () => mode,
  modeLayerId: () => layerId,

  setMode(next, layer) {
    if (dragging) App.emit("drag:interrupt");
    const deformedLayer = next && layer && DistortWarp.isVisual(layer) ? layer : null;
    mode = deformedLayer && next;
    layerId = deformedLayer?.id ?? null;
    if (deformedLayer && !App.state.selection.includes(deformedLayer.id))
      App.setSelection([deformedLayer.id]);
    History.announce({ source: "prop" });
    Viewer.drawOverlay();
    Renderer.request();
  },

  toggleMode(which) {
    const selected = App.getSelectedLayer();
    const layer = selected && (shownClip(selected) ?? selected);
    if (!layer || !DistortWarp.isVisual(layer)) {
      UI.toast(`Chọn một lớp hình để dùng ${NAMES[which]}`, "warn");
      return;
    }
    const isOn = mode === which && layerId === layer.id;
    DistortWarp.setMode(isOn ? null : which, layer);
  },
} satisfies Partial<DistortWarpApi>;

function drag(layer: Layer, prop: DistortMode, handle: Handle): PressOwner {
  const step = History.begin(STEPS[prop]);
  dragging = true;
  const finish = (why?: DragBreak) => {
    dragging = false;
    endStep(step, why);
    if (why === "cancel") changedOnCanvas();
  };
  return {
    move({ x, y }) {
      const value = Anim.valueRaw(layer, prop, now());
      const offsets = Array.isArray(value) && value.length ? [...value] : NO_OFFSETS[prop]();
      [offsets[handle.at], offsets[handle.at + 1]] = offsetsTowards(layer, prop, handle, x, y);
      Anim.setValue(layer, prop, offsets);
      changedOnCanvas();
    },
    up: () => finish(),
    end: finish,
  };
}

const handleUnder = ({ sx, sy }: ToolEvent): Handle | null => {
  const now = editableTarget();
  return now && handleAt(handlesOf(now.layer, now.mode), sx, sy);
};

presses.add({
  id: "distort-warp",
  order: -10,
  press(event) {
    const layer = editedLayer();
    if (!layer || !mode || event.button !== 0) return null;
    const handle = handleUnder(event);
    if (handle) return drag(layer, mode, handle);
    DistortWarp.setMode(null);
    // The press has hit no handle. It ends the deforming of the layer and does nothing else.
    return {};
  },
  hover(event) {
    if (!handleUnder(event)) return false;
    event.viewer.setCursor("move");
    return true;
  },
});

// End the deformation when the user chooses another tool, because the next press is meant for that tool.
App.on("tool:changed", () => mode && DistortWarp.setMode(null));
App.on("selection:changed", ({ ids }) => {
  if (mode && (!editedLayer() || !ids.includes(layerId!))) DistortWarp.setMode(null);
});

// The selection tool draws no frame around a layer for which `stands` returns true. Here, this is the layer that shows
// the handles for the deformation instead.
frameStandIns.add({ id: "distort-warp", order: 10, stands: (layer) => layer === editableTarget()?.layer });

function dot(ctx: CanvasRenderingContext2D, { x, y }: Handle): void {
  ctx.beginPath();
  ctx.arc(x, y, HANDLE_RADIUS_PX, 0, 2 * Math.PI);
  ctx.fill();
  ctx.stroke();
}

function strokeLine(
  ctx: CanvasRenderingContext2D,
  points: readonly { x: number; y: number }[],
  closed = false,
) {
  ctx.beginPath();
  for (const { x, y } of points) ctx.lineTo(x, y);
  if (closed) ctx.closePath();
  ctx.stroke();
}

overlayPainters.add({
  id: "distort-warp",
  order: 80,
  draw(ctx) {
    const now = editableTarget();
    if (!now) return;
    const handles = handlesOf(now.layer, now.mode);
    ctx.strokeStyle = CYAN;
    ctx.fillStyle = "#fff";
    if (now.mode === "distort") {
      ctx.lineWidth = 1.5;
      strokeLine(ctx, handles, true);
    } else {
      ctx.lineWidth = 1;
      for (const line of gridLines(now.layer)) strokeLine(ctx, line);
      ctx.strokeStyle = BLUE;
      ctx.lineWidth = 1.5;
    }
    for (const handle of handles) dot(ctx, handle);
  },
});
