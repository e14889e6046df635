import { App } from "../core/app";
import { util } from "../core/util";
import type { ToastAction, ToastKind, ToolkitApi } from "./api";
import "./toast.css";

declare module "../core/events" {
  interface Events {
    /** Emitted when a toast was shown. */
    "ui:toast": { message: string; kind?: ToastKind };
  }
}

const MAX_TOASTS = 4;
const MIN_DURATION_MS = 2200;
const MIN_ERROR_DURATION_MS = 4500;
const MIN_ACTION_DURATION_MS = 8000;
/** Milliseconds that a user needs to read one character of a message. */
const READING_MS_PER_CHARACTER = 45;
/**
 * Maximum time in milliseconds for which a message is shown. Long messages are shown longer, but some errors contain
 * very long texts from the operating system.
 */
const MAX_DURATION_MS = 15_000;
/** Duration of the fade-out with which a message disappears, in milliseconds. */
const FADE_MS = 500;

/** Returns the element that holds all toasts and notices, the newest last. Creates it if necessary. */
export function noticeList(): HTMLElement {
  const found = document.getElementById("toasts");
  if (found) return found;
  const made = util.h("div", { id: "toasts", role: "status" });
  document.body.append(made);
  return made;
}

/** Replaces straight and angled quotation marks by curly ones, so that all messages look alike. */
const typographic = (text: string): string =>
  text.replace(/"([^"]*)"|«([^»]*)»/g, (_, a, b) => `“${a ?? b}”`);

/**
 * Returns the message without its percentage, or undefined if it doesn't end in one. A progress message
 * replaces an earlier one that differs only in the percentage.
 */
const withoutPercent = (text: string | null | undefined): string | undefined =>
  text && /\d+ ?%$/.test(text) ? text.replace(/\d+ ?%$/, "%") : undefined;

function actionButton({ label, run }: ToastAction, toast: HTMLElement): HTMLElement {
  const onclick = () => {
    toast.remove();
    run();
  };
  return util.h("button", { class: "btn small", type: "button", onclick }, label);
}

export const toasts = {
  toast(text: string, kind?: ToastKind, action?: ToastAction): void {
    const message = typographic(text);
    const list = noticeList();
    const last = list.lastElementChild;
    const counting = withoutPercent(message);
    const isRepeated = last?.textContent === message;
    if (isRepeated || (counting && counting === withoutPercent(last?.textContent))) last!.remove();
    const toast = util.h("div", { class: kind ? `toast ${kind}` : "toast", text: message });
    if (action) toast.append(actionButton(action, toast));
    list.append(toast);
    const shown = list.getElementsByClassName("toast");
    while (shown.length > MAX_TOASTS) shown[0]!.remove();
    const least = action
      ? MIN_ACTION_DURATION_MS
      : kind === "error"
        ? MIN_ERROR_DURATION_MS
        : MIN_DURATION_MS;
    const stays = util.clamp(message.length * READING_MS_PER_CHARACTER, least, MAX_DURATION_MS);
    setTimeout(() => toast.classList.add("out"), stays);
    setTimeout(() => toast.remove(), stays + FADE_MS);
    App.emit("ui:toast", { message, kind });
  },
} satisfies Partial<ToolkitApi>;
