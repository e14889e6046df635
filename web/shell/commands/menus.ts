import { App } from "../../core/app";
import type { PopupMenuItem } from "../../core/defs";
import { Project } from "../../model/project/api";
import { SIZE_PRESETS } from "../size-presets";

const MENUS: [id: string, label: string, order: number][] = [
  ["file", "Tệp", 10],
  ["edit", "Chỉnh sửa", 20],
  ["comp", "Bố cục", 30],
  ["layer", "Lớp", 40],
  ["view", "Xem", 50],
  ["window", "Cửa sổ", 60],
  ["help", "Trợ giúp", 70],
];

/** Menu, order, command; "sep" puts a line before it. The free orders between belong to other features. */
const ITEMS: [menu: string, order: number, command: string, separator?: "sep"][] = [
  ["file", 10, "project.new"],
  ["file", 20, "project.open"],
  ["file", 30, "project.save"],
  ["file", 40, "project.import", "sep"],
  ["edit", 10, "edit.undo"],
  ["edit", 20, "edit.redo"],
  ["edit", 30, "edit.duplicate", "sep"],
  ["edit", 40, "edit.delete"],
  ["edit", 50, "edit.selectAll"],
  ["edit", 55, "edit.deselectAll"],
  ["edit", 56, "edit.deselectEverything"],
  ["edit", 60, "layer.split", "sep"],
  ["edit", 61, "layer.splitRow"],
  ["comp", 10, "comp.settings"],
  ["comp", 20, "comp.fitDuration"],
  ["layer", 20, "layer.split", "sep"],
  ["layer", 21, "layer.splitRow"],
  ["layer", 22, "layer.trimIn"],
  ["layer", 23, "layer.trimOut"],
  ["layer", 30, "layer.toFront", "sep"],
  ["layer", 31, "layer.forward"],
  ["layer", 32, "layer.backward"],
  ["layer", 33, "layer.toBack"],
  ["layer", 40, "layer.fit", "sep"],
  ["layer", 41, "layer.fill"],
  ["layer", 42, "layer.center"],
  ["layer", 50, "layer.toggleVisible", "sep"],
  ["layer", 51, "layer.toggleLock"],
  ["layer", 52, "layer.toggleMute"],
  ["layer", 60, "drawing.clear", "sep"],
  ["help", 10, "help.shortcuts"],
  ["help", 20, "help.plugins"],
  ["help", 30, "help.about", "sep"],
];

const exporters = (): PopupMenuItem[] =>
  App.reg.exporters.sorted().map((exporter) => ({
    label: exporter.label,
    run: () => (exporter.instant ? App.quickExport(exporter.id) : App.UI.exportDialog(exporter.id)),
  }));

const sizes = (): PopupMenuItem[] =>
  SIZE_PRESETS.map(({ label, width, height }) => ({
    label,
    run: () => App.edit("Kích thước bố cục", () => Project.setComp({ width, height })),
  }));

const newLayers = (): PopupMenuItem[] =>
  App.reg.layerTypes
    .registered()
    .filter((type) => type.creatable)
    .map((type) => App.UI.commandItem(`layer.new.${type.id}`));

const panels = (): PopupMenuItem[] =>
  App.reg.panels.registered().map((panel) => ({
    label: typeof panel.title === "function" ? panel.title() : panel.title,
    checked: () => App.UI.panelVisible(panel.id),
    run: () => App.UI.togglePanel(panel.id),
  }));

for (const [id, label, order] of MENUS) App.registerMenu({ id, label, order });
for (const [menu, order, command, separator] of ITEMS) {
  App.registerMenuItem({ menu, order, command, separatorBefore: separator === "sep" });
}
App.registerMenuItem({
  menu: "file",
  order: 50,
  label: "Xuất ra...",
  separatorBefore: true,
  submenu: exporters,
});
App.registerMenuItem({
  menu: "comp",
  order: 30,
  label: "Kích thước nhanh",
  separatorBefore: true,
  submenu: sizes,
});
App.registerMenuItem({ menu: "layer", order: 10, label: "Mới", submenu: newLayers });
App.registerMenuItem({ menu: "window", order: 10, label: "Bảng", submenu: panels });
