import { util } from "../core/util";
import type { ToastAction } from "./api";
import { iconButton } from "./icons";
import { noticeList } from "./toast";
import "./notice.css";

export interface Notice {
  close(): void;
}

/** Shows a message about a lasting state. It stays visible until `close` is called or the user closes it. */
export function showNotice(text: string, onClosed?: () => void, action?: ToastAction): Notice {
  const close = iconButton("close", "Đóng", () => {
    el.remove();
    onClosed?.();
  });
  const act =
    action && util.h("button", { class: "btn small", type: "button", onclick: action.run }, action.label);
  const el = util.h("div", { class: "notice", role: "alert" }, util.h("span", { text }), act, close);
  noticeList().prepend(el);
  return { close: () => el.remove() };
}
