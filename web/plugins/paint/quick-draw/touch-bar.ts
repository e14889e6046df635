/*
 * Shows two touch controls on the viewer's stage: a foldable bar with sliders for the size and
 * opacity of the brush or eraser, and a button that drops the pixel selection. Each is built once,
 * when it is first to be shown and the stage exists, and afterwards only hidden, shown or updated.
 * App events drive these updates, so the render functions have to cope with being called
 * repeatedly and before anything is built.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Viewer } from "../../../panels/viewer/api";
import { Brush } from "../../../tools/brush/api";
import { type Field, UI } from "../../../ui/api";
import { QuickDraw, type QuickDrawApi } from "../quick-draw-api";

const { h } = util;

interface Bar {
  el: HTMLElement;
  toggle: HTMLButtonElement;
  sliders: HTMLElement;
  fields: Field[];
}

let bar: Bar | null = null;
let deselect: HTMLButtonElement | null = null;

/** Prevents presses on the bar from also painting on the picture below. */
const keepPresses = (element: HTMLElement) =>
  element.addEventListener("pointerdown", (event) => event.stopPropagation());

function slider(
  key: "size" | "opacity",
  label: string,
  max: () => number,
): { row: HTMLElement; field: Field } {
  const field = UI.field.range({
    min: 1,
    max: max(),
    step: 1,
    // The kind of tool is looked up at each call, so one slider serves both brush and eraser.
    get: () => Math.round(Brush.get(Brush.kindOfTool())[key]),
    set: (value: number) => {
      Brush.set(Brush.kindOfTool(), key, value);
      Viewer.drawOverlay();
    },
  });
  const input = field.input as HTMLInputElement;
  input.setAttribute("aria-label", label);
  const refresh = () => {
    // The limit must be set before the value, because a range input cuts its value to `max`: an
    // eraser size of 350 would show as 300 under the brush's limit.
    input.max = String(max());
    // The slider that has the focus is skipped, so that a refresh during a drag doesn't interfere
    // with the input in use.
    if (document.activeElement !== input) field.refresh();
  };
  // The new `refresh` replaces the field's own, so that code looping over the fields updates the
  // maximum too.
  return { row: h("label", { class: "size-bar-row" }, label, field.el), field: { ...field, refresh } };
}

function buildBar(stage: HTMLElement): Bar {
  const size = slider("size", "Cỡ", () => (Brush.kindOfTool() === "eraser" ? 400 : 300));
  const opacity = slider("opacity", "Đậm", () => 100);
  const toggle = h("button", {
    class: "btn",
    type: "button",
    title: "Thu gọn / mở thanh cỡ cọ",
    onclick: () => {
      QuickDraw.st.sizeBarOpen = !QuickDraw.st.sizeBarOpen;
      QuickDraw.save();
      QuickDraw.renderSizeBar();
    },
  });
  const sliders = h("div", { class: "size-bar-sliders" }, size.row, opacity.row);
  const el = h("div", { class: "size-bar" }, toggle, sliders);
  keepPresses(el);
  stage.append(el);
  return { el, toggle, sliders, fields: [size.field, opacity.field] };
}

function renderDeselect(): void {
  const { stage } = Viewer;
  const shown = Boolean(App.Touch?.on && App.PixelSel?.has());
  if (!deselect && shown && stage) {
    deselect = h(
      "button",
      {
        class: "btn touch-deselect",
        type: "button",
        title: "Bỏ vùng chọn (Ctrl+D)",
        onclick: () => {
          App.runCommand("sel.deselect");
          renderDeselect();
        },
      },
      "✕ Bỏ chọn",
    );
    keepPresses(deselect);
    stage.append(deselect);
  }
  if (deselect) deselect.hidden = !shown;
}

export const touchBar = {
  renderSizeBar() {
    const { stage } = Viewer;
    const painting = ["brush", "eraser"].includes(App.state.tool);
    // Only an explicit false turns the bar off. A missing setting counts as on.
    const shown = Boolean(App.Touch?.on && QuickDraw.st.sizeBar !== false && painting);
    if (!bar && shown && stage) bar = buildBar(stage);
    if (!bar) return;
    const open = QuickDraw.st.sizeBarOpen;
    bar.el.hidden = !shown;
    bar.sliders.hidden = !open;
    bar.toggle.textContent = open ? "◂" : "● Cỡ cọ";
    for (const field of bar.fields) field.refresh();
  },
} satisfies Partial<QuickDrawApi>;

const refreshAll = () => {
  QuickDraw.renderSizeBar();
  renderDeselect();
};
for (const event of ["tool:changed", "brush:changed"]) App.on(event, () => QuickDraw.renderSizeBar());
for (const event of ["pixelsel:changed", "history:changed"]) App.on(event, renderDeselect);
for (const event of ["ipad:changed", "app:ready"]) App.on(event, refreshAll);
