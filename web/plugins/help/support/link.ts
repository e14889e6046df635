/*
 * Opens the support chat, through the desktop host if there is one and otherwise in a new browser
 * window, and builds buttons that do the same. Both functions look up `App.Support` when they are
 * called.
 */
import { App } from "../../../core/app";
import type { SupportApi } from "../../../shell/api";
import { UI } from "../../../ui/api";

export const open: SupportApi["open"] = async () => {
  const { phone, url } = App.Support!;
  if (globalThis.svlNative) {
    // A rejected call becomes `ok: false`, so both kinds of failure lead to the message with the
    // phone number.
    const reply = await globalThis.svlNative.openExternal(url).catch(() => ({ ok: false }));
    if (!reply.ok) UI.toast(`Không mở được trình duyệt. Hãy nhắn Zalo số ${phone}`, "warn");
    return reply;
  }
  // With the feature "noopener", the browser wouldn't report whether it has opened the window.
  const opened = window.open(url, "_blank");
  // Cuts the new page's link back to the editor's window.
  if (opened) opened.opener = null;
  UI.toast(`Đang mở Zalo hỗ trợ (${phone})…`);
  return { ok: true, url, win: !!opened };
};

export const button: SupportApi["button"] = ({ cls, text, icon = true } = {}) => {
  const { label, url } = App.Support!;
  const element = document.createElement("button");
  element.type = "button";
  element.className = ["btn", "kivrel-support-btn", cls].filter(Boolean).join(" ");
  element.title = url;
  element.dataset.support = "1";
  // An empty `text` also falls back to the label.
  element.textContent = `${icon ? "💬 " : ""}${text || label}`;
  element.addEventListener("click", (event) => {
    event.preventDefault();
    // Keeps the click from elements around the button, which may react to clicks themselves.
    event.stopPropagation();
    void App.Support!.open();
  });
  return element;
};
