import { expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import type { FieldInfo, SchemaItem } from "../../core/defs";
import "..";
import { UI } from "../api";
import { applyTyped } from "../focus-now";
import { numberBox, numberIn } from "./number-box";

function number(def: SchemaItem, start: number) {
  let value = start;
  const infos: FieldInfo[] = [];
  const field = UI.field.number({
    ...def,
    get: () => value,
    set(v, info) {
      value = v;
      infos.push(info!);
    },
  });
  document.body.append(field.el);
  const display = field.el.querySelector<HTMLElement>(".scrub")!;
  display.setPointerCapture = () => {};
  const point = (type: string, x: number, more = {}) =>
    display.dispatchEvent(new PointerEvent(type, { clientX: x, bubbles: true, ...more }));
  const typing = () => field.el.querySelector("input");
  const press = (key: string) =>
    typing()?.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  const type = (text: string) => {
    point("pointerdown", 0);
    point("pointerup", 0);
    typing()!.value = text;
  };
  return { field, display, infos, point, type, typing, press, value: () => value };
}

test.each([
  { def: { step: 0.05 }, x: 3, keys: {}, shown: "1.15", value: 1.15 },
  { def: { step: 0.5 }, x: 3, keys: {}, shown: "2.5", value: 2.5 },
  { def: {}, x: 2, keys: {}, shown: "1", value: 1 },
  { def: { suffix: " px" }, x: -3, keys: {}, shown: "-2 px", value: -2 },
  { def: { max: 20 }, x: 3, keys: { shiftKey: true, ctrlKey: true }, shown: "20", value: 20 },
  { def: { decimals: 1 }, x: 4, keys: { ctrlKey: true }, shown: "1.4", value: 1.4 },
])("dragging a number by $x px with $def $keys shows $shown", ({ def, x, keys, shown, value }) => {
  const n = number(def, 1);
  n.point("pointerdown", 0);
  n.point("pointermove", x, keys);
  expect(n.display.textContent).toBe(shown);
  expect(n.value()).toBe(value);
  n.point("pointerup", x);
});

test.each([
  ["Escape", () => window.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }))],
  ["a browser that scrolls with the finger", () => window.dispatchEvent(new PointerEvent("pointercancel"))],
])("%s takes back what a drag has changed, to the last digit", (_, give) => {
  const n = number({}, 1.25);
  n.point("pointerdown", 0);
  n.point("pointermove", 9);
  expect(n.value()).toBe(10);
  give();
  n.point("pointermove", 20);
  n.point("pointerup", 20);
  expect([n.value(), n.display.textContent, n.typing()]).toEqual([1.25, "1", null]);
});

test("the setter learns which change begins a drag, and what was typed", () => {
  const n = number({}, 10);
  n.point("pointerdown", 0);
  n.point("pointermove", 5);
  n.point("pointermove", 1);
  n.point("pointerup", 1);
  expect(n.typing()).toBeNull();
  n.type("7");
  n.press("Enter");
  expect(n.infos).toEqual([
    { scrub: true, first: true, v0: 10 },
    { scrub: true, first: false, v0: 10 },
    { typed: true },
  ]);
});

test("a number that is saved while it is typed counts, and the typing can go on", () => {
  const n = number({ step: 0.1 }, 2);
  n.type("1,5");
  const box = n.typing()!;
  applyTyped(box);
  expect([n.value(), document.activeElement]).toEqual([1.5, box]);
  box.value = "2";
  box.blur();
  expect([n.value(), n.typing()]).toEqual([2, null]);
});

test("a number stays open while another window is used, but not if the focus has moved when the user returns", () => {
  for (const moves of [false, true]) {
    const n = number({}, 2);
    n.type("3");
    const box = n.typing()!;
    box.dispatchEvent(new FocusEvent("blur"));
    expect([n.value(), n.typing()]).toEqual([3, box]);
    // While the page isn't active, the browser moves the focus without an event.
    if (moves) vi.spyOn(document, "activeElement", "get").mockReturnValue(document.body);
    window.dispatchEvent(new FocusEvent("focus"));
    expect(n.typing()).toBe(moves ? null : box);
    vi.restoreAllMocks();
  }
});

test("typing takes a decimal comma, drops what is no number, and keeps the value on Escape or without a change", () => {
  const n = number({ step: 0.1, max: 100 }, 2.345);
  const keys = vi.fn();
  document.addEventListener("keydown", keys);
  n.type("abc");
  n.press("Enter");
  n.type("9");
  n.press("Escape");
  n.point("pointerdown", 0);
  n.point("pointerup", 0);
  expect(n.typing()!.value).toBe("2.3");
  n.typing()!.blur();
  expect(n.value()).toBe(2.345);
  n.type("1,5");
  n.typing()!.blur();
  expect(n.value()).toBe(1.5);
  n.type("500");
  n.press("Enter");
  expect(n.display.textContent).toBe("100.0");
  expect(n.field.el.children).toHaveLength(1);
  expect(keys).not.toHaveBeenCalled();
  document.removeEventListener("keydown", keys);
});

