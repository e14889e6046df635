import { App } from "../../../core/app";
import { LAYER_MENU, type LayerMenuPart, type PopupMenuItem } from "../../../core/defs";
import type { Layer, MediaItem } from "../../../core/records";
import { commands, layerMenuItems, plugins } from "../../../core/registry";
import { mediaMenu } from "../../../panels/api";
import { deleteOnly } from "../../../shell/commands/targets";
import { UI } from "../../../ui/api";
import {
  extractFromLayer,
  extractFromMedia,
  extractSelected,
  isVideoClip,
  isVideoMedia,
  SILENT_NOTE,
} from "./audio";

interface LayerCommandItem extends PopupMenuItem {
  _cmdId?: string;
}

const PARTS = Object.entries(LAYER_MENU) as [LayerMenuPart, string][];

function commandsOf(part: LayerMenuPart): string[] {
  const own = commands.registered().filter(({ layerMenu }) => layerMenu?.[0] === part);
  return own.sort((a, b) => a.layerMenu![1] - b.layerMenu![1]).map(({ id }) => id);
}

function otherItems(part: LayerMenuPart): PopupMenuItem[] {
  const items: PopupMenuItem[] = [];
  layerMenuItems.each((entry) => {
    if (entry.part === part) items.push(...entry.items());
  });
  return items;
}

function item(id: string, layer?: Layer): LayerCommandItem {
  const { runOn } = commands.get(id) ?? {};
  const own: PopupMenuItem = layer && runOn ? { run: () => void runOn(layer) } : {};
  // The Delete key deletes selected keyframes, if there are any. In a menu of layers, the same command must delete the
  // layers.
  if (id === "edit.delete") own.run = () => deleteOnly("layers");
  return { ...UI.commandItem(id, own), _cmdId: id };
}

/**
 * Returns the context menu for layers: the most common commands, followed by submenus with all others. `layer`: the
 * layer on which the user opens the menu.
 */
function build(layer?: Layer): LayerCommandItem[] {
  const [top, ...flyouts] = PARTS.map(([part, label]) => ({
    label,
    submenu: [...commandsOf(part).map((id) => item(id, layer)), ...otherItems(part)],
  }));
  const others = commands
    .registered()
    .filter(({ contexts, layerMenu }) => !layerMenu && contexts?.includes("layer"));
  const all = [...flyouts, { label: "Khác", submenu: others.map(({ id }) => item(id, layer)) }];
  return [...top!.submenu, { separator: true }, ...all.filter(({ submenu }) => submenu.length)];
}

/** Returns the ids of all commands in a menu and its submenus. */
function flatten(items: LayerCommandItem[]): string[] {
  return items.flatMap((item) => {
    const inner = typeof item.submenu === "function" ? item.submenu() : item.submenu;
    return inner ? flatten(inner) : item._cmdId ? [item._cmdId] : [];
  });
}

export const LayerMenu = {
  build,
  flatten,
  isVideoClip,
  isVideoMedia,
  extractFromLayer,
  extractFromMedia,
  extractSelected,
};

declare module "../../../shell/api" {
  interface LayerMenuApi {
    flatten(items: PopupMenuItem[]): string[];
    extractFromMedia: typeof extractFromMedia;
    isVideoMedia: typeof isVideoMedia;
  }
}
App.LayerMenu = LayerMenu;

commands.add({
  id: "layer.extractAudio",
  menu: ["layer", 53],
  layerMenu: ["sound", 10],
  label: "Tách âm thanh",
  category: "Lớp",
  contexts: ["layer"],
  enabled: () => App.getSelectedLayers().some(isVideoClip),
  run: () => LayerMenu.extractSelected(),
});

function extract(item: MediaItem): void {
  if (item.audioTrack === false) {
    UI.toast(SILENT_NOTE, "warn");
    return;
  }
  const layer = App.edit("Tách âm thanh", () => extractFromMedia(item));
  if (layer) UI.toast(`Đã thêm lớp âm thanh “${layer.name}”.`);
}
mediaMenu.add({
  id: "extract-audio",
  order: 20,
  items: (item) => (isVideoMedia(item) ? [{ label: "Tách âm thanh", run: () => extract(item) }] : []),
});

plugins.add({
  id: "layer-menu",
  name: "Menu lớp",
  description:
    "Gom lệnh lớp thành nhóm sổ. Tách âm thanh từ clip / media video thành lớp audio, tắt tiếng clip gốc.",
});
