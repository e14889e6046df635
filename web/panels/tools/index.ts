/*
 * Builds the docked panel that shows the current tool with its options and, below them, the two
 * colours and a palette. The panel keeps no values of its own: option values live in
 * `App.state.toolOpts` and colours in `App.state`, and the controls write there and are refreshed
 * from there. Each colour change made here ends in `setColour`, whose event updates both swatches.
 * A change of tool builds the option fields anew, whereas a change of their values only refreshes
 * the existing ones.
 */
import { App } from "../../core/app";
import { commands, panels } from "../../core/registry";
import { util } from "../../core/util";
import type { Field } from "../../ui/api";
import { UI } from "../../ui/api";
import { iconEl } from "../../ui/icons";
import { Viewer } from "../viewer/api";
import "./tools.css";

const { h } = util;
const NO_OPTIONS = "Công cụ này không có tuỳ chọn.";

type Colour = "fg" | "bg";

declare module "../../core/events" {
  interface Events {
    "color:changed": Record<string, never>;
  }
}

function setColour(which: Colour, value: string): void {
  App.state[which] = value;
  App.emit("color:changed", {});
}

/**
 * Writes `fg` directly and leaves the event to `setColour`, so listeners run once and already find
 * both colours exchanged. With red as `fg` and white as `bg`, the event arrives when `fg` is white
 * and `bg` is red.
 */
function swap(): void {
  const { fg, bg } = App.state;
  App.state.fg = bg;
  setColour("bg", fg);
}

/** All tools with the same option key share one value. */
const options = {
  get: (key: string) => App.state.toolOpts[key],
  // Redraws the overlay at once, because what the current tool draws there may depend on its
  // options.
  set: (key: string, value: unknown) => {
    App.state.toolOpts[key] = value;
    Viewer.drawOverlay();
  },
};

function toolSection(): { parts: HTMLElement[]; rebuild(): void } {
  const head = h("div", { class: "tool-head" });
  // Long hints are cut off after two lines, to leave space for the colour buttons below them on small screens. A
  // click shows the whole text.
  const hint = h("div", { class: "hint tool-hint", onclick: () => hint.classList.toggle("whole") });
  const box = h("div", { class: "tool-options" });
  let fields: Field[] = [];
  // Drops the old fields before looking for a tool. Without a tool, `refresh` then has an empty
  // list and doesn't touch fields that are no longer in the panel.
  const rebuild = () => {
    const tool = App.getTool();
    fields = [];
    box.replaceChildren();
    head.replaceChildren();
    if (!tool) return;
    head.append(iconEl(tool.icon ?? "star", 18), h("b", null, tool.label));
    hint.textContent = hint.title = tool.hint ?? "";
    if (tool.options.length) fields = UI.buildSchema(box, tool.options, options);
    else box.append(h("div", { class: "hint" }, NO_OPTIONS));
  };
  // Gestures in the viewer and the brush panel change the same option values, so the fields must be updated.
  const refresh = () => {
    for (const field of fields) field.refresh();
  };
  App.on("brush:changed", refresh);
  // Some tool options are stored in the selected layer. They also change in the properties panel and by undo.
  App.on("project:changed", () => {
    if (App.getTool()?.dynamicOptions) refresh();
  });
  return { parts: [head, hint, box], rebuild };
}

/** Creates a colour swatch that opens the browser's colour picker. */
function chooser(which: Colour, title: string): { el: HTMLElement; refresh(): void } {
  const input = h("input", { type: "color", title });
  // The `input` event fires while the user is still moving through the colour picker, so the
  // colour follows live and not only when the picker closes.
  input.addEventListener("input", () => setColour(which, input.value));
  // A click on a label activates the input inside it, so the whole swatch opens the picker.
  const el = h("label", { class: `swatch-${which}`, title }, input);
  const refresh = () => {
    el.style.backgroundColor = App.state[which];
    input.value = App.state[which];
  };
  return { el, refresh };
}

function paletteSwatch(colour: string): HTMLElement {
  const title = `${colour} (bấm: màu chính • Shift/chuột phải: màu phụ)`;
  return h("button", {
    class: "swatch",
    type: "button",
    title,
    style: { backgroundColor: colour },
    onclick: (event: MouseEvent) => setColour(event.shiftKey ? "bg" : "fg", colour),
    oncontextmenu: (event: MouseEvent) => {
      event.preventDefault();
      setColour("bg", colour);
    },
  });
}

function colourSection(): HTMLElement {
  const fg = chooser("fg", "Màu chính (bấm để đổi)");
  const bg = chooser("bg", "Màu phụ (bấm để đổi)");
  const palette = h("div", { class: "palette" });
  const refresh = () => {
    fg.refresh();
    bg.refresh();
  };
  const fill = () => palette.replaceChildren(...App.state.palette.map(paletteSwatch));
  const keep = () => {
    // Colours are compared as text, so the same spelling isn't saved twice.
    if (App.state.palette.includes(App.state.fg)) return;
    // The array is changed in place and no event reports it, so the buttons are rebuilt here.
    App.state.palette.push(App.state.fg);
    fill();
  };
  App.on("color:changed", refresh);
  // The event reports only later changes, so the current colours are shown by this call.
  refresh();
  fill();
  return h(
    "div",
    { class: "tool-colours" },
    h("div", { class: "tool-subtitle" }, "Màu"),
    h(
      "div",
      { class: "colour-pair" },
      h("div", { class: "colour-stack" }, bg.el, fg.el),
      h(
        "button",
        { class: "icon-btn", type: "button", title: "Đổi chỗ màu chính/phụ (X)", onclick: swap },
        "⇄",
      ),
      h("button", { class: "btn small", type: "button", onclick: keep }, "+ Lưu màu hiện tại"),
    ),
    palette,
  );
}

function create(body: HTMLElement): void {
  const tool = toolSection();
  body.classList.add("tools-panel");
  body.append(...tool.parts, colourSection());
  App.on("tool:changed", tool.rebuild);
  // If the options belong to the selected layer, another selection may need other fields, so they
  // are rebuilt and not just refreshed.
  App.on("selection:changed", () => {
    if (App.getTool()?.dynamicOptions) tool.rebuild();
  });
  commands.add({
    id: "color.swap",
    label: "Đổi chỗ màu chính/phụ",
    shortcut: "X",
    category: "Công cụ",
    run: swap,
  });
  tool.rebuild();
}

panels.add({ id: "tools", title: "Công cụ & Màu", dock: "right2", order: 10, create });
