/*
 * Registers the commands that change the view, with their shortcuts and, for most, a place in the
 * menu. Importing this module is enough to add them; they use `Viewer` only when they run.
 */
import { App } from "../../core/app";
import { commands } from "../../core/registry";
import { toolCursor, Viewer } from "./api";
import { toggleGrid } from "./bar";

const category = "Xem";

commands.add({
  id: "view.panHold",
  label: "Bàn tay tạm thời: giữ + kéo để dịch khung xem (gõ Space không kéo = Phát / Tạm dừng)",
  shortcut: "Space",
  category,
  hold: {
    down: () => {
      Viewer.tempPan = true;
      Viewer.setCursor("grab");
    },
    // Asks for the tool's cursor now instead of restoring an earlier one, since the tool may have
    // changed while the key was held.
    up: () => {
      Viewer.tempPan = false;
      Viewer.setCursor(toolCursor());
    },
  },
  tap: "play.toggle",
  run: () => App.runCommand("play.toggle"),
});

/**
 * Reads the zoom on each run. The two factors used below are inverse: 1 becomes 1.25 and then 1
 * again.
 */
const zoomBy = (factor: number) => () => Viewer.setZoom(Viewer.zoom * factor);

commands.add({
  id: "view.zoomIn",
  menu: ["view", 10],
  label: "Phóng to",
  shortcut: ["=", "Plus"],
  category,
  run: zoomBy(1.25),
});
commands.add({
  id: "view.zoomOut",
  menu: ["view", 20],
  label: "Thu nhỏ",
  shortcut: "-",
  category,
  run: zoomBy(1 / 1.25),
});
commands.add({
  id: "view.fit",
  menu: ["view", 30],
  label: "Vừa khung xem",
  shortcut: "F",
  category,
  // `Viewer.fit` is added only after this module has loaded, so it must be looked up when the
  // command runs.
  run: () => Viewer.fit(),
});
commands.add({
  id: "view.100",
  menu: ["view", 40],
  label: "Phóng 100%",
  shortcut: "Alt+1",
  category,
  run: () => Viewer.setZoom(1),
});
commands.add({
  id: "view.grid",
  menu: ["view", 50, "line"],
  label: "Hiện / ẩn lưới",
  shortcut: "Alt+G",
  category,
  checked: () => Viewer.showGrid,
  run: toggleGrid,
});
