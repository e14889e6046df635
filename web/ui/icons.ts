import { App } from "../core/app";
import { util } from "../core/util";
import "./api";
import { icons } from "./icon-shapes";

App.icons = icons;

App.registerIcon = (name, inner) => {
  icons[name] = inner;
};

App.icon = (name, size) => {
  if (!name) return "";
  if (name.startsWith("<")) return name;
  const inner = Object.hasOwn(icons, name) ? icons[name] : '<circle cx="12" cy="12" r="8"/>';
  const px = size || 16;
  return (
    `<svg class="ico" width="${px}" height="${px}" viewBox="0 0 24 24" fill="none" stroke="currentColor" ` +
    `stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round">${inner}</svg>`
  );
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