test("a field for whole numbers takes a point between thousands; half of a number is none", () => {
  const n = number({ max: 8000 }, 16);
  for (const [text, value] of [
    ["1.920", 1920],
    ["1.2.3", 1920],
  ] as const) {
    n.type(text);
    n.press("Enter");
    expect(n.value()).toBe(value);
  }
});

test("a box for numbers reads a comma in every browser, and steps with the arrow keys", () => {
  const box = numberBox(1, { min: 0.1, max: 2, step: 0.1 });
  box.value = "1,5";
  expect(numberIn(box)).toBe(1.5);
  const shown = ["ArrowUp", "ArrowDown", "ArrowDown"].map((key) => {
    box.dispatchEvent(new KeyboardEvent("keydown", { key }));
    return box.value;
  });
  expect(shown).toEqual(["1.6", "1.5", "1.4"]);
});

test("Escape leaves a text, unless it only ends a composed letter", () => {
  const { el } = UI.field.textarea({});
  document.body.append(el);
  el.focus();
  const press = (isComposing: boolean) =>
    el.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", isComposing, bubbles: true }));
  press(true);
  expect(document.activeElement).toBe(el);
  press(false);
  expect(document.activeElement).toBe(document.body);
  el.remove();
});

test("a form takes its own accessors first, leaves out what does not apply, and warns of unknown types", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const values: Record<string, unknown> = { mode: 2, color: "red", on: 0, name: "<b>x" };
  const own = vi.fn();
  const set = vi.fn();
  const box = document.createElement("div");
  const schema: SchemaItem[] = [
    { type: "select", label: "Kiểu", key: "mode", options: [1, 2, ["c", "Ba"]] },
    { type: "color", key: "color" },
    { type: "checkbox", key: "on", inline: true, label: "Bật" },
    { key: "name", set: own },
    { type: "text", key: "hidden", when: () => false },
    { type: "constructor" },
    { type: "button", label: "Chạy", run: own },
  ];
  const fields = UI.buildSchema(box, schema, { get: (key) => values[key], set });
  expect(warn.mock.calls).toEqual([["Kiểu field không hỗ trợ:", "constructor"]]);
  expect([...box.children].map((el) => el.className || el.tagName)).toEqual([
    "prop-row",
    "prop-row",
    "INPUT",
    "prop-row",
    "btn small",
  ]);
  const [mode, color, on, name] = fields.map((field) => field.input as HTMLInputElement);
  expect([mode.value, color.value, on.checked, name.value]).toEqual(["2", "#000000", false, "<b>x"]);
  mode.value = "1";
  mode.dispatchEvent(new Event("change"));
  name.dispatchEvent(new Event("input"));
  expect(set.mock.calls).toEqual([["mode", "1"]]);
  expect(own).toHaveBeenCalledWith("<b>x", undefined);

  document.body.append(box);
  name.focus();
  values.name = "khác";
  for (const field of fields) field.refresh();
  expect(name.value).toBe("<b>x");
  name.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  fields[3].refresh();
  expect(name.value).toBe("khác");
});

test("who goes from field to field by Tab types at once, without Enter", async () => {
  const [first, second] = [number({}, 7), number({ step: 0.01 }, 8)];
  first.display.focus();
  await userEvent.keyboard("42{Tab}-1,5{Tab}");
  expect([first.value(), second.value()]).toEqual([42, -1.5]);
  expect(second.display.textContent).toBe("-1.50");
  first.display.focus();
  first.point("pointerdown", 0);
  first.point("pointermove", 9);
  first.point("pointerup", 9);
  await userEvent.keyboard("5");
  expect([first.typing(), first.value()]).toEqual([null, 51]);
});

test("a long list is made when it is opened, or when its value is not among the few options there", () => {
  let value = "a";
  const allOptions = vi.fn(() => ["a", "b", "c"]);
  const field = UI.field.select({ options: ["a"], allOptions, get: () => value });
  const list = field.input as unknown as HTMLSelectElement;
  expect([list.value, list.options.length, allOptions.mock.calls.length]).toEqual(["a", 1, 0]);
  value = "c";
  field.refresh();
  expect([list.value, list.options.length]).toEqual(["c", 3]);
  document.body.append(list);
  allOptions.mockReturnValue(["a", "b", "c", "d"]);
  list.dispatchEvent(new PointerEvent("pointerdown"));
  expect([list.value, list.options.length]).toEqual(["c", 4]);
  list.remove();
});

test.each([
  ["a finger that scrolls the panel", new PointerEvent("pointercancel")],
  ["Escape", new KeyboardEvent("keydown", { key: "Escape" })],
])("%s gives a slider its old value back", (_, ending) => {
  let value = 12.25;
  const field = UI.field.range({ min: 0, max: 400, get: () => value, set: (v) => void (value = Number(v)) });
  document.body.append(field.el);
  const slider = field.el.querySelector("input")!;
  slider.dispatchEvent(new PointerEvent("pointerdown", { bubbles: true }));
  slider.value = "245";
  slider.dispatchEvent(new Event("input"));
  expect(value).toBe(245);
  window.dispatchEvent(ending);
  expect([value, slider.value, field.el.textContent]).toEqual([12.25, "12", "12.25"]);
});
