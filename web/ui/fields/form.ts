import type { SchemaItem } from "../../core/defs";
import { util } from "../../core/util";
import { type DialogContent, type Field, type SchemaAccessor, type ToolkitApi, UI } from "../api";
import { button, checkbox, color, range, select, text, textarea } from "./inputs";
import { number } from "./number";
import "./fields.css";

function bound(item: SchemaItem, accessor: SchemaAccessor): SchemaItem {
  if (item.type === "button") return { ...item };
  const key = item.key ?? "";
  return {
    ...item,
    get: () => (item.get ? item.get() : accessor.get(key)),
    set: (value, info) => (item.set ? item.set(value, info) : accessor.set(key, value)),
  };
}

/** Counts the ids that connect check boxes with their labels. */
let labelled = 0;

export const form = {
  field: { number, text, textarea, color, select, checkbox, range, button },

  row(label: string, content: DialogContent, extraClass = ""): HTMLElement {
    const control = util.h("div", { class: "prop-ctrl" }, content);
    const boxes = control.querySelectorAll<HTMLInputElement>("input[type=checkbox]");
    const name = util.h(boxes.length === 1 ? "label" : "span", { class: "prop-label", text: label });
    if (name instanceof HTMLLabelElement) name.htmlFor = boxes[0]!.id ||= `box${++labelled}`;
    return util.h("div", { class: `prop-row ${extraClass}`.trim() }, name, control);
  },

  buildSchema(container: HTMLElement, schema: readonly SchemaItem[], accessor: SchemaAccessor): Field[] {
    const fields: Field[] = [];
    for (const item of schema) {
      if (item.when?.() === false) continue;
      const type = item.type ?? "text";
      if (!Object.hasOwn(UI.field, type)) {
        console.warn("Kiểu field không hỗ trợ:", type);
        continue;
      }
      const field = UI.field[type as keyof ToolkitApi["field"]](bound(item, accessor));
      const label = item.label ?? "";
      fields.push(field);
      if (type === "button") container.append(field.el);
      else {
        field.input?.setAttribute("aria-label", label);
        const row = type === "checkbox" && item.inline ? field.el : UI.row(label, field.el);
        if (item.description) row.title = item.description;
        container.append(row);
      }
    }
    return fields;
  },
} satisfies Partial<ToolkitApi>;
