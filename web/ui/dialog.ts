import { util } from "../core/util";
import {
  type CloseReason,
  type DialogButton,
  type DialogHandle,
  type DialogOptions,
  type ToolkitApi,
  UI,
} from "./api";
import { iconButton } from "./icons";
import { pushModal, topModal } from "./modal";
import "./dialog.css";

const WIDTH = 460;

function footButton(def: DialogButton, close: () => void): HTMLElement {
  const onclick = () => (def.run ? def.run(close) : close());
  return util.h("button", { class: def.primary ? "btn primary" : "btn", type: "button", onclick }, def.label);
}

function closeButton(close: () => void): HTMLElement {
  const button = iconButton("close", "Đóng", close, 14);
  button.classList.add("dlg-x");
  return button;
}

/**
 * The click of a finger or pen comes after its release: closing earlier would let it hit what lay under the
 * dialog. A mouse press closes at once.
 */
function onBackdropPress(overlay: HTMLElement, close: () => void): void {
  let pressed = false;
  overlay.addEventListener("pointerdown", (event) => {
    const touching = event.pointerType === "touch" || event.pointerType === "pen";
    pressed = touching && event.target === overlay;
    if (!touching && event.target === overlay) close();
  });
  overlay.addEventListener("click", () => {
    if (pressed) close();
    pressed = false;
  });
}

/** Enter in the name presses the main button of the dialog. */
export function enterAnswers({ el }: DialogHandle, name: HTMLElement): void {
  name.addEventListener("keydown", (event) => {
    // The Enter that ends a word being composed belongs to the keyboard.
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    el.querySelector<HTMLElement>(".btn.primary")?.click();
  });
}

/** For a dialog that asks for one text: it can be typed at once, and Enter presses the main button. */
export function typeFirst(dialog: DialogHandle, input: HTMLInputElement): void {
  const { el } = dialog;
  enterAnswers(dialog, input);
  const take = () => {
    if (document.activeElement === input) return;
    input.focus();
    input.select();
  };
  // Escape or a press beside the fields leaves the text, and the next letters would be lost.
  input.addEventListener("blur", ({ relatedTarget }) => {
    if (!relatedTarget) setTimeout(() => el.contains(document.activeElement) || input.focus());
  });
  take();
  // The press that opened the dialog may still move the focus.
  setTimeout(take, 30);
}

/**
 * The focus must not stay on what lies below, where no key reaches it: Enter answers a dialog that was only read.
 * Returns what gives the focus back.
 */
function takeFocus(el: HTMLElement): () => void {
  const before = document.activeElement;
  const main = el.querySelector<HTMLElement>(".dlg-foot > .btn.primary");
  const take = () => {
    const onTop = topModal()?.el.contains(el);
    if (onTop && !el.contains(document.activeElement)) main?.focus({ preventScroll: true });
  };
  take();
  // The press that opened the dialog may still move the focus.
  setTimeout(take, 30);
  el.addEventListener("keydown", (event) => {
    // Enter means nothing to a box that was ticked last.
    if (event.key !== "Enter" || !(event.target as Element).matches("[type=checkbox], [type=radio]")) return;
    // Else it would also press the button that gets the focus back, and open the dialog again.
    event.preventDefault();
    main?.click();
  });
  return () => {
    if (document.activeElement === document.body && before instanceof HTMLElement)
      before.focus({ preventScroll: true });
  };
}

export const dialogs = {
  dialog(options: DialogOptions): DialogHandle {
    const { title = "", content, buttons = [], width = WIDTH, modal = false } = options;
    let closed = false;
    const close = (reason: CloseReason = "button") => {
      if (closed || options.canClose?.(reason) === false) return;
      closed = true;
      overlay.remove();
      pop();
      giveBack();
      options.onClose?.();
    };
    const body = util.h("div", { class: "dlg-body" }, content);
    const el = util.h(
      "div",
      {
        class: "dlg",
        role: "dialog",
        "aria-modal": "true",
        "aria-label": title,
        style: { width: `${width}px` },
      },
      util.h(
        "div",
        { class: "dlg-head" },
        util.h("div", { class: "dlg-title", text: title }),
        !modal && closeButton(() => close("x")),
      ),
      body,
      buttons.length > 0 &&
        util.h(
          "div",
          { class: "dlg-foot" },
          buttons.map((button) => footButton(button, () => close("button"))),
        ),
    );
    const overlay = util.h("div", { class: "dlg-overlay" }, el);
    if (!modal) onBackdropPress(overlay, () => close("overlay"));
    document.body.append(overlay);
    const pop = pushModal(
      modal ? { el: overlay } : { el: overlay, together: true, escape: () => close("escape") },
    );
    const giveBack = takeFocus(el);
    return { el, body, close };
  },

  confirm(message: string, okLabel = "Đồng ý", title = "Xác nhận"): Promise<boolean> {
    return new Promise((resolve) => {
      UI.dialog({
        title,
        width: 380,
        content: util.h("p", { text: message }),
        buttons: [
          { label: "Hủy" },
          {
            label: okLabel,
            primary: true,
            run(close) {
              resolve(true);
              close();
            },
          },
        ],
        onClose: () => resolve(false),
      });
    });
  },
} satisfies Partial<ToolkitApi>;
