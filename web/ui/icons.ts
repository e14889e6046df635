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

/** Parsed icons, by their SVG markup. Copying a node is much faster than parsing the markup again. */
const readyIcons = new Map<string, Node | null>();

function parsed(markup: string): Node | null {
  const template = document.createElement("template");
  template.innerHTML = markup;
  return template.content.firstChild;
}

/** Creates an icon as a node that can stand beside text. Returns null if no name is given. */
export function iconEl(name: string, size?: number): Node;
export function iconEl(name: string | null | undefined, size?: number): Node | null;
export function iconEl(name: string | null | undefined, size?: number): Node | null {
  const markup = App.icon(name, size);
  let icon = readyIcons.get(markup);
  if (icon === undefined) readyIcons.set(markup, (icon = parsed(markup)));
  return icon?.cloneNode(true) ?? null;
}

/** Creates a button that shows only an icon. The tooltip and the accessible name say what the button does. */
export function iconButton(
  icon: string,
  title: string,
  onclick?: (event: MouseEvent) => void,
  size?: number,
): HTMLButtonElement {
  const props = { class: "icon-btn", type: "button", title, "aria-label": title, onclick };
  return util.h("button", props, iconEl(icon, size));
}
