import { util } from "../core/util";
import {
  type CloseReason,
  type DialogButton,
  type DialogHandle,
  type DialogOptions,
  type ToolkitApi,
  UI,
} from "./api";
import { focusNow, typeNow } from "./focus-now";
import { iconButton } from "./icons";
import { pushModal } from "./modal";
import "./dialog.css";

const DEFAULT_WIDTH_PX = 460;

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
 * Closes the dialog when the user presses beside it. A mouse press closes it at once. Touch and pen wait for
 * the click, which comes after the release: with the dialog already closed, this click would hit whatever
 * lies below.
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

/** Makes Enter in the text field `name` press the dialog's main button. */
export function enterAnswers({ el }: DialogHandle, name: HTMLElement): void {
  name.addEventListener("keydown", (event) => {
    // While an input method composes a word, Enter only confirms that word.
    if (event.key !== "Enter" || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    el.querySelector<HTMLElement>(".btn.primary")?.click();
  });
}

/**
 * Prepares a dialog that asks for a single text: the field has the focus, and Enter presses the main button.
 */
export function typeFirst(dialog: DialogHandle, input: HTMLInputElement): void {
  const { el } = dialog;
  enterAnswers(dialog, input);
  // After Escape or a press beside the field, no element has the focus. Focus the field again, or the next letters
  // would be lost.
  input.addEventListener("blur", ({ relatedTarget }) => {
    if (!relatedTarget) queueMicrotask(() => el.contains(document.activeElement) || input.focus());
  });
  typeNow(input);
}

/**
 * Moves the focus from the page below to the dialog's main button, so that Enter confirms the dialog. Returns
 * a function that gives the focus back.
 */
function takeFocus(el: HTMLElement): () => void {
  const before = document.activeElement;
  const main = el.querySelector<HTMLElement>(".dlg-foot > .btn.primary");
  if (main) focusNow(main, { preventScroll: true });
  el.addEventListener("keydown", (event) => {
    // By default, Enter in a check box or radio button does nothing. Here it presses the dialog's main button.
    if (event.key !== "Enter" || !(event.target as Element).matches("[type=checkbox], [type=radio]")) return;
    // When the dialog closes, the button that opened it gets the focus back. By default, the browser would apply the
    // same key press to this button, which would open the dialog again.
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
    const { title = "", content, buttons = [], width = DEFAULT_WIDTH_PX, modal = false } = options;
    let closed = false;
    const close = (reason: CloseReason = "button") => {
      if (closed || options.canClose?.(reason) === false) return;
      closed = true;
      overlay.remove();
      closeModal();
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
    const closeModal = pushModal(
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
