/*
 * Adds two groups of controls to the toolbar while a drawing tool is active: one for the mode, one
 * for the look of shapes. The controls keep no state of their own. A choice goes to Shape,
 * directly or through applyLook, Shape reports the change by an event, and the handlers at the end
 * have the toolbar updated. The refresh functions then find the elements by their data attributes
 * and classes and set them from the current mode and style.
 */
import { App } from "../../../core/app";
import { toolbarWidgets } from "../../../core/registry";
import { typedNumber } from "../../../core/typed-number";
import { util } from "../../../core/util";
import { Viewer } from "../../../panels/viewer/api";
import { updateToolbar } from "../../../shell/toolbar";
import { Shape, type ShapeMode, type ShapeToolStyle } from "../shape-layer-api";
import { applyLook } from "./picked-look";
import { closeColors, type StylePart, toggleColors } from "./swatches";
import "./widgets.css";

const { h } = util;

const TOOLS = ["pen", "maskrect", "maskellipse"];
const drawing = () => TOOLS.includes(App.state.tool);

const MODES: [mode: ShapeMode, label: string, title: string][] = [
  [
    "auto",
    "Tự động",
    "Chưa chọn lớp → tạo lớp hình mới • chọn 1 lớp hình → thêm NHÓM hình mới (Hình 2, Hình 3…) vào lớp đó • chọn lớp khác → tạo mặt nạ",
  ],
  [
    "shape",
    "Hình",
    "Luôn vẽ HÌNH: đang chọn 1 lớp hình → thêm nhóm hình mới vào lớp đó • còn lại → tạo LỚP HÌNH mới (có tô màu, viền, Trim Paths)",
  ],
  ["mask", "Mặt nạ", "Luôn tạo MẶT NẠ trên lớp đang chọn"],
];

/**
 * The keys are the results of Shape.target, so a new result there needs a text here.
 */
const RESULT = { new: "→ lớp hình mới", add: "→ nhóm hình mới trong lớp", mask: "→ mặt nạ" };

toolbarWidgets.add({
  id: "shapemode",
  order: 50,
  visible: drawing,
  build(container) {
    container.append(
      h("span", { class: "hint shape-label" }, "Công cụ tạo:"),
      ...MODES.map(([mode, label, title]) => {
        const run = () => Shape.setMode(mode);
        return h(
          "button",
          { type: "button", class: "btn small", title, "data-mode": mode, onclick: run },
          label,
        );
      }),
      h("span", { class: "hint shape-result" }),
    );
  },
  refresh(container) {
    for (const button of container.querySelectorAll<HTMLElement>("[data-mode]")) {
      button.classList.toggle("on", button.dataset["mode"] === Shape.mode());
    }
    // The mode alone doesn't settle the result, as "auto" also depends on the selection, so the
    // target is asked anew on each refresh.
    container.querySelector(".shape-result")!.textContent = RESULT[Shape.target()];
  },
});

const PARTS = [
  { part: "fill", on: "fillOn", label: "Tô", title: "Tô màu bên trong hình (bật / tắt + chọn màu)" },
  { part: "stroke", on: "strokeOn", label: "Viền", title: "Nét viền (bật / tắt + chọn màu)" },
] as const;

function partControls({ part, on, label, title }: (typeof PARTS)[number]): HTMLElement[] {
  const check = h("input", { type: "checkbox", "data-on": on });
  // The "on" field name serves twice: as the style field to change here, and as the attribute by
  // which refresh finds the box again.
  check.addEventListener("change", () => applyLook(on, check.checked));
  const swatch = h("button", { type: "button", class: "shape-swatch", title, "aria-label": title });
  swatch.dataset["part"] = part;
  swatch.addEventListener("click", () => toggleColors(part, swatch));
  return [h("label", { class: "shape-part", title }, check, label), swatch];
}

/** Return the next smaller and larger stroke width: whole pixels, and half a pixel below 1. */
const thinner = (width: number) => (width > 1 ? Math.ceil(width) - 1 : 0.5);
/**
 * From 2.5 the steps lead to 2 and 3. From 1 the smaller width is 0.5, and from there the larger
 * one is 1 again.
 */
