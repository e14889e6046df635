import { App } from "../core/app";
import type { Point } from "../engine/renderer/api";

let last: Point | null = null;

App.registerTool({
  id: "hand",
  label: "Bàn tay (kéo khung xem)",
  icon: "hand",
  shortcut: "H",
  group: "basic",
  order: 20,
  cursor: "grab",
  hint: "Kéo để di chuyển khung xem • cuộn chuột = cuộn dọc, Shift+cuộn = ngang, Ctrl/Alt+cuộn = phóng to/thu nhỏ • giữ Space ở công cụ nào cũng được",
  onPointerDown(event) {
    last = { x: event.sx, y: event.sy };
    event.viewer.setCursor("grabbing");
  },
  onPointerMove(event) {
    if (!last) return;
    const { x, y } = last;
    last = { x: event.sx, y: event.sy };
    event.viewer.panBy(event.sx - x, event.sy - y);
  },
  onPointerUp(event) {
    last = null;
    event.viewer.setCursor("grab");
  },
  onDeactivate() {
    last = null;
  },
});
