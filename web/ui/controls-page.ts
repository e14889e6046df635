/**
 * A page that shows every control in every state, for checking styles during development. The development
 * server has it at `/controls.html`.
 */
import "../core/env";
import "./error-guard";
import ".";
import { App } from "../core/app";
import type { PopupMenuItem, SchemaItem } from "../core/defs";
import { util } from "../core/util";
import { UI } from "./api";
import { iconEl } from "./icons";
import "./controls-page.css";

const { h } = util;
const LONG = "Ễ Ộ Ẵ Ữ: những lớp bị khóa sẽ không thể chỉnh sửa được nữa";

/**
 * CSS states that a script can't set, with their labels. `copyStates` copies the CSS rules of each state to a class
 * such as `.is-hover`.
 */
const STATES = { "": "Thường", hover: "Trỏ", active: "Nhấn", "focus-visible": "Tiêu điểm", disabled: "Tắt" };

function copyStates(): void {
  for (const sheet of document.styleSheets) {
    for (const rule of [...sheet.cssRules]) {
      if (!(rule instanceof CSSStyleRule)) continue;
      const selector = rule.selectorText.replace(/:(hover|active|focus-visible|focus)\b/g, ".is-$1");
      if (selector !== rule.selectorText)
        sheet.insertRule(`${selector} { ${rule.style.cssText} }`, sheet.cssRules.length);
    }
  }
}

function states(name: string, make: () => HTMLElement): HTMLElement[] {
  const cells = Object.keys(STATES).map((state) => {
    const element = make();
    if (state === "disabled") (element as HTMLButtonElement).disabled = true;
    else if (state) element.classList.add(`is-${state}`);
    if (state.startsWith("focus")) element.classList.add("is-focus");
    return h("div", null, element);
  });
  return [h("div", { class: "hint", text: name }), ...cells];
}

const button = (classes: string, text: string) => () => h("button", { class: classes }, text);
const iconButton = (classes: string) => () => h("button", { class: classes, html: App.icon("lock", 14) });

function stateTable(): HTMLElement {
  const heads = ["", ...Object.values(STATES)].map((text) => h("div", { class: "hint", text }));
  const options = () => h("select", { class: "f-input" }, h("option", null, "Ễ Ẵ chồng mờ"));
  const row = (classes: string) => () => h("div", { class: classes }, iconEl("film", 14), "Cảnh mở đầu");
  return h("div", { class: "states" }, [
    heads,
    states("btn", button("btn", "Hủy")),
    states("primary", button("btn primary", "Đồng ý")),
    states("danger", button("btn danger", "Xóa")),
    states("ghost", button("btn ghost", "Bỏ qua")),
    states("on", button("btn on", "Tự khóa")),
    states("small", button("btn small", "Đặt lại")),
    states("icon-btn", iconButton("icon-btn")),
    states("icon-btn on", iconButton("icon-btn on")),
    states("f-input", () =>
      h("input", { class: "f-input", value: "Ộ Ễ Ẵ tên lớp", style: { width: "110px" } }),
    ),
    states("select", options),
    states("checkbox", () => h("input", { type: "checkbox" })),
    states("checked", () => h("input", { type: "checkbox", checked: true })),
    states("range", () => h("input", { type: "range", style: { width: "100px" } })),
    states("color", () => h("input", { type: "color", value: "#ff9500" })),
    states("scrub", () => h("span", { class: "scrub", tabindex: 0 }, "128 px")),
    states("ui-row", row("ui-row")),
    states("ui-row selected", row("ui-row selected")),
    states("menu-item", () => h("div", { class: "menu-item" }, "Nhân đôi")),
  ]);
}

const schema: SchemaItem[] = [
  { type: "number", label: "Cỡ cọ", key: "size", min: 1, max: 500, suffix: " px" },
  { type: "number", label: "Độ mềm", key: "soft", step: 0.05 },
  { type: "range", label: "Độ trong suốt của lớp vẽ", key: "alpha", min: 0, max: 100, suffix: "%" },
  { type: "text", label: "Tên", key: "name", placeholder: "Tên lớp" },
  { type: "textarea", label: "Ghi chú", key: "note" },
  { type: "color", label: "Màu", key: "color" },
  {
    type: "select",
    label: "Chế độ hòa trộn",
    key: "mode",
    options: [["n", "Bình thường"], ["m", "Nhân"], 3],
  },
  { type: "checkbox", label: "Làm mượt nét", key: "smooth" },
  { type: "button", label: "Đặt lại", run: () => UI.toast("Đã đặt lại", "ok") },
];
const values: Record<string, unknown> = {
  size: 24,
  soft: 0.5,
  alpha: 80,
  color: "#30b0ff",
  mode: "m",
  smooth: true,
};
const accessor = {
  get: (key: string) => values[key],
  set(key: string, value: unknown) {
    values[key] = value;
  },
};

const form = (): HTMLElement => {
  const box = h("div");
  UI.buildSchema(box, schema, accessor);
  return box;
};

function section(): HTMLElement {
  const head = h("div", { class: "sec-head" }, iconEl("chevron", 12), "Biến đổi");
  const body = form();
  UI.collapse.bind("controls", head, body);
  return h("div", { class: "card" }, head, h("div", { class: "pad" }, body));
}

const menu: PopupMenuItem[] = [
  { label: "Cắt tại đầu phát", shortcut: "Ctrl+Shift+D" },
  { label: "Khóa lớp", checked: () => true },
  { label: "Dán", shortcut: "Ctrl+V", enabled: () => false },
  { separator: true },
  { label: "Chế độ hòa trộn", submenu: [{ label: "Bình thường", checked: () => true }, { label: "Nhân" }] },
  { label: "Mở hộp thoại", run: () => openDialog() },
];

function openDialog(): void {
  const buttons = [
    { label: "Hủy" },
    { label: "Hỏi", run: () => void UI.confirm(LONG) },
    { label: "Tạo", primary: true },
  ];
  UI.dialog({ title: "Thiết lập bố cục", content: form(), buttons });
}

function openMenu(event: MouseEvent): void {
  UI.popupMenu(menu, event.clientX, event.clientY);
}

function actions(): HTMLElement {
  const toast = (kind?: "ok" | "warn" | "error") => () =>
    UI.toast(kind === "error" ? `Lỗi: ${LONG}` : LONG, kind);
  const all: [string, (event: MouseEvent) => void][] = [
    ["Menu", openMenu],
    ["Hộp thoại", openDialog],
    ["Thông báo", toast()],
    ["Cảnh báo", toast("warn")],
    ["Báo lỗi", toast("error")],
    [
      "Lỗi ngoài",
      () =>
        setTimeout(() => {
          throw new Error("Thử thanh báo lỗi");
        }),
    ],
  ];
  return h(
    "div",
    { class: "actions" },
    all.map(([text, onclick]) => h("button", { class: "btn", onclick }, text)),
  );
}

function iconGrid(): HTMLElement {
  const cells = Object.keys(App.icons).map((name) =>
    h("div", null, iconEl(name, 24), iconEl(name, 14), name),
  );
  return h("div", { class: "icons" }, cells);
}

copyStates();
const texts = h(
  "div",
  { class: "card pad narrow" },
  `${LONG}. ${LONG}.`,
  h("p", { class: "hint", text: LONG }),
);
document
  .getElementById("app")
  ?.append(
    h(
      "div",
      { class: "sheet" },
      actions(),
      h("div", { class: "columns" }, stateTable(), section(), texts),
      iconGrid(),
    ),
  );