const thicker = (width: number) => Math.floor(width) + 1;

function widthControls(): HTMLElement[] {
  const step = (text: string, title: string, next: (width: number) => number) => {
    // Reads the width at the time of the click, so repeated clicks continue from the last result.
    const run = () => applyLook("width", next(Shape.toolStyle().width));
    return h("button", { type: "button", class: "icon-btn shape-step", title, onclick: run }, text);
  };
  const field = h("input", {
    class: "f-input shape-width",
    inputmode: "decimal",
    title: "Độ dày viền (px)",
    "aria-label": "Độ dày viền (px)",
  });
  field.addEventListener("keydown", (event) => {
    // Keeps typed keys from handlers further up, where letters such as Q or G could switch the
    // tool.
    event.stopPropagation();
    // Leaving the field makes the browser fire change if the text was edited, and that handler
    // applies the width.
    if (event.key === "Enter" || event.key === "Escape") field.blur();
  });
  field.addEventListener("change", () => {
    const width = typedNumber(field.value);
    // Text that gives no finite number changes no style, and the toolbar is just updated.
    if (Number.isFinite(width)) applyLook("width", width);
    else updateToolbar();
  });
  return [step("−", "Viền mỏng hơn", thinner), field, step("+", "Viền dày hơn", thicker)];
}

toolbarWidgets.add({
  id: "shapestyle",
  order: 51,
  // In mask mode the look has no use, so the controls disappear.
  visible: () => drawing() && Shape.mode() !== "mask",
  build(container) {
    container.title =
      "Kiểu cho HÌNH MỚI (lớp hình mới hoặc nhóm hình mới) — chọn trước khi vẽ, app nhớ cho lần sau. " +
      "Hình đang chọn cũng nhận màu và viền này; bỏ chọn (F2) nếu chỉ muốn đổi hình sắp vẽ.";
    container.append(
      h("span", { class: "hint shape-label" }, "Hình mới:"),
      ...PARTS.flatMap(partControls),
      h("span", { class: "hint shape-label" }, "Dày"),
      ...widthControls(),
    );
  },
  refresh(container) {
    const style = Shape.toolStyle();
    // In auto mode a drawing can still become a mask, for example with a selected layer of another
    // type. The controls then stay visible but are marked as unused.
    container.classList.toggle("shape-unused", Shape.target() === "mask");
    for (const check of container.querySelectorAll<HTMLInputElement>("[data-on]")) {
      check.checked = Boolean(style[check.dataset["on"] as keyof ShapeToolStyle]);
    }
    for (const swatch of container.querySelectorAll<HTMLElement>(".shape-swatch")) {
      const part = swatch.dataset["part"] as StylePart;
      swatch.style.backgroundColor = style[part];
      // The button keeps its colour when the part is switched off; the class alone shows that
      // state.
      swatch.classList.toggle("off", !style[`${part}On`]);
    }
    const field = container.querySelector<HTMLInputElement>(".shape-width")!;
    // While the user is typing, a refresh must not overwrite the unfinished text.
    if (document.activeElement !== field) field.value = String(style.width);
  },
});

App.on("shapestyle:changed", () => updateToolbar());
App.on("shapemode:changed", () => {
  updateToolbar();
  // The viewer's overlay is redrawn as well, which updating the toolbar alone doesn't request.
  Viewer.drawOverlay();
});
// A panel left open could outlive the buttons it belongs to, since they are shown for drawing
// tools only.
App.on("tool:changed", closeColors);

/** While the user draws shapes, choosing the main colour also sets the fill colour. */
let previousColor = App.state.fg;
App.on("color:changed", () => {
  const { fg } = App.state;
  // The event alone doesn't prove that the main colour is a new one. Without the comparison, a
  // separately chosen fill could be overwritten by an unchanged main colour.
  if (fg !== previousColor && drawing() && Shape.mode() !== "mask") applyLook("fill", fg);
  // Remembered even when nothing was applied, so a colour chosen with another tool doesn't count
  // as new once the user draws.
  previousColor = fg;
});
