import { App } from "../core/app";
import {
  type CommandDef,
  LAYER_MENU,
  type LayerMenuPart,
  type MenuDef,
  type MenuItemDef,
  type MenuPlace,
  type PopupMenuItem,
} from "../core/defs";
import { commands, menuItems, menus } from "../core/registry";
import { util } from "../core/util";
import "../core/ports";
import logo from "../icon.svg";
import { UI } from "../ui/api";
import { updateTitle } from "./title";

function menuItem(def: MenuItemDef): PopupMenuItem {
  const { command, label, shortcut, run, submenu, checked, enabled } = def;
  if (!command) return { label, shortcut, run, submenu, checked, enabled };
  const changes = Object.entries({ label, submenu, checked, enabled }).filter(([, value]) => value);
  return UI.commandItem(command, Object.fromEntries(changes));
}

const hasSeveralPlaces = (places: NonNullable<CommandDef["menu"]>): places is readonly MenuPlace[] =>
  typeof places[0] !== "string";

/** Returns the menubar entries of a command, one for each of its places. */
function placed({ id, menu = [] }: CommandDef): MenuItemDef[] {
  const places = hasSeveralPlaces(menu) ? menu : [menu];
  return places.map(([menu, order, line]) => ({
    id,
    menu,
    order,
    command: id,
    separatorBefore: line === "line",
  }));
}

function rowsOf(defs: readonly MenuItemDef[]): PopupMenuItem[] {
  return defs.flatMap((def, i) =>
    def.separatorBefore && i > 0 ? [{ separator: true }, menuItem(def)] : [menuItem(def)],
  );
}

const partOf = ({ command }: MenuItemDef): LayerMenuPart =>
  commands.get(command ?? "")?.layerMenu?.[0] ?? "top";

/**
 * Groups the entries of the layer menu into submenus, because they wouldn't fit on the screen. The layers' context
 * menu has the same submenus.
 */
function layerRows(defs: readonly MenuItemDef[]): PopupMenuItem[] {
  const own = defs.filter((def) => partOf(def) === "top");
  const flyouts = Object.entries(LAYER_MENU).map(([part, label]) => ({
    label,
    submenu: defs.filter((def) => part !== "top" && partOf(def) === part).map(menuItem),
  }));
  const filled = flyouts.filter(({ submenu }) => submenu.length);
  return filled.length ? [...rowsOf(own), { separator: true }, ...filled] : rowsOf(own);
}

/** Returns the current entries of a menu. */
function menuItemsFor(menuId: string): PopupMenuItem[] {
  const defs = [...commands.registered().flatMap(placed), ...menuItems.registered()]
    .filter(({ menu }) => menu === menuId)
    .sort((a, b) => a.order - b.order);
  return menuId === "layer" ? layerRows(defs) : rowsOf(defs);
}

function openMenu(item: HTMLElement, id: string): void {
  const { left, bottom } = item.getBoundingClientRect();
  // Closing the menus also removes the highlight of the item whose menu was open.
  UI.closeMenus();
  UI.popupMenu(menuItemsFor(id), left, bottom);
  item.classList.add("open");
}

const popupOpen = () => document.querySelector(".menu-popup") !== null;

function menuElement(def: MenuDef): HTMLElement {
  const item = util.h("div", { class: "mb-item", dataset: { menu: def.id } }, def.label ?? def.id);
  item.addEventListener("click", () => {
    if (item.classList.contains("open") && popupOpen()) UI.closeMenus();
    else openMenu(item, def.id);
  });
  item.addEventListener("pointerenter", (event) => {
    // On touch screens, a tap sends `pointerenter` directly before `click`. If `pointerenter` opened the menu, the
    // click would close it again.
    if (event.pointerType === "touch") return;
    const open = document.querySelector(".mb-item.open");
    if (open && open !== item && popupOpen()) openMenu(item, def.id);
  });
  return item;
}

export function renderMenubar(bar: HTMLElement): void {
  bar.replaceChildren(
    util.h("button", { class: "mb-back", type: "button", onclick: () => App.Projects?.back?.() }, "← Dự án"),
    util.h("img", { class: "mb-logo", src: logo, width: 16, height: 16, alt: "Kivrel" }),
    ...menus.sorted().map(menuElement),
    util.h("div", { class: "mb-spacer" }),
    util.h("div", { class: "mb-title" }),
  );
  updateTitle();
}
