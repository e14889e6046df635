import { App } from "../core/app";
import { util } from "../core/util";
import type { ToastKind, ToolkitApi } from "./api";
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

export const toasts = {
  toast(message: string, kind?: ToastKind): void {
    const list = noticeList();
    const toast = util.h("div", { class: kind ? `toast ${kind}` : "toast", text: message });
    list.append(toast);
    const shown = list.getElementsByClassName("toast");
    while (shown.length > MOST) shown[0]!.remove();
    const stays = kind === "error" ? ERROR_STAYS : STAYS;
    setTimeout(() => toast.classList.add("out"), stays);
    setTimeout(() => toast.remove(), stays + FADES);
    App.emit("ui:toast", { message, kind });
  },
} satisfies Partial<ToolkitApi>;
