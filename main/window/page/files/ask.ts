import { button, h } from "./parts";

export interface Asking {
  text: string;
  yes: string;
  no: string;
  /** The text to begin with, where one is asked for. */
  value?: string;
  run(value: string): void;
}

/** A question in place of the dialog's buttons. The harmless answer, or the text, has the focus. */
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
