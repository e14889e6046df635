/**
 * Touch mode makes the editor usable with fingers and a pen. It adds gestures, large buttons, on-screen modifier
 * keys, and panels that slide in from the side.
 */
import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import { UI } from "../../../ui/api";
import { Touch } from "../touch-mode-api";
import { barMembers } from "./bar/bar";
import { hideMods } from "./bar/mods-panel";
import { drawers } from "./drawers";
import { mode } from "./mode";
import { mods, noMods } from "./mods";
import { fingerText, readSettings, writeSettings } from "./settings";
import { tapButton } from "./tap-button";
import { timelinePinch } from "./timeline-pinch";
import "./bar/bar.css";
import "./drawers.css";

Object.assign(Touch, {
  st: readSettings(),
  save: () => writeSettings(Touch.st),
  mods: noMods(),
  penSeen: false,
  penDown: false,
  lastPenUp: Number.NEGATIVE_INFINITY,
  multi: false,
  fingerText: () => fingerText(Touch.st.finger),
  _tapBtn: tapButton,
  ...mode,
  ...mods,
  ...barMembers,
  ...drawers,
  ...timelinePinch,
});

// Prevents Safari from zooming the whole page. Fingers zoom only the picture and the timeline.
for (const type of ["gesturestart", "gesturechange", "gestureend"])
  window.addEventListener(type, (event) => Touch.on && event.preventDefault(), { passive: false });

commands.add({
  id: "view.ipadMode",
  label: "Chế độ iPad (cảm ứng, Apple Pencil)",
  category: "Xem",
  menu: ["view", 90, "line"],
  checked: () => Touch.on,
  run() {
    Touch.set(Touch.on ? "off" : "on");
    const state = Touch.on ? "BẬT" : "TẮT";
    UI.toast(`Chế độ iPad: ${state} (chọn "Tự động" trong Cài đặt chế độ iPad để tự bật trên máy cảm ứng)`);
  },
});
commands.add({
  id: "view.ipadMods",
  label: "Hiện / ẩn phím ảo Shift / Ctrl / Alt",
  category: "Xem",
  menu: ["view", 92],
  enabled: () => Touch.on,
  run: () => hideMods(!Touch.st.modsHidden),
});

plugins.add({
  id: "ipad-mode",
  name: "Chế độ iPad (cảm ứng + Apple Pencil) — v1.11",
  description: "Cử chỉ chạm, bút, thanh cảm ứng, phím ảo, ngăn kéo bảng.",
});

App.on("app:ready", () => Touch.apply(Touch.shouldBeOn()));
