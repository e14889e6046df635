import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { History } from "../../../model/history/api";
import { Viewer } from "../../../panels/viewer/api";
import { ProjectFile } from "../../../projects/file/api";
import { holdsBack, leaveReason } from "../../../shell/leave";
import { UI } from "../../../ui/api";
import { PWA } from "../offline-api";
import { isDue } from "./autosave";
import { watchIdle } from "./idle";
import type { WorkerMessage } from "./messages";
import { keepPlace } from "./place";
import { askWorker } from "./worker";

/** Maximum milliseconds to wait until a new version's service worker has taken over the page. */
const TAKEOVER_TIMEOUT_MS = 4000;
/** Maximum milliseconds to wait until the user has finished a brush stroke or a drag. */
const GESTURE_TIMEOUT_MS = 10_000;
const CHECK_MS = 50;
/** If the page is still there this many seconds after it was told to reload, the user has decided to stay. */
const STAY_S = 10;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** `App.state.revision` of the last copy that `saveProject` has written outside the library. */
let copiedRevision = -1;

/**
 * Saves the open project, so that it is there after a reload. If the library can't store the project, writes a copy
 * that the next start offers to the user. Returns true if every change is stored.
 */
async function saveProject(): Promise<boolean> {
  // Save the project even if it has no changes. It may have been opened from a file that the page can't read after a
  // reload, and only the library can then open the project.
  if ((await App.Projects?.save()) || !App.state.dirty) return true;
  const { revision } = App.state;
  if (revision === copiedRevision) return true;
  const isCopied = (isDue() && (await PWA.autosaveNow())) || (await App.AutoSave?.write(true));
  if (isCopied) copiedRevision = revision;
  return App.state.revision === copiedRevision;
}

async function backUp(reason: string): Promise<void> {
  await saveProject();
  await PWA.backupAll(reason, { withStoredFilms: false }).catch((error) => console.warn("[Sao lưu]", error));
}

/** Waits until the user has finished a brush stroke or a drag. Then ends edits that are still open, and keeps them. */
async function untilGestureEnds(): Promise<void> {
  const start = performance.now();
  while ((Viewer.toolActive() || History.open) && performance.now() - start < GESTURE_TIMEOUT_MS)
    await pause(CHECK_MS);
  History.interrupt();
}

/**
 * Reloads the page, which then shows the same composition, time and view again. Resolves only if the browser has asked
 * the user whether to leave the page, and the user has decided to stay.
 */
async function reloadInPlace(): Promise<void> {
  // Store what the user sees (`keepPlace`) only at the moment when the browser leaves the page. Until then, the user
  // may decide to stay.
  window.addEventListener("pagehide", keepPlace);
  location.reload();
  // While the browser asks the user, no scripts run in the page. So this wait begins after the user's answer. If the
  // page still exists at the end of the wait, the user has stayed.
  for (let i = 0; i < STAY_S; i++) await pause(1000);
  window.removeEventListener("pagehide", keepPlace);
}

/**
 * Reloads the page. The user may have gone on working until now, so a last save stores the newest changes. Meanwhile the
 * page is covered, because later changes would be lost.
 *
 * `isAway` is given if the user didn't request the reload. Then the page stays if changes can't be saved or the user has
 * come back.
 */
async function reload(isAway?: () => boolean): Promise<void> {
  // The user may have opened a project or imported a film a moment ago. Copying a film into the library takes minutes, so
  // the page is covered only afterwards.
  while (ProjectFile.busy()) await pause(CHECK_MS);
  await saveProject();
  const cover = ProjectFile.progress("Đang lưu và tải lại...");
  await untilGestureEnds();
  const isSaved = await saveProject();
  if (isAway && !(isSaved && isAway())) {
    cover.close();
    return;
  }
  // Browsers ask before they reload a page with a changed project. Everything is saved, so prevent this question by
  // marking the project as unchanged. If the browser asks anyway, for example because of a running export, the user may
  // stay. Then keep the mark.
  if (isSaved && !leaveReason()) App.markDirty(false);
  // If the browser is going to ask whether to leave the page, uncover the page, so that the user can see it.
  if (holdsBack()) cover.close();
  await reloadInPlace();
  cover.close();
}

