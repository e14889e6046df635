/*
 * Shows a small colour panel under the fill or stroke button of the toolbar. A chosen colour goes
 * through applyLook, so it reaches the tool style and the selected shapes. The module variable
 * holds the one panel that can be open, and its close function removes the element together with
 * the window listeners.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Shape } from "../shape-layer-api";
import { applyLook } from "./picked-look";

const { h } = util;
const HEX = /^#[0-9a-f]{6}$/;
const GAP_PX = 4;

const QUICK = [
  "#ffffff",
  "#000000",
  "#4f8cff",
  "#ff4d4d",
  "#ffd45c",
  "#3fcf6e",
  "#ff8c1a",
  "#b36bff",
  "#7a7a7a",
  "#ff6fb5",
];

export type StylePart = "fill" | "stroke";

let open: { part: StylePart; close(): void } | null = null;

const offered = () =>
  [...new Set([...QUICK, ...App.state.palette].map((color) => color.toLowerCase()))].filter((color) =>
    HEX.test(color),
  );

function popup(part: StylePart, close: () => void): HTMLElement {
  const current = Shape.toolStyle()[part];
  const set = (color: string) => applyLook(part, color);
  const button = (color: string) =>
    h("button", {
      type: "button",
      class: color === current ? "swatch on" : "swatch",
      title: color,
      style: { backgroundColor: color },
      onclick() {
        set(color);
        close();
      },
    });
  const picker = h("input", { type: "color", value: current });
  // Input applies the colour while the user is still choosing, and change closes the panel at the
  // end.
  picker.addEventListener("input", () => set(picker.value));
  picker.addEventListener("change", close);
  return h(
    "div",
    { class: "shape-colors" },
    h("div", { class: "palette" }, offered().map(button)),
    h("label", { class: "shape-other", title: "Bảng chọn màu đầy đủ" }, picker, "Màu khác…"),
  );
}

/**
 * Opens the panel with quick colours below a colour button. If the panel is already open for this button, closes it.
 */
export function toggleColors(part: StylePart, swatch: HTMLElement): void {
  // Must be read before closing, which resets the variable.
  const wasOpen = open?.part === part;
  open?.close();
  if (wasOpen) return;
  const listening = new AbortController();
  const close = () => {
    listening.abort();
    element.remove();
    if (open?.close === close) open = null;
  };
  const element = popup(part, close);
  open = { part, close };
  document.body.append(element);
  const { left, bottom } = swatch.getBoundingClientRect();
  // The width can be measured only once the element is in the document. In a window of 400 px, a
  // panel of 180 px starts at 216 px at most.
  const rightmost = window.innerWidth - element.offsetWidth - GAP_PX;
  element.style.left = `${Math.max(GAP_PX, Math.min(left, rightmost))}px`;
  element.style.top = `${bottom + GAP_PX}px`;
  const options = { capture: true, signal: listening.signal };
  const outside = ({ target }: Event) => {
    // A press on a colour button is left to its click handler; closing here would make that click
    // open the panel again.
    if (!element.contains(target as Node) && !(target as Element).closest?.(".shape-swatch")) close();
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    // Captured at the window, so Escape closes the panel without reaching handlers further down.
    event.stopPropagation();
    close();
  };
  window.addEventListener("pointerdown", outside, options);
  window.addEventListener("keydown", press, options);
}

export const closeColors = (): void => open?.close();
