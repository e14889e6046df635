import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { PWA } from "../offline-api";
import { isDue } from "./autosave";
import { watchIdle } from "./idle";
import { keepPlace } from "./place";
import { askWorker } from "./worker";

/** Maximum milliseconds to wait until a new version's service worker has taken over the page. */
const TAKEOVER_TIMEOUT_MS = 4000;

/**
 * Saves all work before the page is reloaded. Returns true if everything is stored. Otherwise the browser must ask
 * the user before the page is reloaded.
 */
async function saveEverything(reason: string): Promise<boolean> {
  const { revision } = App.state;
  const backup = await PWA.backupAll(reason).catch((error) => console.warn("[Sao lưu]", error));
  const kept = isDue() && (await PWA.autosaveNow());
  if (!App.state.dirty || (await App.Projects?.save())) return true;
  return App.state.revision === revision && Boolean(kept || backup?.project);
}

/**
 * Reloads the page. Unless `safe` is true, the project stays marked as changed, so that the browser asks before it
 * leaves the page.
 */
function reload(safe: boolean): void {
  if (safe) App.markDirty(false);
  keepPlace();
  location.reload();
}

let updating = false;

/**
 * Installs a new version of the app. `isAway` is given if the user didn't request the update. Then the update is
 * cancelled, and the function returns false, if unsaved changes would be lost or the user has come back meanwhile.
 */
async function installUpdate(
  waiting: ServiceWorker | null | undefined,
  isAway?: () => boolean,
): Promise<boolean> {
  if (updating) return true;
  updating = true;
  UI.toast("Đang sao lưu dự án + thư viện trước khi cập nhật...");
  const safe = await saveEverything(`Trước khi cập nhật từ v${App.version}`);
  if (isAway && !(safe && isAway())) {
    updating = false;
    return false;
  }
  // `waiting` is the new version of the app that the browser has downloaded. While the project was being saved, an
  // even newer version may have replaced it. In this case, install the newer one.
  const next = waiting && waiting.state !== "redundant" ? waiting : PWA.reg?.waiting;
  // If another window has already installed the new version, this page only needs to be reloaded.
  if (next?.state !== "installed") {
    reload(safe);
    return true;
  }
  let reloaded = false;
  const reloadOnce = () => {
    if (!reloaded) reload(safe);
    reloaded = true;
    updating = false;
  };
  navigator.serviceWorker.addEventListener("controllerchange", reloadOnce, { once: true });
  next.postMessage({ type: "SKIP_WAITING" });
  setTimeout(reloadOnce, TAKEOVER_TIMEOUT_MS);
  return true;
}

export const updates = {
  AUTO_UPDATE_S: 15,
  IDLE_S: 600,

  async applyUpdate(waiting?: ServiceWorker | null) {
    await installUpdate(waiting);
  },

  async rollback() {
    const safe = await saveEverything("Trước khi quay về bản trước");
    const answer = await askWorker<{ ok: boolean }>("ROLLBACK");
    if (answer?.ok) reload(safe);
    else UI.toast("Không có bản trước trong bộ nhớ đệm", "warn");
  },

  async unpin() {
    const safe = await saveEverything("Trước khi dùng bản mới nhất");
    await askWorker("UNPIN");
    reload(safe);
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
    if (await installUpdate(waiting, watch.isAway)) stop();
    else left = PWA.AUTO_UPDATE_S;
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
  const apply = () => {
    stop();
    void PWA.applyUpdate(waiting);
  };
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
