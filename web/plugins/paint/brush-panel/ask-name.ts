/*
 * Shows a dialog with one text field and passes the trimmed name to `run`, then closes it.
 */
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";

/** Asks for a name; an empty one keeps the dialog open. */
export function askName(title: string, start: string, run: (name: string) => void): void {
  const input = util.h("input", { type: "text", class: "f-input wide", value: start });
  const accept = (close: () => void) => {
    const name = input.value.trim();
    if (!name) return;
    run(name);
    close();
  };
  const dialog = UI.dialog({
    title,
    width: 340,
    content: input,
    buttons: [{ label: "Hủy" }, { label: "OK", primary: true, run: accept }],
  });
  input.addEventListener("keydown", (event) => {
    // Keys typed into the name must not reach handlers of outer elements.
    event.stopPropagation();
    // While an input method is composing, Enter confirms its text and must not submit the name.
    if (event.key === "Enter" && !event.isComposing) accept(() => dialog.close());
    if (event.key === "Escape") dialog.close("escape");
  });
  setTimeout(() => {
    input.focus();
    input.select();
  }, 30);
}
