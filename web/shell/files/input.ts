import { App } from "../../core/app";
import { util } from "../../core/util";

/**
 * Returns the file input with this id. Each kind of dialog has its own input, so that the browser can remember a
 * folder for each.
 */
function inputFor(id: string): HTMLInputElement {
  const found = document.getElementById(id);
  if (found instanceof HTMLInputElement) return found;
  const input = util.h("input", { type: "file", id, hidden: true });
  document.body.append(input);
  return input;
}

App._pickInput = (pickerId, accept = "", multiple = false) =>
  new Promise((resolve) => {
    const input = inputFor(pickerId);
    Object.assign(input, { accept, multiple });
    input.onchange = input.oncancel = () => {
      const files = [...(input.files ?? [])];
      // Clear the input, or choosing the same file again would trigger no event.
      input.value = "";
      resolve(files);
    };
    input.click();
  });
