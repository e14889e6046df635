import { App } from "../../../../core/app";
import type { ViewerApi } from "../../../../core/ports";
import { Keyboard } from "../../../../shell/keyboard/api";
import { DARK, LIGHT } from "../outline/strokes";
import { hinted, registerSelectionTool, rows } from "./options";
import { QuickStroke } from "./quick-stroke";

/** Half the length in pixels of the plus or minus sign in the middle of the brush's cursor. */
const SIGN_RADIUS_PX = 4;

let stroke: QuickStroke | null = null;

/** Returns the diameter of the quick selection brush in pixels of the screen. */
const size = () => Number(App.state.toolOpts.selQuick) || 30;

function finish(): void {
  stroke?.finish();
  stroke = null;
}

function ring(ctx: CanvasRenderingContext2D, x: number, y: number, r: number, colour: string): void {
  ctx.beginPath();
  ctx.arc(x, y, r, 0, Math.PI * 2);
  ctx.strokeStyle = colour;
  ctx.stroke();
}

/**
 * Draws the cursor of the quick selection brush: its outline with a plus sign, or with a minus sign while Alt is
 * held.
 */
function drawCursor(ctx: CanvasRenderingContext2D, viewer: ViewerApi): void {
  if (!viewer.mouse) return;
  const { x, y } = viewer.compToScreen(viewer.mouse.x, viewer.mouse.y);
  ctx.lineWidth = 1;
  ring(ctx, x, y, size() / 2 + 1, DARK);
  ring(ctx, x, y, size() / 2, LIGHT);
  ctx.beginPath();
  ctx.moveTo(x - SIGN_RADIUS_PX, y);
  ctx.lineTo(x + SIGN_RADIUS_PX, y);
  if (!Keyboard.altDown && !viewer.mods?.alt) {
    ctx.moveTo(x, y - SIGN_RADIUS_PX);
    ctx.lineTo(x, y + SIGN_RADIUS_PX);
  }
  ctx.strokeStyle = DARK;
  ctx.lineWidth = 3;
  ctx.stroke();
  ctx.strokeStyle = LIGHT;
  ctx.lineWidth = 1;
  ctx.stroke();
}

registerSelectionTool({
  id: "selquick",
  label: "Chọn nhanh (quét cọ)",
  shortcut: "Alt+Shift+W",
  order: 38.1,
  hint: hinted("Quẹt cọ lên vật cần chọn — vùng chọn tự loang theo màu và dừng ở mép"),
  options: [rows.brush, rows.tolerance, ...rows.refine, ...rows.common],
  onPointerDown(event) {
    if (event.button !== 0) return;
    stroke = QuickStroke.begin(event, event.alt ? "sub" : "add", size() / event.viewer.effZoom());
    stroke?.moveTo(event);
  },
  onPointerMove(event) {
    stroke?.moveTo(event);
    event.viewer.drawOverlay();
  },
  onPointerUp: finish,
  onCancel(why) {
    if (why === "interrupt") finish();
    else stroke?.cancel();
    stroke = null;
  },
  drawOverlay: drawCursor,
});
