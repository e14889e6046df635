import { App } from "../../../core/app";
import { tools } from "../../../core/registry";
import { colourAt } from "../../../engine/colour-at";

tools.add({
  id: "eyedropper",
  label: "Lấy màu",
  icon: "eyedropper",
  shortcut: "I",
  group: "draw",
  order: 36,
  cursor: "crosshair",
  usesAlt: true,
  hint: "Bấm để lấy màu từ hình • Alt: đặt vào màu phụ",
  onPointerDown({ button, x, y, alt }) {
    const colour = button === 0 ? colourAt(x, y) : null;
    if (!colour) return;
    App.state[alt ? "bg" : "fg"] = colour;
    App.emit("color:changed", {});
  },
});
