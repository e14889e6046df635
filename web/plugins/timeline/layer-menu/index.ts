import { App } from "../../../core/app";
import type { PopupMenuItem } from "../../../core/defs";
import { extractFromLayer, extractFromMedia, extractSelected, isVideoClip, isVideoMedia } from "./audio";
import { GROUPS, type MenuGroup, TOP } from "./groups";

interface LayerCommandItem extends PopupMenuItem {
  _cmdId?: string;
}

/** The commands of a group in menu order. */
function candidates(group: MenuGroup): string[] {
  const all = App.reg.commands.registered().map((command) => command.id);
  const byPrefix = all.filter((id) => group.prefixes?.some((prefix) => id.startsWith(prefix)));
  return [...new Set([...group.ids, ...byPrefix])];
}

function extras(group: MenuGroup): PopupMenuItem[] {
  try {
    return group.extra?.() ?? [];
  } catch (error) {
    console.error("[menu]", error);
    return [];
  }
}

/** The most used commands, then all others in flyouts; each command stands in one place only. */
function build(): LayerCommandItem[] {
  const placed = new Set<string>();
  const place = (id: string): LayerCommandItem[] => {
    if (placed.has(id) || !App.reg.commands.has(id)) return [];
    placed.add(id);
    return [{ ...App.UI.commandItem(id), _cmdId: id }];
  };
  const menu: LayerCommandItem[] = [...LayerMenu.TOP.flatMap(place), { separator: true }];
  const flyout = (label: string, submenu: PopupMenuItem[]) => {
    if (submenu.length) menu.push({ label, submenu });
  };
  for (const group of LayerMenu.GROUPS) {
    flyout(group.label, [...candidates(group).flatMap(place), ...extras(group)]);
  }
  const others = App.reg.commands.registered().filter((command) => command.contexts?.includes("layer"));
  flyout(
    "Khác",
    others.flatMap((command) => place(command.id)),
  );
  return menu;
}

/** The command ids of a built menu, flyouts included. */
function flatten(items: LayerCommandItem[]): string[] {
  return items.flatMap((item) => {
    const inner = typeof item.submenu === "function" ? item.submenu() : item.submenu;
    return inner ? flatten(inner) : item._cmdId ? [item._cmdId] : [];
  });
}

export const LayerMenu = {
  TOP,
  GROUPS,
  build,
  flatten,
  isVideoClip,
  isVideoMedia,
  extractFromLayer,
  extractFromMedia,
  extractSelected,
};

declare module "../../../core/ports" {
  interface LayerMenuApi {
    flatten(items: PopupMenuItem[]): string[];
    extractFromMedia: typeof extractFromMedia;
    isVideoMedia: typeof isVideoMedia;
  }
}
App.LayerMenu = LayerMenu;

App.registerCommand({
  id: "layer.extractAudio",
  label: "Tách âm thanh",
  category: "Lớp",
  contexts: ["layer"],
  enabled: () => App.getSelectedLayers().some(isVideoClip),
  run: () => LayerMenu.extractSelected(),
});
App.registerMenuItem({ menu: "layer", order: 53, command: "layer.extractAudio" });
App.registerPlugin({
  id: "layer-menu",
  name: "Menu lớp",
  description:
    "Gom lệnh lớp thành nhóm sổ. Tách âm thanh từ clip / media video thành lớp audio, tắt tiếng clip gốc.",
});
