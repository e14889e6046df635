import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import { Keyboard } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { PixelSel } from "../selection-api";
import { canPath } from "./tools/from-path";
import { SELECTION_TOOLS } from "./tools/options";

/** Before all others that share a key with pixels. */
const FIRST = 10;

const has = () => PixelSel.has();
const noKeys = () => App.state.selectedKeys.length === 0;
const onLayer = () => has() && App.state.selection.includes(PixelSel.get()!.layerId) && noKeys();
const clipFilled = () => PixelSel.clipboard() !== null;

const orWarn = (done: boolean, text: string) => {
  if (!done) UI.toast(text, "warn");
};

const commands: (Pick<CommandDef, "id" | "label" | "run"> & Partial<CommandDef>)[] = [
  {
    id: "sel.copyToLayer",
    label: "Sao chép vùng chọn sang lớp mới (không có vùng chọn: nhân đôi lớp)",
    shortcut: "Ctrl+J",
    run: () => (has() ? PixelSel.toLayer(false) : App.runCommand("edit.duplicate")),
  },
  {
    id: "sel.cutToLayer",
    label: "Cắt vùng chọn sang lớp mới",
    shortcut: "Ctrl+Shift+J",
    enabled: has,
    run: () => PixelSel.toLayer(true),
  },
  {
    id: "sel.copy",
    label: "Sao chép vùng chọn (điểm ảnh)",
    shortcut: "Ctrl+C",
    priority: FIRST,
    when: onLayer,
    enabled: has,
    run: () => PixelSel.copy(),
  },
  {
    id: "sel.cut",
    label: "Cắt vùng chọn ra lớp mới (và sao chép)",
    shortcut: "Ctrl+X",
    priority: FIRST,
    when: onLayer,
    enabled: has,
    run: () => PixelSel.cut(),
  },
  {
    id: "sel.paste",
    label: "Dán vùng chọn đã sao chép thành lớp mới",
    shortcut: "Ctrl+V",
    priority: FIRST,
    when: () => App.clipKind === "pixels" && clipFilled(),
    enabled: clipFilled,
    run: () => PixelSel.paste(),
  },
  {
    id: "sel.deselect",
    label: "Bỏ vùng chọn",
    shortcut: "Ctrl+D",
    priority: FIRST,
    when: onLayer,
    enabled: has,
    run: () => PixelSel.clear(),
  },
  {
    id: "sel.invert",
    label: "Đảo vùng chọn",
    shortcut: "Ctrl+Shift+I",
    run: () => orWarn(PixelSel.invert(), "Chọn lớp ảnh / lớp vẽ trước"),
  },
  {
    id: "sel.all",
    label: "Chọn toàn bộ điểm ảnh của lớp",
    run: () => orWarn(PixelSel.selectAll(), "Chọn lớp ảnh / lớp vẽ / video trước"),
  },
  {
    id: "sel.clearPixels",
    label: "Xóa điểm ảnh trong vùng chọn",
    shortcut: ["Delete", "Backspace"],
    priority: FIRST,
    when: () => has() && SELECTION_TOOLS.includes(App.state.tool) && noKeys(),
    run: () => PixelSel.clearPixels(),
  },
  {
    id: "sel.fromPath",
    label: "Đường Bút → vùng chọn (thay thế)",
    shortcut: "Ctrl+Enter",
    priority: FIRST,
    when: canPath,
    run: () => PixelSel.pathToSelection("replace"),
  },
  {
    id: "sel.fromPathAdd",
    label: "Đường Bút → cộng vào vùng chọn",
    shortcut: "Ctrl+Shift+Enter",
    priority: FIRST,
    when: canPath,
    run: () => PixelSel.pathToSelection("add"),
  },
  {
    id: "sel.fromPathSub",
    label: "Đường Bút → trừ khỏi vùng chọn",
    shortcut: "Ctrl+Alt+Enter",
    priority: FIRST,
    when: canPath,
    run: () => PixelSel.pathToSelection("sub"),
  },
];
for (const command of commands) App.registerCommand({ category: "Vùng chọn", ...command });

const MENU = "select";
App.registerMenu({ id: MENU, label: "Vùng chọn", order: 42 });
const menu: [order: number, ids: string[]][] = [
  [10, ["selwand", "selquick", "sellasso", "selrect", "selellipse", "selpen"].map((id) => `tool.${id}`)],
  [20, ["sel.all", "sel.invert", "sel.deselect", "sel.fromPath", "sel.fromPathAdd", "sel.fromPathSub"]],
  [30, ["sel.copyToLayer", "sel.cutToLayer", "sel.copy", "sel.cut", "sel.paste", "sel.clearPixels"]],
];
for (const [order, ids] of menu) {
  for (const [i, command] of ids.entries()) {
    App.registerMenuItem({ menu: MENU, order: order + i, command, separatorBefore: i === 0 });
  }
}

Keyboard.onEscape(
  () => {
    const drawing = App.state.tool === "selpen" && PixelSel.penPath().pts.length > 0;
    if (drawing) PixelSel.penClear();
    return drawing;
  },
  { id: "selection-pen", order: 20 },
);
Keyboard.onEscape(
  () => {
    const selected = has();
    if (selected) PixelSel.clear();
    return selected;
  },
  { id: "pixel-selection", order: 30 },
);
