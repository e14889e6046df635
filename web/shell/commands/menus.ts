import { App } from "../../core/app";
import type { PopupMenuItem } from "../../core/defs";
import { exporters, layerTypes, menuItems, menus, panels } from "../../core/registry";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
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

const exportKinds = (): PopupMenuItem[] =>
  exporters.sorted().map((exporter) => ({
    label: exporter.label,
    run: () => (exporter.instant ? App.quickExport(exporter.id) : UI.exportDialog(exporter.id)),
  }));

const sizes = (): PopupMenuItem[] =>
  SIZE_PRESETS.map(({ label, width, height }) => ({
    label,
    run: () => App.edit("Kích thước bố cục", () => Project.setComp({ width, height, ownSize: true })),
  }));

const newLayers = (): PopupMenuItem[] =>
  layerTypes
    .registered()
    .filter((type) => type.creatable)
    .map((type) => UI.commandItem(`layer.new.${type.id}`));

const panelList = (): PopupMenuItem[] =>
  panels.registered().map((panel) => ({
    label: typeof panel.title === "function" ? panel.title() : panel.title,
    checked: () => UI.panelVisible(panel.id),
    run: () => UI.togglePanel(panel.id),
  }));

for (const [id, label, order] of MENUS) menus.add({ id, label, order });
menuItems.add({
  id: "export",
  menu: "file",
  order: 50,
  label: "Xuất ra...",
  separatorBefore: true,
  submenu: exportKinds,
});
menuItems.add({
  id: "sizes",
  menu: "comp",
  order: 30,
  label: "Kích thước nhanh",
  separatorBefore: true,
  submenu: sizes,
});
menuItems.add({ id: "new-layers", menu: "layer", order: 10, label: "Mới", submenu: newLayers });
menuItems.add({ id: "panels", menu: "window", order: 10, label: "Bảng", submenu: panelList });
