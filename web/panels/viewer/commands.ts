import { App } from "../../core/app";
import { toolCursor, Viewer } from "./api";
import { toggleGrid } from "./bar";

const category = "Xem";

App.registerCommand({
  id: "view.panHold",
  label: "Bàn tay tạm thời: giữ + kéo để dịch khung xem (gõ Space không kéo = Phát / Tạm dừng)",
  shortcut: "Space",
  category,
  hold: {
    down: () => {
      Viewer.tempPan = true;
      Viewer.setCursor("grab");
    },
    up: () => {
      Viewer.tempPan = false;
      Viewer.setCursor(toolCursor());
    },
  },
  tap: "play.toggle",
  run: () => App.runCommand("play.toggle"),
});

const zoomBy = (factor: number) => () => Viewer.setZoom(Viewer.zoom * factor);

App.registerCommand({
  id: "view.zoomIn",
  label: "Phóng to",
  shortcut: ["=", "Plus"],
  category,
  run: zoomBy(1.25),
});
App.registerCommand({
  id: "view.zoomOut",
  label: "Thu nhỏ",
  shortcut: "-",
  category,
  run: zoomBy(1 / 1.25),
});
App.registerCommand({
  id: "view.fit",
  label: "Vừa khung xem",
  shortcut: "F",
  category,
  run: () => Viewer.fit(),
});
App.registerCommand({
  id: "view.100",
  label: "Phóng 100%",
  shortcut: "Alt+1",
  category,
  run: () => Viewer.setZoom(1),
});
App.registerCommand({
  id: "view.grid",
  label: "Hiện / ẩn lưới",
  shortcut: "Alt+G",
  category,
  checked: () => Viewer.showGrid,
  run: toggleGrid,
});

for (const [order, command] of [
  [10, "view.zoomIn"],
  [20, "view.zoomOut"],
  [30, "view.fit"],
  [40, "view.100"],
  [50, "view.grid"],
] as const) {
  App.registerMenuItem({ menu: "view", order, command, separatorBefore: order === 50 });
}
