import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { Anim } from "../../../model/anim/api";
import { UI } from "../../../ui/api";
import { focusNow } from "../../../ui/focus-now";
import { change, close, expressionOf, rebuild, remove } from "./edits";
import { errorOf } from "./errors";
import { keyOf } from "./running";
import { TEMPLATES } from "./templates";

const { h } = util;

/** Milliseconds after the last key press before the typed expression takes effect. */
const TYPING_PAUSE_MS = 350;
const INDENT = "  ";

const editorsOf = (key: string): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(".expr-editor")].filter((one) => one.dataset.key === key);

/** Puts the cursor into an expression's text field. */
export function focusEditor(layerId: string, prop: string): void {
  const area = editorsOf(keyOf(layerId, prop))[0]?.querySelector("textarea");
  if (area) focusNow(area);
}

function errorText(layerId: string, prop: string): string {
  const on = expressionOf(layerId, prop)?.on;
  const message = on ? errorOf(layerId, prop) : null;
  return message === null ? "" : `⚠ ${message} (đang dùng giá trị keyframe)`;
}

function showError(editor: HTMLElement, layerId: string, prop: string): void {
  editor.querySelector(".expr-error")!.textContent = errorText(layerId, prop);
}

App.on("expr:error", ({ key }) => {
  const [layerId, prop] = [key.slice(0, key.indexOf("|")), key.slice(key.indexOf("|") + 1)];
  for (const editor of editorsOf(key)) showError(editor, layerId, prop);
});

/** Creates the text field of the expression. The text takes effect while the user is typing, after short pauses. */
function textArea(layerId: string, prop: string, done: () => void) {
  const area = h("textarea", {
    class: "f-input wide expr-text",
    rows: 3,
    spellcheck: false,
    placeholder: 'Ví dụ: wiggle(2, 30)   hoặc   thisComp.layer("Tên").transform.position',
  });
  area.value = expressionOf(layerId, prop)?.text ?? "";
  let timer = 0;
  const commit = () => {
    clearTimeout(timer);
    timer = 0;
    change(layerId, prop, { text: area.value }, true);
    done();
  };
  const typed = () => {
    clearTimeout(timer);
    timer = window.setTimeout(commit, TYPING_PAUSE_MS);
  };
  area.addEventListener("input", typed);
  // Apply only text that was typed. Undo may have restored another text while the field still shows the old one.
  area.addEventListener("blur", () => {
    if (timer && area.value !== expressionOf(layerId, prop)?.text) commit();
    clearTimeout(timer);
    timer = 0;
  });
  area.addEventListener("keydown", (event) => {
    event.stopPropagation();
    if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      commit();
    } else if (event.key === "Tab") {
      event.preventDefault();
      area.setRangeText(INDENT, area.selectionStart, area.selectionEnd, "end");
      typed();
    } else if (event.key === "Escape" && !event.isComposing) area.blur();
  });
  return area;
}

function templateList(layerId: string, prop: string, choose: (text: string) => void): HTMLElement {
  const layer = App.getLayer(layerId);
  const kind = layer && Array.isArray(Anim.valueRaw(layer, prop, App.state.time)) ? "list" : "number";
  const options = [["", "Mẫu có sẵn..."], ...TEMPLATES.map(({ label }, i) => [String(i), label])];
  const { el } = UI.field.select({
    options: options as [string, string][],
    get: () => "",
    set(value) {
      const template = value === "" ? undefined : TEMPLATES[Number(value)];
      (el as HTMLSelectElement).value = "";
      if (template) choose(template[kind]);
    },
  });
  el.classList.add("expr-templates");
  return el;
}

const button = (label: string, title: string, onclick: () => void) =>
  h("button", { type: "button", class: "btn small", title, onclick }, label);

/** Creates the editor below a property's row, in which the user writes the expression. */
export function editor(layerId: string, prop: string): HTMLElement {
  const refresh = () => showError(block, layerId, prop);
  const area = textArea(layerId, prop, refresh);
  const on = h("input", { type: "checkbox" });
  on.checked = Boolean(expressionOf(layerId, prop)?.on);
  on.addEventListener("change", () => {
    change(layerId, prop, { on: on.checked });
    rebuild();
  });
  const choose = (text: string) => {
    area.value = text;
    on.checked = true;
    change(layerId, prop, { text, on: true });
    rebuild();
  };
  const bar = h(
    "div",
    { class: "expr-bar" },
    h("label", { title: "Bật/tắt biểu thức" }, on, " Bật biểu thức"),
    templateList(layerId, prop, choose),
    button("Xóa", "Xóa biểu thức này", () => remove(layerId, prop)),
    button("Đóng", "", () => close(layerId, prop)),
  );
  const block = h(
    "div",
    { class: "expr-editor" },
    bar,
    area,
    h("div", { class: "expr-error", role: "status" }),
  );
  block.dataset.key = keyOf(layerId, prop);
  refresh();
  return block;
}
