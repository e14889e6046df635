import { util } from "../core/util";
import { UI } from "./api";
import { typeFirst } from "./dialog";

/** Opens a dialog that asks for a name. The dialog stays open as long as the name is empty. */
export function askName(
  title: string,
  start: string,
  run: (name: string) => void,
  { label = "OK", width = 340 } = {},
): void {
  const input = util.h("input", { type: "text", class: "f-input wide", value: start });
  const accept = (close: () => void) => {
    const name = input.value.trim();
    if (!name) return;
    run(name);
    close();
  };
  const dialog = UI.dialog({
    title,
    width,
    content: input,
    buttons: [{ label: "Hủy" }, { label, primary: true, run: accept }],
  });
  typeFirst(dialog, input);
}
