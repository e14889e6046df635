import { App } from "../core/app";
import { util } from "../core/util";
import "./api";
import { iconMarkup, icons } from "./icon-shapes";

App.icons = icons;

App.registerIcon = (name, inner) => {
  icons[name] = inner;
};

App.icon = (name, size) => {
  if (!name) return "";
  return name.startsWith("<") ? name : iconMarkup(name, size || undefined);
};

/** The icon as a node, to stand beside texts; null without a name. */
export function iconEl(name: string, size?: number): Node;
export function iconEl(name: string | null | undefined, size?: number): Node | null;
export function iconEl(name: string | null | undefined, size?: number): Node | null {
  const template = document.createElement("template");
  template.innerHTML = App.icon(name, size);
  return template.content.firstChild;
}

/** A button that shows an icon alone; what it does can be read in its tooltip. */
export function iconButton(
  icon: string,
  title: string,
  onclick?: (event: MouseEvent) => void,
  size?: number,
): HTMLButtonElement {
  const props = { class: "icon-btn", type: "button", title, "aria-label": title, onclick };
  return util.h("button", props, iconEl(icon, size));
}
