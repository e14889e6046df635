import { PixelSel } from "../api";
import { hinted, opFrom, registerSelectionTool, rows } from "./options";

registerSelectionTool({
  id: "selwand",
  label: "Đũa thần (chọn vùng cùng màu)",
  shortcut: "Alt+W",
  order: 38,
  hint: hinted("Bấm vào màu cần chọn (vd nền trắng)"),
  options: [rows.tolerance, rows.contiguous, ...rows.refine, ...rows.common],
  onPointerDown(event) {
    if (event.button === 0) void PixelSel.wandAt(event.x, event.y, opFrom(event));
  },
});
