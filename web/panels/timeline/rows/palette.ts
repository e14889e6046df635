/*
 * Shows a popup for choosing the label colour of clips and writes the choice to the layers. A
 * click on a cell or a change of the colour input runs `choose`, which closes the popup and passes
 * the colour on for the given clips or for the whole row. The popup listens on the window while it
 * is open, and `tl.closePalette` holds the function that removes popup and listeners together.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Tracks } from "../../../model/tracks/api";
import type { Timeline } from "../timeline";
import "./palette.css";

const { h } = util;
const FIRST_CUSTOM = "#4aa3ff";
const WINDOW_MARGIN = 6;

export function setLabelColor(layerIds: readonly string[], color: string | null): void {
  App.edit("Màu nhãn", () => {
    for (const id of layerIds) {
      const layer = App.getLayer(id);
      if (!layer) continue;
      // Null removes the property instead of storing a value, so code that tests `labelColor` sees
      // a clip without its own colour.
      if (color) layer.labelColor = color;
      else delete layer.labelColor;
    }
  });
}

function cells(choose: (color: string | null) => void): HTMLElement {
  const cell = (color: string, title: string) =>
    h("button", {
      class: color ? "pal-cell" : "pal-cell none",
      type: "button",
      title,
      dataset: { color },
      style: color ? { background: color } : {},
      text: color ? "" : "∅",
      // The cell for the default colour has an empty string, which becomes null here.
      onclick: () => choose(color || null),
    });
  return h(
    "div",
    { class: "pal-grid" },
    cell("", "Mặc định (theo loại lớp)"),
    Tracks.LABELS.map(({ n, c }) => cell(c, n)),
  );
}

function place(popup: HTMLElement, x: number, y: number): void {
  // In a window 1280 wide, a popup of width 200 asked for at 1270 is moved to 1280 - 200 - 6 =
  // 1074. If the popup is larger than the window, the lower limit of 4 wins, so its start stays
  // visible.
  const inside = (at: number, size: number, room: number) =>
    Math.max(4, Math.min(at, room - size - WINDOW_MARGIN));
  popup.style.left = `${inside(x, popup.offsetWidth, innerWidth)}px`;
  popup.style.top = `${inside(y, popup.offsetHeight, innerHeight)}px`;
}

/** Opens the palette of label colours at a point of the window. Only one palette is open at a time. */
export function openPalette(
  tl: Timeline,
  ids: readonly string[],
  x: number,
  y: number,
  rowId?: string | null,
): void {
  tl.closePalette?.();
  // Without a row id this list is empty; the checkbox is then left out and `choose` uses `ids`.
  const rowIds = (rowId ? Tracks.clipsOf(rowId) : []).map((clip) => clip.id);
  const whole = h("input", { type: "checkbox" });
  const choose = (color: string | null) => {
    close();
    tl.api.setLabelColor(whole.checked ? rowIds : ids, color);
  };
  const custom = h("input", {
    type: "color",
    class: "pal-custom",
    title: "Màu tùy chọn",
    value: App.getLayer(ids[0])?.labelColor ?? FIRST_CUSTOM,
    onchange: () => choose(custom.value),
  });
  const popup = h(
    "div",
    { class: "tl-palette" },
    h("div", { class: "pal-title" }, "Màu nhãn"),
    cells(choose),
    h("div", { class: "pal-foot" }, "Tùy chọn:", custom),
    rowIds.length > 1 && h("label", { class: "pal-row" }, whole, " Áp dụng cho cả hàng"),
  );
  const onPress = (event: Event) => {
    if (!popup.contains(event.target as Node)) close();
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    // The listener runs in the capture phase on the window, so Escape closes only the palette and
    // doesn't reach handlers further down.
    event.stopPropagation();
    close();
  };
  window.addEventListener("keydown", onKey, true);
  // Delayed until the current event has been handled, so that a press that opens the palette
  // doesn't close it at once.
  const listening = setTimeout(() => window.addEventListener("pointerdown", onPress, true));
  const close = () => {
    // If the palette closes before the timer fires, the listener would otherwise be added
    // afterwards and stay on the window.
    clearTimeout(listening);
    window.removeEventListener("pointerdown", onPress, true);
    window.removeEventListener("keydown", onKey, true);
    popup.remove();
    tl.closePalette = null;
  };
  tl.closePalette = close;
  document.body.append(popup);
  // Must follow `append`, because the popup's measured size is 0 until it is in the document.
  place(popup, x, y);
}
