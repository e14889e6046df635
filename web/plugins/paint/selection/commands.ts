/*
 * Connects the pixel selection to the menu, the keyboard and the Escape key. The commands leave
 * the work to `PixelSel`, and mostly add the conditions under which they apply. Several use keys
 * that also make sense for layers, keyframes or list entries, such as Ctrl+C and Delete, so `when`
 * decides whether the key is meant for pixels. The Escape handlers report whether they did
 * anything.
 */
import { App } from "../../../core/app";
import type { CommandDef } from "../../../core/defs";
import { commands, menus } from "../../../core/registry";
import { type Action, pickedKind } from "../../../shell/commands/targets";
import { escapeHandlers } from "../../../shell/keyboard/api";
import { UI } from "../../../ui/api";
import { PixelSel } from "../selection-api";
import { NOT_SHOWN, supported } from "./target";
import { canPath } from "./tools/from-path";
import { SELECTION_TOOLS } from "./tools/options";

/** Priority of the commands for selected pixels. They come before all other commands with the same shortcut. */
const HIGHEST_PRIORITY = 10;

const hasSelection = () => PixelSel.has();
/**
 * Whether the key for an action, such as Delete, may act on the selected pixels. It doesn't if keyframes or an entry of
 * a list are selected.
 */
const actsOnPixels = (action: Action) =>
  App.state.selectedKeys.length === 0 && pickedKind(action)?.id !== "list-entry";
const arePixelsOnSelectedLayer = () => App.state.selection.includes(PixelSel.layer()?.id ?? "");
/**
 * False if no layer is selected at all, and also if the layer with the selected pixels is one of
 * several selected layers.
 */
const otherLayerSelected = () => App.state.selection.length > 0 && !arePixelsOnSelectedLayer();
const isClipboardFilled = () => PixelSel.clipboard() !== null;

const orWarn = (done: boolean, text: string) => {
  if (!done) UI.toast(text, "warn");
};

/** Returns why pixels can't be selected. `unselected` is the reason if no suitable layer is selected. */
const reasonNotToSelect = (unselected: string): string =>
  supported(App.getSelectedLayer()) ? NOT_SHOWN : unselected;

