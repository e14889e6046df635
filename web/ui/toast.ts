import { App } from "../core/app";
import { util } from "../core/util";
import type { ToastAction, ToastKind, ToolkitApi } from "./api";
import "./toast.css";

declare module "../core/events" {
  interface Events {
    /** A message was shown for a moment. */
    "ui:toast": { message: string; kind?: ToastKind };
  }
}

const MOST = 4;
const STAYS = 2200;
const ERROR_STAYS = 4500;
const ACTION_STAYS = 8000;
/** A letter takes so long to read. */
const LETTER = 45;
/** Some errors bring long texts of the system along. */
const LONGEST = 15_000;
/** From the start of the fade to the removal. */
const FADES = 500;

/** Where messages stand, the newest last. */
export function noticeList(): HTMLElement {
  const found = document.getElementById("toasts");
  if (found) return found;
  const made = util.h("div", { id: "toasts", role: "status" });
  document.body.append(made);
  return made;
}

/** Messages are put together in many places; the user sees one kind of quotation marks. */
const typographic = (text: string): string =>
  text.replace(/"([^"]*)"|«([^»]*)»/g, (_, a, b) => `“${a ?? b}”`);

/** Messages that only count on take the place of the one before. */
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
    if (counting && counting === withoutPercent(last?.textContent)) last!.remove();
    const toast = util.h("div", { class: kind ? `toast ${kind}` : "toast", text: message });
    if (action) toast.append(actionButton(action, toast));
    list.append(toast);
    const shown = list.getElementsByClassName("toast");
    while (shown.length > MOST) shown[0]!.remove();
    const least = action ? ACTION_STAYS : kind === "error" ? ERROR_STAYS : STAYS;
    const stays = util.clamp(message.length * LETTER, least, LONGEST);
    setTimeout(() => toast.classList.add("out"), stays);
    setTimeout(() => toast.remove(), stays + FADES);
    App.emit("ui:toast", { message, kind });
  },
} satisfies Partial<ToolkitApi>;
