import { App } from "../../core/app";
import { util } from "../../core/util";

/** Each chooser keeps an input of its own, by which the browser can remember its folder. */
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
      // Otherwise choosing the same file again would be no change.
      input.value = "";
      resolve(files);
    };
    input.click();
  });
