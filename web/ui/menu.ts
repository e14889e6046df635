import { App } from "../core/app";
import type { PopupMenuItem } from "../core/defs";
import { commands } from "../core/registry";
import { util } from "../core/util";
import { type ToolkitApi, UI } from "./api";
import { inOrder } from "./input-order";
import { followAim, forgetAim, whenMeant } from "./menu-aim";
import "./menu.css";

const BASE_Z_INDEX = 11000;
const WINDOW_MARGIN_PX = 4;

/** The open menus by level: the menu itself, its submenu, and so on. */
const open: HTMLElement[] = [];
/** For each open submenu, the menu row from which it was opened. */
const parents = new WeakMap<HTMLElement, HTMLElement>();

function closeFrom(level: number): void {
  for (const menu of open.splice(level)) {
    menu.remove();
    parents.get(menu)?.classList.remove("open");
  }
}

/**
 * Hides a press and the click that follows it from the rest of the page, so that closing a menu triggers
 * nothing below.
 */
function swallow(press: PointerEvent): void {
  const hiding = new AbortController();
  const options = { capture: true, signal: hiding.signal };
  const hideEvent = (event: UIEvent) => {
    // Clicks made by keys or scripts have no `detail` and pass through.
    if (event.type === "click" && !event.detail) return;
    event.preventDefault();
    event.stopPropagation();
  };
  hideEvent(press);
  for (const type of ["mousedown", "mouseup", "click"] as const)
    window.addEventListener(type, hideEvent, options);
  // The browser sends the click directly after the release of the pointer. Stop hiding events from the page a moment
  // later, so that the next click works again.
  const stopHiding = () => setTimeout(() => hiding.abort());
  for (const type of ["pointerup", "pointercancel"] as const)
    window.addEventListener(type, stopHiding, options);
}

/**
 * Closes the menus when the user presses outside them. A press of the secondary button still reaches the page, where
 * it may open another menu.
 */
function onPress(event: PointerEvent): void {
  if ((event.target as Element).closest?.(".menu-popup, .mb-item")) return;
  UI.closeMenus();
  if (event.button === 0) swallow(event);
}

/** Closes the menus when Escape is pressed, and hides the key press from the rest of the editor. */
function onKey(event: KeyboardEvent): void {
  if (event.key !== "Escape") return;
  event.preventDefault();
  event.stopPropagation();
  UI.closeMenus();
}

function openSubmenu(row: HTMLElement, submenu: NonNullable<PopupMenuItem["submenu"]>, level: number): void {
  if (row.classList.contains("open")) return;
  const { left, right, top } = row.getBoundingClientRect();
  const items = typeof submenu === "function" ? submenu() : submenu;
  parents.set(UI.popupMenu(items, right - 2, top - 4, level + 1, { flipLeft: left }), row);
  row.classList.add("open");
}

function menuRow(item: PopupMenuItem, level: number): HTMLElement {
  const { submenu } = item;
  const disabled = item.enabled?.() === false;
  const classes = ["menu-item", disabled && "disabled", submenu && "has-sub"].filter(Boolean).join(" ");
  const row = util.h(
    "div",
    { class: classes },
    util.h("span", { class: "mi-check", text: item.checked?.() ? "✓" : "" }),
    util.h("span", { class: "mi-label", text: item.label ?? "" }),
    util.h("span", { class: "mi-key", text: item.shortcut ?? "" }),
    util.h("span", { class: "mi-arrow", text: submenu ? "▸" : "" }),
  );
  if (disabled) return row;
  row.addEventListener("pointerenter", (event) => {
    const beside = open[level + 1];
    if (beside && parents.get(beside) === row) forgetAim();
    else if (!submenu) whenMeant(event, beside, () => closeFrom(level + 1));
    else if (event.pointerType !== "touch") whenMeant(event, beside, () => openSubmenu(row, submenu, level));
  });
  row.addEventListener("click", (event) => {
    if (submenu) {
      event.stopPropagation();
      openSubmenu(row, submenu, level);
      return;
    }
    // The menus close before the action starts, because the action may open a dialog or another menu. The action must
    // not start later than this click: it may open a text field, and the user may begin to type right away.
    UI.closeMenus();
    item.run?.();
  });
  return row;
}

/** Puts the menu at (x, y), moved and shortened so that it stays inside the window. */
function place(menu: HTMLElement, x: number, y: number, flipLeft?: number): void {
  const W = window.innerWidth;
  const H = window.innerHeight;
  if (flipLeft !== undefined) {
    // A submenu must not cover the row it belongs to, or the next click would hit a random entry. So its
    // width is limited.
    menu.style.setProperty(
      "--room",
      `${Math.max(W - WINDOW_MARGIN_PX - x, flipLeft + 2 - WINDOW_MARGIN_PX)}px`,
    );
  }
  let box = menu.getBoundingClientRect();
  if (box.height > H - 60) {
    y = Math.max(WINDOW_MARGIN_PX, Math.min(y, 32));
    Object.assign(menu.style, { maxHeight: `${H - y - 6}px`, overflowY: "auto" });
    box = menu.getBoundingClientRect();
  }
  const beside = flipLeft === undefined ? W - box.width - WINDOW_MARGIN_PX : flipLeft - box.width + 2;
  if (x + box.width > W - WINDOW_MARGIN_PX) x = beside;
  if (y + box.height > H - WINDOW_MARGIN_PX) y = H - box.height - WINDOW_MARGIN_PX;
  menu.style.left = `${Math.max(WINDOW_MARGIN_PX, x)}px`;
  menu.style.top = `${Math.max(WINDOW_MARGIN_PX, y)}px`;
}

export const menus = {
  popupMenu(
    items: readonly PopupMenuItem[],
    x: number,
    y: number,
    level = 0,
    options: { flipLeft?: number } = {},
  ): HTMLElement {
    closeFrom(level);
    const menu = util.h(
      "div",
      { class: level > 0 ? "menu-popup menu-sub" : "menu-popup", style: { zIndex: BASE_Z_INDEX + level } },
      items.map((item) => (item.separator ? util.h("div", { class: "menu-sep" }) : menuRow(item, level))),
    );
    menu.addEventListener("pointerenter", forgetAim);
    document.body.append(menu);
    place(menu, x, y, options.flipLeft);
    open.push(menu);
    if (level === 0) {
      document.addEventListener("pointerdown", onPress, true);
      document.addEventListener("pointermove", followAim, true);
      window.addEventListener("keydown", onKey, true);
    }
    return menu;
  },

  closeMenus(): void {
    closeFrom(0);
    forgetAim();
    document.removeEventListener("pointerdown", onPress, true);
    document.removeEventListener("pointermove", followAim, true);
    window.removeEventListener("keydown", onKey, true);
    for (const item of document.querySelectorAll(".mb-item.open")) item.classList.remove("open");
  },

  commandItem(id: string, overrides?: Partial<PopupMenuItem>): PopupMenuItem {
    const command = commands.get(id);
    if (!command) return { label: id, enabled: () => false };
    return {
      label: command.label,
      shortcut: App.Keyboard?.label(id),
      enabled: command.enabled,
      checked: command.checked,
      run: () => inOrder(() => App.runCommand(id)),
      ...overrides,
    };
  },

  shortcutLabel(spec: string | string[] | null | undefined): string {
    return (Array.isArray(spec) ? spec[0] : spec) ?? "";
  },
} satisfies Partial<ToolkitApi>;
