/*
 * Builds small page elements with `h`: an icon span filled with markup looked up by name, and a
 * button that never submits a form.
 */
import { dom } from "../../../../web/core/util/dom";
import { iconMarkup } from "../../../../web/ui/icon-shapes";

export const { h } = dom;

export const icon = (name: string, size?: number) =>
  h("span", { class: "files-icon", html: iconMarkup(name, size) });

export function button(label: string, onclick: () => void, more = ""): HTMLButtonElement {
  return h("button", { class: `btn ${more}`, type: "button", onclick }, label);
}
