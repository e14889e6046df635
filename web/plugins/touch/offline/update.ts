import { App } from "../../../core/app";
import { util } from "../../../core/util";
import { ProjectFile } from "../../../projects/file/api";
import { UI } from "../../../ui/api";
import { PWA } from "../offline-api";
import { isDue } from "./autosave";
import { askWorker } from "./worker";

/** How long the new version may take to take over. */
const PATIENCE = 4000;

/**
 * Puts the work away before the page is loaded again. True when all of it lies somewhere: only then may the page go
 * without a question.
 */
async function putAway(reason: string): Promise<boolean> {
  const { revision } = App.state;
  const backup = await PWA.backupAll(reason).catch((error) => console.warn("[Sao lưu]", error));
  const kept = isDue() && (await PWA.autosaveNow());
  if (!App.state.dirty || (await App.Projects?.save())) return true;
  return App.state.revision === revision && Boolean(kept || backup?.project);
}

/** Unstored work keeps its mark, so that the browser asks before the page goes. */
function reload(safe: boolean): void {
  if (safe) App.markDirty(false);
  location.reload();
}

let updating = false;

/** `unasked`: nobody has pressed anything, so that nothing may be lost. False when that would happen. */
async function update(waiting: ServiceWorker | null | undefined, unasked: boolean): Promise<boolean> {
  if (updating) return true;
  updating = true;
  UI.toast("Đang sao lưu dự án + thư viện trước khi cập nhật...");
  const safe = await putAway(`Trước khi cập nhật từ v${App.version}`);
  if (!safe && unasked) {
    updating = false;
    return false;
  }
  // A still newer version may have taken the place of the one that was announced.
  const next = waiting && waiting.state !== "redundant" ? waiting : PWA.reg?.waiting;
  if (!next) {
    reload(safe);
    return true;
  }
  let gone = false;
  const once = () => {
    if (!gone) reload(safe);
    gone = true;
    updating = false;
  };
  navigator.serviceWorker.addEventListener("controllerchange", once, { once: true });
  next.postMessage({ type: "SKIP_WAITING" });
  setTimeout(once, PATIENCE);
  return true;
}

export const updates = {
  AUTO_UPDATE_S: 15,

  async applyUpdate(waiting?: ServiceWorker | null) {
    await update(waiting, false);
  },

  async rollback() {
    const safe = await putAway("Trước khi quay về bản trước");
    const answer = await askWorker<{ ok: boolean }>("ROLLBACK");
    if (answer?.ok) reload(safe);
    else UI.toast("Không có bản trước trong bộ nhớ đệm", "warn");
  },

  async unpin() {
    const safe = await putAway("Trước khi dùng bản mới nhất");
    await askWorker("UNPIN");
    reload(safe);
  },
};

const isBusy = (): boolean => ProjectFile.turn() !== "yes" || document.querySelector(".dlg-overlay") !== null;

/** Counts down while the user has a hand free, then loads the new version. */
function countDown(text: HTMLElement, waiting: ServiceWorker): () => void {
  let left = PWA.AUTO_UPDATE_S;
  const show = () => {
    text.textContent = isBusy()
      ? "(sẽ tự tải lại khi bạn rảnh tay) "
      : `Tự tải lại sau ${left} giây (dự án được sao lưu trước). `;
  };
  const stop = () => clearInterval(timer);
  const tick = async () => {
    if (!text.isConnected) return stop();
    if (!isBusy()) left--;
    if (left > 0) return show();
    stop();
    text.textContent = "";
    await update(waiting, true);
  };
  const timer = setInterval(tick, 1000);
  show();
  return stop;
}

const ID = "svl-update";

/** Says that a new version waits. */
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
  const stop = countDown(text, waiting);
  App.emit("pwa:update", {});
}
