/*
 * Fills the shared `Ripple` object with the mode setting and the edits, then registers the icon,
 * the command and the plugin entry. Running the command goes on to the next mode and tells the
 * user its name and effect.
 */
import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import type { RippleApi, RippleMode } from "../../../model/tracks/ripple";
import { UI } from "../../../ui/api";
import { Ripple } from "../ripple-api";
import { edits } from "./edits";
import { modes } from "./mode";
import "./ripple.css";

/**
 * The type makes the compiler report a member that neither part provides; `Ripple` itself starts
 * as an empty object behind a cast.
 */
const members: RippleApi = { ...modes, ...edits };
Object.assign(Ripple, members);

const EFFECTS: Record<RippleMode, string> = {
  0: "",
  1: " — kéo dài / cắt / xóa clip đẩy các clip phía sau CÙNG HÀNG",
  2: " — đẩy mọi clip phía sau trên MỌI hàng (hàng khóa được bỏ qua)",
};
const nameOf = (mode: RippleMode): string => Ripple.NAMES[mode]!;

App.registerIcon(
  "ripple",
  '<path d="M3 4h3.5v6a2.5 2.5 0 0 0 5 0V4H15v6a6 6 0 0 1-12 0zM3 7.5h3.5M11.5 7.5H15M9 20.5h11M16.5 17l3.5 3.5-3.5 3.5"/>',
);
commands.add({
  id: "timeline.ripple",
  menu: ["layer", 28.5],
  label: "Ripple (tự đẩy): Tắt → 1 hàng → Tất cả hàng",
  shortcut: "Shift+N",
  category: "Timeline",
  toolbar: "timeline",
  icon: "ripple",
  order: 42,
  // As a getter, this gives the current mode at each read. A plain string would keep the mode from
  // startup.
  get short() {
    return `Ripple: ${nameOf(Ripple.mode())}`;
  },
  state: () => Ripple.mode(),
  checked: () => Ripple.mode() > 0,
  run() {
    const mode = Ripple.cycle();
    UI.toast(`Ripple: ${nameOf(mode).toUpperCase()}${EFFECTS[mode]}`);
  },
});
plugins.add({
  id: "ripple",
  name: "Ripple (tự đẩy clip) — v1.10",
  description: "Kéo dài / cắt ngắn / xóa clip tự đẩy các clip phía sau (1 hàng hoặc mọi hàng).",
});
