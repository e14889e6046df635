import type { ToolEvent } from "../../../../core/defs";
import { toolCursor } from "../../../../panels/viewer/api";
import { finishFirst } from "../../../../ui/input-order";
import { PixelSel } from "../../selection-api";
import { hinted, opFrom, registerSelectionTool, rows } from "./options";

/** Selects pixels that resemble the clicked one. Shows a waiting cursor, because large pictures take a moment. */
async function pick(event: ToolEvent): Promise<void> {
  event.viewer.setCursor("progress");
  try {
    await PixelSel.wandAt(event.x, event.y, opFrom(event));
  } finally {
    event.viewer.setCursor(toolCursor());
  }
}

registerSelectionTool({
  id: "selwand",
  label: "Đũa thần (chọn vùng cùng màu)",
  shortcut: "Alt+W",
  order: 38,
  hint: hinted("Bấm vào màu cần chọn (vd nền trắng)"),
  options: [rows.tolerance, rows.contiguous, ...rows.refine, ...rows.common],
  onPointerDown(event) {
    if (event.button === 0) finishFirst(pick(event));
  },
});
