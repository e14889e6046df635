import { button, h } from "./parts";

export interface Asking {
  text: string;
  yes: string;
  no: string;
  /** Initial text of the input field; undefined for a question without an input field. */
  value?: string;
  run(value: string): void;
}

/**
 * Returns a bar with a question, which replaces the dialog's buttons. The focus is on the input field, or on the "no"
 * button if there is no field.
 */
export function questionBar({ text, yes, no, value, run }: Asking, back: () => void): HTMLElement {
  const input =
    value === undefined ? undefined : h("input", { class: "f-input files-input", type: "text", value });
  const answer = () => {
    const given = input?.value.trim() ?? "";
    if (input && !given) return;
    back();
    run(given);
  };
  const stay = button(no, back);
  const bar = h(
    "div",
    { class: "dlg-foot files-ask", role: "alertdialog", "aria-label": text },
    h("span", { class: "files-text", text }),
    input,
    stay,
    button(yes, answer, "primary"),
  );
  queueMicrotask(() => {
    (input ?? stay).focus();
    input?.select();
  });
  return bar;
}
