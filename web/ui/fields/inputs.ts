import { App } from "../../core/app";
import type { SchemaItem } from "../../core/defs";
import { util } from "../../core/util";
import type { Field } from "../api";
import { followSlider } from "../slider";

const HEX = /^#[0-9a-f]{6}$/i;

/** Keeps key presses inside the field, so that typing triggers no shortcuts. Escape leaves the field. */
function ownKeys<T extends HTMLElement>(input: T): T {
  input.addEventListener("keydown", (event) => {
    event.stopPropagation();
    if (event.key === "Escape" && !event.isComposing) input.blur();
  });
  return input;
}

/**
 * Makes a form field from an input element. The field's `refresh` function shows the current value, except while the
 * user is typing in the field.
 */
function formField<T extends HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>(
  input: T,
  def: SchemaItem,
): Field & { input: T } {
  const refresh = () => {
    if (document.activeElement !== input) input.value = String(def.get?.() ?? "");
  };
  refresh();
  return { el: input, input, refresh };
}

export function text(def: SchemaItem): Field {
  const input = ownKeys(
    util.h("input", { type: "text", class: "f-input wide", placeholder: def.placeholder }),
  );
  input.addEventListener("input", () => def.set?.(input.value));
  input.addEventListener("keydown", (event) => {
    if (event.key === "Enter" && !event.isComposing) input.blur();
  });
  return formField(input, def);
}

export function textarea(def: SchemaItem): Field {
  const input = ownKeys(util.h("textarea", { class: "f-input wide", rows: def.rows ?? 3 }));
  input.addEventListener("input", () => def.set?.(input.value));
  return formField(input, def);
}

export function select(def: SchemaItem): Field {
  const elementsOf = (options: SchemaItem["options"] = []) =>
    options.map((entry) => {
      const [value, label] = typeof entry === "object" ? entry : [entry, entry];
      return util.h("option", { value: String(value) }, label);
    });
  const input = ownKeys(util.h("select", { class: "f-input" }, elementsOf(def.options)));
  input.addEventListener("change", () => {
    def.set?.(input.value);
    // `set` may have refused the choice, so show the present value.
    if (def.get) input.value = String(def.get() ?? "");
  });
  const { allOptions } = def;
  if (!allOptions) return formField(input, def);
  const fill = () => {
    const { value } = input;
    input.replaceChildren(...elementsOf(allOptions()));
    input.value = value;
  };
  // Options are created when the user is about to open the list. `focus` is needed too, because the arrow keys choose
  // an option without opening the list.
  for (const event of ["pointerdown", "focus"]) input.addEventListener(event, fill);
  const field = formField(input, def);
  const refresh = () => {
    field.refresh();
    if (input.selectedIndex >= 0) return;
    fill();
    field.refresh();
  };
  refresh();
  return { ...field, refresh };
}

export function color(def: SchemaItem): Field {
  const input = util.h("input", { type: "color", class: "f-color" });
  input.addEventListener("input", () => def.set?.(input.value));
  const refresh = () => {
    const value = String(def.get?.());
    if (HEX.test(value)) input.value = value;
  };
  refresh();
  return { el: input, input, refresh };
}

export function checkbox(def: SchemaItem): Field {
  const input = util.h("input", { type: "checkbox" });
  const refresh = () => {
    input.checked = Boolean(def.get?.());
  };
  input.addEventListener("change", () => {
    def.set?.(input.checked);
    if (def.get) refresh();
  });
  refresh();
  return { el: input, input, refresh };
}

export function range(def: SchemaItem): Field {
  const { min, max, step = 1, suffix = "" } = def;
  const input = util.h("input", { type: "range", min, max, step });
  const value = util.h("span", { class: "f-value" });
  const show = (v: string | number) => {
    value.textContent = `${v}${suffix}`;
  };
  let changesSetting = false;
  input.addEventListener("input", () => {
    def.set?.(Number(input.value));
    changesSetting = !App.History?.open;
    show(input.value);
  });
  const refresh = () => {
    const v = Number(def.get?.()) || 0;
    input.value = String(v);
    show(Number(v.toFixed(3)));
  };
  refresh();
  followSlider(input, () => {
    const value = def.get?.();
    changesSetting = false;
    return () => {
      // The end of the drag has already restored the document. A setting that isn't part of the document is restored
      // here.
      if (changesSetting && value !== undefined) def.set?.(value);
      refresh();
    };
  });
  return { el: util.h("span", { class: "f-range" }, input, value), input, refresh };
}

export function button(def: SchemaItem): Field {
  const props = { type: "button", class: "btn small", onclick: () => def.run?.() };
  return { el: util.h("button", props, def.label ?? ""), refresh() {} };
}