const selectionCommands: (Pick<CommandDef, "id" | "label" | "run"> & Partial<CommandDef>)[] = [
  {
    id: "sel.copyToLayer",
    menu: ["select", 30, "line"],
    label: "Sao chép vùng chọn sang lớp mới (không có vùng chọn: nhân đôi lớp)",
    shortcut: "Ctrl+J",
    // Without selected pixels the command duplicates the layer instead, which is why it has no
    // `enabled` condition.
    run: () => (hasSelection() ? PixelSel.toLayer(false) : App.runCommand("edit.duplicate")),
  },
  {
    id: "sel.cutToLayer",
    menu: ["select", 31],
    label: "Cắt vùng chọn sang lớp mới",
    shortcut: "Ctrl+Shift+J",
    enabled: hasSelection,
    run: () => PixelSel.toLayer(true),
  },
  {
    id: "sel.copy",
    menu: ["select", 32],
    label: "Sao chép vùng chọn (điểm ảnh)",
    shortcut: "Ctrl+C",
    priority: HIGHEST_PRIORITY,
    // Selected pixels alone don't claim Ctrl+C: their layer must be selected too, and no keyframe
    // or list entry may be picked.
    when: () => arePixelsOnSelectedLayer() && actsOnPixels("copy"),
    enabled: hasSelection,
    run: () => PixelSel.copy(),
  },
  {
    id: "sel.cut",
    menu: ["select", 33],
    label: "Cắt vùng chọn ra lớp mới (và sao chép)",
    shortcut: "Ctrl+X",
    priority: HIGHEST_PRIORITY,
    when: () => arePixelsOnSelectedLayer() && actsOnPixels("cut"),
    enabled: hasSelection,
    run: () => PixelSel.cut(),
  },
  {
    id: "sel.paste",
    menu: ["select", 34],
    label: "Dán vùng chọn đã sao chép thành lớp mới",
    shortcut: "Ctrl+V",
    priority: HIGHEST_PRIORITY,
    // For the key, a filled pixel clipboard isn't enough: `clipKind` must name pixels as well.
    // `enabled` asks only for the clipboard.
    when: () => App.clipKind === "pixels" && isClipboardFilled(),
    enabled: isClipboardFilled,
    run: () => PixelSel.paste(),
  },
  {
    id: "sel.deselect",
    menu: ["select", 22],
    label: "Bỏ vùng chọn",
    shortcut: "Ctrl+D",
    priority: HIGHEST_PRIORITY,
    // Asks about "duplicate", so that Ctrl+D isn't used for deselecting while keyframes or a list
    // entry are picked.
    when: () => arePixelsOnSelectedLayer() && actsOnPixels("duplicate"),
    enabled: hasSelection,
    run: () => PixelSel.clear(),
  },
  {
    id: "sel.invert",
    menu: ["select", 21],
    label: "Đảo vùng chọn",
    shortcut: "Ctrl+Shift+I",
    // Inverting works without a selection, too: it then selects the whole layer. A result of false
    // therefore means that no suitable layer was found.
    run: () => orWarn(PixelSel.invert(), reasonNotToSelect("Chọn lớp ảnh / lớp vẽ trước")),
  },
  {
    id: "sel.all",
    menu: ["select", 20, "line"],
    label: "Chọn toàn bộ điểm ảnh của lớp",
    run: () => orWarn(PixelSel.selectAll(), reasonNotToSelect("Chọn lớp ảnh / lớp vẽ / video trước")),
  },
  {
    id: "sel.clearPixels",
    menu: ["select", 35],
    label: "Xóa điểm ảnh trong vùng chọn",
    shortcut: ["Delete", "Backspace"],
    priority: HIGHEST_PRIORITY,
    // Delete needs an active selection tool, so with the brush the key isn't claimed for pixels.
    // Unlike for copying, the pixels' layer doesn't have to be selected, as long as no other layer
    // is selected instead.
    when: () =>
      hasSelection() &&
      SELECTION_TOOLS.includes(App.state.tool) &&
      actsOnPixels("delete") &&
      !otherLayerSelected(),
    run: () => PixelSel.clearPixels(),
  },
  {
    id: "sel.fromPath",
    menu: ["select", 23],
    label: "Đường Bút → vùng chọn (thay thế)",
    shortcut: "Ctrl+Enter",
    priority: HIGHEST_PRIORITY,
    when: canPath,
    run: () => PixelSel.pathToSelection("replace"),
  },
  {
    id: "sel.fromPathAdd",
    menu: ["select", 24],
    label: "Đường Bút → cộng vào vùng chọn",
    shortcut: "Ctrl+Shift+Enter",
    priority: HIGHEST_PRIORITY,
    when: canPath,
    run: () => PixelSel.pathToSelection("add"),
  },
  {
    id: "sel.fromPathSub",
    menu: ["select", 25],
    label: "Đường Bút → trừ khỏi vùng chọn",
    shortcut: "Ctrl+Alt+Enter",
    priority: HIGHEST_PRIORITY,
    when: canPath,
    run: () => PixelSel.pathToSelection("sub"),
  },
];
// The spread comes last, so an entry with its own category would keep it.
for (const command of selectionCommands) commands.add({ category: "Vùng chọn", ...command });

menus.add({ id: "select", label: "Vùng chọn", order: 42 });
const isPathBegun = () => PixelSel.penPath().pts.length > 0;
escapeHandlers.add({
  id: "selection-pen",
  order: 20,
  isUnderWay: isPathBegun,
  // A begun path counts as under way with any tool, but is dropped only while the selection pen is
  // active. With another tool the path stays, and false is returned.
  run: () => {
    const drawing = App.state.tool === "selpen" && isPathBegun();
    if (drawing) PixelSel.penClear();
    return drawing;
  },
});
escapeHandlers.add({
  id: "pixel-selection",
  order: 30,
  isUnderWay: hasSelection,
  run: () => {
    // Read before clearing, because afterwards `hasSelection()` could no longer tell that there
    // was something to clear.
    const selected = hasSelection();
    if (selected) PixelSel.clear();
    return selected;
  },
});