/** Lets the service worker of a new version take over. The open page keeps the files of its own version. */
function takeOver(next: ServiceWorker): Promise<unknown> {
  const isTaken = new Promise((resolve) => {
    navigator.serviceWorker.addEventListener("controllerchange", resolve, { once: true });
  });
  next.postMessage({ type: "SKIP_WAITING" } satisfies WorkerMessage);
  return Promise.race([isTaken, pause(TAKEOVER_TIMEOUT_MS)]);
}

let updating = false;

/**
 * Installs a new version of the app. `isAway` is given if the user didn't request the update. Then the update is
 * cancelled if unsaved changes would be lost or the user has come back meanwhile.
 */
async function installUpdate(
  waiting: ServiceWorker | null | undefined,
  isAway?: () => boolean,
): Promise<void> {
  if (updating) return;
  updating = true;
  try {
    UI.toast("Đang sao lưu dự án + thư viện trước khi cập nhật...");
    await backUp(`Trước khi cập nhật từ v${App.version}`);
    if (isAway && !isAway()) return;
    // `waiting` is the new version of the app that the browser has downloaded. While the project was being saved, an
    // even newer version may have replaced it. In this case, install the newer one.
    const next = waiting && waiting.state !== "redundant" ? waiting : PWA.reg?.waiting;
    // If another window has already installed the new version, this page only needs to be reloaded.
    if (next?.state === "installed") await takeOver(next);
    await reload(isAway);
  } finally {
    updating = false;
  }
}

export const updates = {
  AUTO_UPDATE_S: 15,
  IDLE_S: 600,
  IDLE_WITH_UNDO_S: 8 * 3600,

  async applyUpdate(waiting?: ServiceWorker | null) {
    await installUpdate(waiting);
  },

  async rollback() {
    await backUp("Trước khi quay về bản trước");
    const answer = await askWorker<{ ok: boolean }>("ROLLBACK");
    if (answer?.ok) await reload();
    else UI.toast("Không có bản trước trong bộ nhớ đệm", "warn");
  },

  async unpin() {
    await backUp("Trước khi dùng bản mới nhất");
    await askWorker("UNPIN");
    await reload();
  },
};

/**
 * Installs the new version of the app once the user has left the program alone for a while. Counts down before, so that
 * a user who is only looking at the screen can prevent it by moving the mouse.
 */
function installWhenIdle(text: HTMLElement, waiting: ServiceWorker): () => void {
  let left = PWA.AUTO_UPDATE_S;
  const watch = watchIdle();
  const show = () => {
    text.textContent =
      left === PWA.AUTO_UPDATE_S
        ? "(sẽ tự tải lại khi bạn rảnh tay) "
        : `Tự tải lại sau ${left} giây (dự án được sao lưu trước). `;
  };
  const stop = () => {
    clearInterval(timer);
    watch.stop();
  };
  const tick = async () => {
    if (!text.isConnected) return stop();
    if (updating) return;
    left = watch.isIdle() ? left - 1 : PWA.AUTO_UPDATE_S;
    show();
    if (left > 0) return;
    await installUpdate(waiting, watch.isAway);
    left = PWA.AUTO_UPDATE_S;
  };
  const timer = setInterval(tick, 1000);
  show();
  return stop;
}

const ID = "svl-update";

/** Shows a banner that a new version of the app is available. */
export function showBanner(waiting: ServiceWorker): void {
  if (document.getElementById(ID)) return;
  const text = util.h("span");
  // This update may fail: the browser can ask the user whether to leave the page, and the user can decide to stay. So
  // don't stop the countdown to the automatic update.
  const apply = () => void PWA.applyUpdate(waiting);
  const later = () => {
    stop();
    banner.remove();
  };
  const banner = util.h(
    "div",
    { id: ID, role: "status" },
    util.h("span", null, "Có bản mới của Selvaro. ", text),
    util.h("button", { class: "btn primary", type: "button", onclick: apply }, "Tải lại"),
    util.h("button", { class: "btn", type: "button", onclick: later }, "Để sau"),
  );
  document.body.append(banner);
  const stop = installWhenIdle(text, waiting);
  App.emit("pwa:update", {});
}
