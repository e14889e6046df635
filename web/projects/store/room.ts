import { App } from "../../core/app";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { Zip } from "../../engine/zip/api";
import { startSteps } from "../../shell/start";
import { type Notice, showNotice } from "../../ui/notice";
import { Projects, type StorageFigures } from "./api";
import { keys } from "./keys";
import { projectStorage } from "./shelf";
import { roomLeft, shortage } from "./shortage";

const CHECK_INTERVAL_MS = 30_000;

/** Whether the project fits into one file, which is limited to 4 GB. Projects in the library may be larger. */
function fitsFile(): boolean {
  try {
    Zip.check(Media.list().map(({ name, file }) => ({ name, size: file?.size ?? 0 })));
    return true;
  } catch {
    return false;
  }
}

const KEEP_SOURCES = "Dự án này quá lớn cho một tệp: hãy giữ lại các tệp phim, ảnh và âm thanh gốc.";

/**
 * Returns advice for the user when the library can't store the project: to save it to a file, or to keep the original
 * media if the project is too large for one file.
 */
export const adviceToSave = (): string =>
  fitsFile() ? " — hãy Lưu (Ctrl+S) ra tệp .svl." : `. ${KEEP_SOURCES}`;

function shortageText(figures: StorageFigures): string {
  const left = util.fmtBytes(roomLeft(figures));
  const advice = fitsFile() ? "Hãy lưu dự án ra tệp (Ctrl+S), rồi xóa" : `${KEEP_SOURCES} Có thể xóa`;
  return figures.free === undefined
    ? `Bộ nhớ trình duyệt chỉ còn ${left}. ${advice} dự án cũ trong thư viện.`
    : `Ổ đĩa chỉ còn ${left} trống. Khi đầy, Kivrel không lưu được nữa: hãy xóa bớt tệp hoặc dự án không dùng.`;
}

let told = 0;
let notice: Notice | undefined;

function tellShortage(figures: StorageFigures): void {
  const level = shortage(roomLeft(figures));
  if (level !== told) notice?.close();
  if (level > told) notice = showNotice(shortageText(figures));
  told = level;
}

const MAY_BE_DELETED =
  "Trình duyệt này chưa hứa giữ dự án lâu dài: khi ổ đĩa gần đầy, nó có thể xóa cả thư viện. ";

let reminder: Notice | undefined;

/** Reminds the user once to save the project to a file too, if the browser may delete its storage. */
function remindOfFile({ persisted }: StorageFigures): void {
  if (persisted || reminder || App.ProjectFile.handle) return;
  keys.set("told", String(Date.now()));
  const fits = fitsFile();
  const save = { label: "Lưu ra tệp…", run: () => void App.ProjectFile.save() };
  const advice = fits ? "Hãy giữ thêm một bản trong tệp." : KEEP_SOURCES;
  reminder = showNotice(MAY_BE_DELETED + advice, undefined, fits ? save : undefined);
}

let checked = Number.NEGATIVE_INFINITY;

/** Checks the free space, at most every 30 seconds. `now`: check even if the last check was just before. */
async function check(now = false): Promise<void> {
  if (!Projects.enabled() || (!now && performance.now() - checked < CHECK_INTERVAL_MS)) return;
  checked = performance.now();
  let figures = await Projects.storage();
  if (shortage(roomLeft(figures))) {
    // Before advising the user to delete projects, delete the films that only backups need. This may free enough space.
    await projectStorage.clearHeld?.();
    figures = await Projects.storage();
  }
  tellShortage(figures);
  if (!Projects.current || figures.persisted || keys.get("told")) return;
  await Projects.askPersist();
  remindOfFile(await Projects.storage());
}

export const checkRoom = (now = false) =>
  void check(now).catch((error) => console.warn("[Thư viện dự án]", error));

let first = true;
App.on("projects:saved", () => {
  // `checkRoom(true)` checks the free disk space at once, `checkRoom(false)` at most every 30 seconds. Only the first
  // save of a session needs a check at once.
  checkRoom(first);
  first = false;
});
App.on("projects:removed", () => checkRoom(true));
App.on("project:saved", () => reminder?.close());
startSteps.add({ id: "storage-room", order: 40, run: () => checkRoom() });
