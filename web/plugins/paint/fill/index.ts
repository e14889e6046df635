import { App } from "../../../core/app";
import type { Box } from "../../../core/box";
import type { ToolEvent } from "../../../core/defs";
import type { Layer } from "../../../core/records";
import { tools } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { Draw } from "../../../layers/drawing/api";
import { fillAndEnlarge } from "../../../layers/drawing/fill";
import { drawingAt } from "../../../tools/edited-layers";

/**
 * Returns the part of the layer's bitmap that is inside the composition. Returns null if the layer is rotated,
 * because the part is then not an upright rectangle.
 */
function compositionBoxOn(layer: Layer): Box | null {
  const { width, height } = App.project.comp;
  const topLeft = Draw.toLocal(layer, 0, 0);
  const bottomRight = Draw.toLocal(layer, width, height);
  const topRight = Draw.toLocal(layer, width, 0);
  if (Math.abs(topRight.x - bottomRight.x) > 0.5 || Math.abs(topRight.y - topLeft.y) > 0.5) return null;
  const [x0, x1] = [topLeft.x, bottomRight.x].sort((a, b) => a - b) as [number, number];
  const [y0, y1] = [topLeft.y, bottomRight.y].sort((a, b) => a - b) as [number, number];
  return { x0, y0, x1, y1 };
}

function fill(press: ToolEvent): void {
  const { button, x, y } = press;
  const edit =
    button === 0 ? Draw.beginPress({ grow: true, late: true }, () => drawingAt(press), press) : null;
  if (!edit) return;
  const { layer } = edit;
  const at = Draw.toLocal(layer, x, y);
  Draw.tellBeyond(edit, { x, y }, at);
  const { fillTol, fillGrow } = App.state.toolOpts;
  fillAndEnlarge(
    edit,
    at,
    App.state.fg,
    Number(fillTol) || 0,
    Number(fillGrow) || 0,
    compositionBoxOn(layer),
  );
  Draw.end(edit, "Đổ màu");
  Renderer.request();
}

tools.add({
  id: "fill",
  label: "Đổ màu",
  icon: "bucket",
  shortcut: "Shift+G",
  group: "draw",
  order: 35,
  cursor: "crosshair",
  hint: "Bấm vào vùng kín để đổ màu chính (nên vẽ nét viền kín trước)",
  options: [
    {
      type: "range",
      key: "fillTol",
      label: "Độ nhạy (tolerance)",
      min: 0,
      max: 128,
      step: 1,
      default: 24,
    },
    { type: "range", key: "fillGrow", label: "Nở viền (px)", min: 0, max: 6, step: 1, default: 1 },
  ],
  onPointerDown: fill,
});
