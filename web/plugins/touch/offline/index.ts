/**
 * Makes the program work without a network. A service worker stores all its files and installs new versions after a
 * backup. Also adds functions that tablets lack, such as saving under a chosen name.
 */
import { App } from "../../../core/app";
import { commands, plugins } from "../../../core/registry";
import { startSteps } from "../../../shell/start";
import { PWA } from "../offline-api";
import { autosaving } from "./autosave";
import { backups } from "./backups";
import { openDialog } from "./dialog";
import { naming } from "./save-dialog";
import { db } from "./store";
import { showBanner, updates } from "./update";
import { register, worker } from "./worker";
import "./offline.css";

const members: typeof PWA = {
  ver: App.version,
  db,
  standalone: () =>
    Boolean((navigator as { standalone?: boolean }).standalone) ||
    matchMedia("(display-mode: standalone)").matches,
  dialog: openDialog,
  ...autosaving,
  ...backups,
  ...naming,
  ...updates,
  ...worker,
};
Object.assign(PWA, members);

plugins.add({
  id: "ipad-pwa",
  name: "PWA iPad: ngoại tuyến, tự lưu, cập nhật — v1.11",
  description: "Service worker, tự lưu IndexedDB, sao lưu trước khi cập nhật, chia sẻ tệp.",
});

commands.add({
  id: "app.pwa",
  label: "Bản cài đặt & sao lưu (cập nhật, quay về bản trước)...",
  category: "Trợ giúp",
  menu: ["help", 80],
  run: () => PWA.dialog(),
});
commands.add({
  id: "project.restoreAuto",
  label: "Mở bản tự lưu (iPad)",
  category: "Tệp",
  menu: ["file", 33],
  run: () => PWA.restoreAutosave(),
});

// The development server has no service worker.
if (App.env.kind === "web" && import.meta.env.PROD)
  startSteps.add({ id: "offline", order: 5, run: () => void register(showBanner) });
