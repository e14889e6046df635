import { App } from "../../core/app";
import { util } from "../../core/util";
import { startSteps } from "../../shell/start";
import { type Notice, showNotice } from "../../ui/notice";
import { Projects, type StorageFigures } from "./api";
import { keys } from "./keys";
import { roomLeft, shortage } from "./shortage";

const SELDOM = 30_000;
const WEEK = 7 * 86_400_000;

function shortageText(figures: StorageFigures): string {
  const left = util.fmtBytes(roomLeft(figures));
  return figures.free === undefined
    ? `Bộ nhớ trình duyệt chỉ còn ${left}. Hãy lưu dự án ra tệp (Ctrl+S), rồi xóa dự án cũ trong thư viện.`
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

const LOSES =
  "Trình duyệt này chưa hứa giữ dự án lâu dài: khi ổ đĩa gần đầy, nó có thể xóa cả thư viện. " +
  "Hãy lưu dự án ra tệp (Ctrl+S).";

let reminder: Notice | undefined;

/** Whoever has the project in a file loses nothing with the browser's storage. */
function remindOfFile({ persisted }: StorageFigures): void {
  const toldAt = Number(keys.get("told") ?? 0);
  if (persisted || reminder || App.ProjectFile.handle || Date.now() - toldAt < WEEK) return;
  reminder = showNotice(LOSES, () => keys.set("told", String(Date.now())));
}

let checked = 0;

/** `now`: also when it was looked at just before. */
async function check(now = false): Promise<void> {
  if (!Projects.enabled() || (!now && Date.now() - checked < SELDOM)) return;
  checked = Date.now();
  const figures = await Projects.storage();
  tellShortage(figures);
  if (Projects.current) remindOfFile(figures);
}

export const checkRoom = (now = false) =>
  void check(now).catch((error) => console.warn("[Thư viện dự án]", error));

App.on("projects:saved", () => checkRoom());
App.on("project:saved", () => reminder?.close());
startSteps.add({ id: "storage-room", order: 40, run: () => checkRoom() });
