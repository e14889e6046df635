/*
 * Shows a dialog with the running version, the state of the service worker and the stored backups,
 * and passes the user's choices on to `PWA`. It opens with an empty row and an empty list, which
 * are filled once `PWA.swInfo` and `PWA.listBackups` answer. Actions started with `button` go
 * through `quietly`, so their failures end as error toasts.
 */
import { App } from "../../../core/app";
import { reasonOf } from "../../../core/reasons";
import { util } from "../../../core/util";
import { UI } from "../../../ui/api";
import { type BackupRecord, PWA } from "../offline-api";
import { timeText } from "./project";

const { h } = util;

/**
 * Nobody awaits the promise of a click handler, so a rejection must be caught here or the user
 * would see nothing.
 */
const quietly = (work: () => Promise<unknown>) => () => {
  work().catch((error) => UI.toast(`Không làm được: ${reasonOf(error)}`, "error"));
};

const button = (label: string, run: () => Promise<unknown>, primary = false): HTMLElement =>
  h("button", { class: primary ? "btn primary" : "btn", type: "button", onclick: quietly(run) }, label);

/** Resolves when all files of a new version have been downloaded. */
const downloaded = (worker: ServiceWorker): Promise<void> =>
  new Promise((resolve) => {
    // Any state other than `installing` resolves, including `redundant` after a failed
    // installation. So the caller must check the outcome itself.
    const checkState = () => worker.state === "installing" || resolve();
    worker.addEventListener("statechange", checkState);
    // The state may have changed before the listener was added, and then no further event might
    // come.
    checkState();
  });

async function check(): Promise<void> {
  const looked = await PWA.checkUpdate();
  // Keep the worker itself, because `reg.installing` no longer refers to it once the installation
  // ends.
  const coming = PWA.reg?.installing;
  if (coming) {
    UI.toast("Đang tải bản mới...");
    await downloaded(coming);
  }
  // A failed installation leaves `coming` as `redundant`. Then the last message appears, even if
  // the check itself succeeded.
  if (PWA.reg?.waiting) UI.toast("Có bản mới");
  else if (looked && coming?.state !== "redundant") UI.toast("Đang dùng bản mới nhất");
  else UI.toast("Không kiểm tra được bản mới: hãy thử lại khi có mạng", "warn");
}

async function fillWorker(row: HTMLElement): Promise<void> {
  const info = await PWA.swInfo();
  if (!info) {
    row.textContent = "Service worker chưa điều khiển trang (tải lại trang 1 lần để bật chế độ ngoại tuyến).";
    return;
  }
  const { caches, pinned, previous } = info;
  const old = pinned ? ` • ĐANG DÙNG bản cũ ${pinned}` : "";
  // Going back is offered only while no version is pinned, and `PWA.unpin` only while one is, so
  // the two buttons never appear together.
  row.replaceChildren(
    h("span", { text: `Bộ nhớ đệm: ${caches.join(", ")}${old} ` }),
    ...(previous && !pinned ? [button(`Quay về bản trước (${previous})`, PWA.rollback)] : []),
    ...(pinned ? [button("Dùng bản mới nhất", PWA.unpin, true)] : []),
    button("Kiểm tra bản mới", check),
  );
}

function backupLine({ id, time, ver, reason, project, library }: BackupRecord): HTMLElement {
  const size = project ? ` • dự án ${util.fmtBytes(project.size)}` : "";
  const text = `${timeText(time)} — v${ver} — ${reason}${size} • ${library.length} mục thư viện `;
  return h(
    "li",
    null,
    h("span", { text }),
    project && button("Mở dự án", () => PWA.restoreBackup(id!, "project")),
    library.length > 0 && button("Khôi phục thư viện", () => PWA.restoreBackup(id!, "library")),
  );
}

async function fillBackups(list: HTMLElement): Promise<void> {
  // If the backups can't be read, the list looks the same as if there were none.
  const all = await PWA.listBackups().catch(() => []);
  list.replaceChildren(...(all.length ? all.map(backupLine) : [h("li", { text: "(chưa có)" })]));
}

export function openDialog(): void {
  const web = App.env.kind === "web";
  const note = web ? "" : " (mở bằng file:// — không có chế độ ngoại tuyến / cập nhật tự động)";
  const row = h("div", { class: "pwa-row" });
  const list = h("ul", { class: "pwa-backups" });
  // Reads the list again afterwards, because adding a backup may also have deleted the oldest
  // ones.
  const backUp = async () => {
    await PWA.backupAll("Sao lưu tay");
    UI.toast("Đã sao lưu dự án + thư viện");
    await fillBackups(list);
  };
  UI.dialog({
    title: "Bản cài đặt & sao lưu",
    width: 620,
    content: [
      h("p", { text: `Phiên bản đang chạy: v${App.version}${note}` }),
      web && row,
      h("p", { text: "Bản sao lưu (tự tạo trước khi cập nhật / quay về):" }),
      h(
        "div",
        { class: "pwa-row" },
        button("Sao lưu ngay", backUp),
        button("Mở bản tự lưu", () => PWA.restoreAutosave()),
      ),
      list,
    ],
    buttons: [{ label: "Đóng", primary: true }],
  });
  if (web) void fillWorker(row);
  void fillBackups(list);
}
