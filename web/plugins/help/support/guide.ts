/*
 * Shows the installation guide in a frame within a dialog, and keeps gestures and keys used in
 * that frame from leaving the editor. `App.Support` is read only when the guide is opened, so it
 * must be set by then. The dialog is also stored there for other code to reach.
 */
import { App } from "../../../core/app";
import { util } from "../../../core/util";
import type { SupportApi } from "../../../shell/api";
import { stayOnPage } from "../../../shell/keyboard/browser-keys";
import { UI } from "../../../ui/api";
import { stopPageGestures } from "../../../ui/page-gestures";
import "./guide.css";

export const guide: SupportApi["guide"] = () => {
  const support = App.Support!;
  const frame = util.h("iframe", {
    class: "kivrel-guide-frame",
    src: support.guideUrl,
    title: "Hướng dẫn cài đặt Kivrel",
  });
  // The frame shares its history with the editor: going back in the frame would leave the editor.
  frame.addEventListener("load", () => {
    // Runs for each page the frame loads, because listeners are lost with the old page. The page
    // must share the editor's origin, or the browser refuses access to its window.
    const page = frame.contentWindow!;
    stopPageGestures(page);
    page.addEventListener("keydown", stayOnPage, { capture: true });
  });
  const dialog = UI.dialog({
    title: `Hướng dẫn cài đặt & sao lưu — Kivrel ${App.version}`,
    width: 820,
    content: frame,
    buttons: [
      { label: support.label, run: () => void support.open() },
      { label: "Đóng", primary: true },
    ],
  });
  dialog.el.classList.add("kivrel-guide");
  support.guideDialog = dialog;
  return dialog;
};
