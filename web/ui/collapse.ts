import { stored } from "../core/stored";
import type { CollapseStore } from "./api";

const KEY = "svl.collapse.v1";
const INNER_CONTROLS = "button, input, select";

function read(): Map<string, boolean> {
  const value = stored.read(KEY);
  return new Map(value && typeof value === "object" ? Object.entries(value) : []);
}

let folded = read();

function toggles(target: Element, only?: string): boolean {
  if (only) return !!target.closest(only);
  return !target.closest(INNER_CONTROLS) || !!target.closest(".card-fold");
}

/**
 * Makes a section head focusable, so that Enter and Space fold the section. Used for heads without a fold
 * button.
 */
function foldByKey(head: HTMLElement): void {
  head.tabIndex = 0;
  head.addEventListener("keydown", (event) => {
    if (event.target !== head || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    event.stopPropagation();
    head.click();
  });
}

export const collapse: CollapseStore = {
  get(key, def) {
    return Boolean(folded.get(key) ?? def);
  },

  set(key, value) {
    folded.set(key, value);
    stored.write(KEY, Object.fromEntries(folded));
  },

  reset() {
    folded = new Map();
    stored.remove(KEY);
  },

  all() {
    return Object.fromEntries(folded);
  },

  bind(key, head, body, def, options = {}) {
    const apply = (value: boolean) => {
      head.classList.toggle("collapsed", value);
      head.ariaExpanded = String(!value);
      body.hidden = value;
    };
    const toggle = () => {
      const value = !head.classList.contains("collapsed");
      apply(value);
      collapse.set(key, value);
    };
    apply(collapse.get(key, def));
    head.addEventListener("click", (event) => {
      if (toggles(event.target as Element, options.only)) toggle();
      // After a mouse click, remove the focus from the section's head, so that Space and Enter run shortcuts again.
      if (event.detail) head.blur();
    });
    if (!options.only && !head.querySelector(".card-fold")) foldByKey(head);
    return apply;
  },
};
