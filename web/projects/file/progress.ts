import { util } from "../../core/util";
import { pushModal } from "../../ui/modal";
import type { ProgressBox } from "./api";
import "./progress.css";

function stopButton(stop: AbortController, hidden: boolean): HTMLElement {
  const onclick = () => stop.abort();
  return util.h("button", { class: "btn small", type: "button", onclick, hidden }, "Hủy");
}

export const progress = {
  progress(title: string, canStop = false): ProgressBox {
    const stop = new AbortController();
    const filled = util.h("div", { class: "svl-bar-in" });
    const text = util.h("div", { class: "svl-prog-txt" });
    const button = stopButton(stop, !canStop);
    const box = util.h(
      "div",
      { class: "svl-prog", role: "status" },
      util.h("div", { class: "svl-prog-title", text: title }),
      util.h("div", { class: "svl-bar" }, filled),
      util.h("div", { class: "svl-prog-foot" }, text, button),
    );
    const overlay = util.h("div", { id: "svl-progress", class: "dlg-overlay svl-prog-ov" }, box);
    document.body.append(overlay);
    const pop = pushModal({ el: overlay });
    return {
      signal: stop.signal,
      set(fraction, label) {
        filled.style.width = `${Math.round(util.clamp(fraction, 0, 1) * 100)}%`;
        if (label !== undefined) text.textContent = label;
      },
      showCancel(visible) {
        button.hidden = !visible;
      },
      close() {
        overlay.remove();
        pop();
      },
    };
  },
};
