import { App } from "../../../core/app";
import type { ToolEvent } from "../../../core/defs";
import { tools } from "../../../core/registry";
import { Renderer } from "../../../engine/renderer/api";
import { Draw } from "../../../layers/drawing/api";

function fill({ button, x, y }: ToolEvent): void {
  const layer = button === 0 ? Draw.activeLayer() : null;
  if (!layer) return;
  const edit = Draw.begin(layer, { grow: true });
  const at = Draw.toLocal(layer, x, y);
  const { fillTol, fillGrow } = App.state.toolOpts;
  edit.box = Draw.floodFill(
    edit.canvas,
    at.x,
    at.y,
    App.state.fg,
    Number(fillTol) || 0,
    Number(fillGrow) || 0,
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
