/**
 * Writes recovery copies of the open project when the project library can't store it: the library is switched off or
 * its storage is full. The next start offers the copy to the user.
 */

import { App } from "../../core/app";
import { plugins } from "../../core/registry";
import { leaveSteps } from "../../shell/leave";
import { startSteps } from "../../shell/start";
import { UI } from "../../ui/api";
import { hasNothingToStore } from "../store/session";
import { AutoSave, type AutoSaveApi } from "./api";
import { copy, dropCopy, isCopied, lastCopy } from "./copy";
import { question } from "./question";
import "./kept";

const members: AutoSaveApi = { interval: 45_000, ...copy, ...question };
Object.assign(AutoSave, members);

/**
 * Stores the open project in the library. Only if that fails, writes a recovery copy, which takes long because it
 * contains all media.
 */
async function protect(): Promise<void> {
  if (!App.state.dirty || isCopied()) return;
  if ((await App.Projects.saveDocument()) === "failed") await AutoSave.write(true);
}

/**
 * Milliseconds between a change and its first recovery copy. Waiting for the next regular copy would take too long.
 */
const FIRST_COPY_DELAY_MS = 3000;
let waiting = false;

/**
 * Writes a recovery copy soon after a change, if the project library can't store the change. Waits at least
 * `AutoSave.interval` between two copies.
 */
function protectSoon(): void {
  if (waiting) return;
  waiting = true;
  setTimeout(async () => {
    waiting = false;
    const isIntervalOver = performance.now() - lastCopy() >= AutoSave.interval;
    if (isIntervalOver && App.ProjectFile.turn() === "yes") await protect();
    // `protectSoon` checks again a few seconds later, until the newest changes are stored in the library or in a
    // recovery copy.
    if (App.state.dirty && !isCopied()) protectSoon();
  }, FIRST_COPY_DELAY_MS);
}

async function offer(): Promise<void> {
  if (navigator.webdriver) return;
  const { action, ok } = await AutoSave.checkRecovery();
  if (action === "restore" && ok) UI.toast("Đã khôi phục dự án từ phiên trước", "ok");
}

plugins.add({
  id: "autosave",
  name: "Tự lưu dự phòng — Kivrel 1.0.3",
  description:
    "Tự lưu ngầm mỗi 45 giây; khi mở lại hỏi Khôi phục / Bỏ qua nếu còn bản chưa lưu ra tệp .kivrel.",
  init() {
    setInterval(protect, AutoSave.interval);
    App.on("dirty:changed", ({ dirty }) => dirty && protectSoon());
    document.addEventListener("visibilitychange", () => {
      if (document.hidden) void protect();
    });
  },
});

App.on("project:saved", ({ revision }) => dropCopy(revision));
App.on("projects:saved", () => {
  if (!App.state.dirty) dropCopy(App.state.revision);
});

// When the page closes, writes a recovery copy of the project. The project library is asked first: if it has stored
// everything, this step is skipped.
leaveSteps.add({
  id: "recovery",
  order: 50,
  run() {
    if (App.state.dirty && !isCopied() && !hasNothingToStore()) void AutoSave.write(true);
  },
});

startSteps.add({ id: "recovery", order: 20, run: offer });
