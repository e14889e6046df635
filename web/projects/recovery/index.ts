/**
 * A copy of the open project for what the library cannot store: when it is switched off, or its storage is
 * full. Found at the next start, the copy is offered to the user.
 */

import { App } from "../../core/app";
import { plugins } from "../../core/registry";
import { leaveSteps } from "../../shell/leave";
import { startSteps } from "../../shell/start";
import { UI } from "../../ui/api";
import { session } from "../store/session";
import { AutoSave, type AutoSaveApi } from "./api";
import { copy, dropCopy, isCopied, lastCopy } from "./copy";
import { question } from "./question";
import "./kept";

const members: AutoSaveApi = { interval: 45_000, ...copy, ...question };
Object.assign(AutoSave, members);

/** The library stores a change in little time; a copy holds all media and is made only of what it did not take. */
async function protect(): Promise<void> {
  if (!App.state.dirty || isCopied()) return;
  if (!(await App.Projects?.saveDocument())) await AutoSave.write(true);
}

/** After the first change the wait for the next period would be long. */
const SOON = 3000;
let waiting = false;

/** Where the library doesn't help, a change is copied soon, but never twice in a period. */
function protectSoon(): void {
  if (waiting) return;
  waiting = true;
  setTimeout(async () => {
    waiting = false;
    const alone = !App.Projects?.enabled() || session.failing;
    const due = Date.now() - lastCopy() >= AutoSave.interval;
    if (alone && due && App.ProjectFile.turn() === "yes") await protect();
    // The library may still be trying.
    if (App.state.dirty && !isCopied()) protectSoon();
  }, SOON);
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

// Reached only when the library has not taken everything.
leaveSteps.add({
  id: "recovery",
  order: 50,
  run() {
    if (App.state.dirty && !isCopied()) void AutoSave.write(true);
  },
});

startSteps.add({ id: "recovery", order: 20, run: offer });
