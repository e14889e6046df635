import { util } from "../core/util";

/** A check box with its label, on a line of its own. */
export function checkLine(text: string, checked: boolean, set: (on: boolean) => void): HTMLLabelElement {
  const input = util.h("input", { type: "checkbox", checked });
  input.addEventListener("change", () => set(input.checked));
  return util.h("label", { class: "check-line" }, input, util.h("span", null, text));
}
