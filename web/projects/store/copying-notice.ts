/**
 * Shows which files are still being copied into the library. The user must not remove a memory card before its files
 * are copied.
 */

import type { LeaveReason } from "../../../main/bridge-types";
import { App } from "../../core/app";
import { someOf } from "../../core/text";
import { takingTurns } from "../../core/turns";
import { util } from "../../core/util";
import { containers } from "../../engine/media/moved";
import { limited } from "../../engine/time-limit";
import { type Notice, showNotice } from "../../ui/notice";
import { isSaving } from "../file/work";
import { Projects } from "./api";
import { type PendingFile, pending, pendingFiles, sizeOf } from "./pending";
import { isWritten } from "./session";
import { projectStorage } from "./shelf";
import { leftToNextStart } from "./stored-files";

/**
 * The user is told about files that are being copied into the library only if copying takes longer than this many
 * milliseconds.
 */
const NOTICE_DELAY_MS = 3000;

const namesOf = (files: readonly PendingFile[]): string => someOf(files.map(({ name }) => `“${name}”`));
const bytesOf = (files: readonly PendingFile[]): string => util.fmtBytes(sizeOf(files));

/** Returns the names of the projects to which these files belong. */
async function projectsOf(files: readonly PendingFile[]): Promise<string> {
  const ids = [...new Set(files.map(({ project }) => project))];
  const found = await Promise.all(ids.map((id) => projectStorage.get(id).catch(() => undefined)));
  return someOf(found.flatMap((meta) => (meta ? `“${meta.name}”` : [])));
}

const lostText = async (files: readonly PendingFile[]): Promise<string> =>
  `Không còn đọc được tệp gốc của ${namesOf(files)}, mà thư viện chưa chép xong: dự án ${await projectsOf(files)} ` +
  "chưa được giữ đủ. Hãy cắm lại USB / thẻ nhớ hoặc chép tệp về chỗ cũ, và đừng xóa tệp gốc.";

/** Says which media the open project, or another one, will lack at the next start. */
async function lackingText(files: readonly PendingFile[]): Promise<string> {
  const isOther = files.some(({ project }) => project !== Projects.current);
  const which = isOther ? `dự án ${await projectsOf(files)}` : "dự án";
  return `Nhưng ${which} sẽ thiếu ${namesOf(files)} cho đến khi bạn chọn lại tệp gốc.`;
}

const copyingText = (files: readonly PendingFile[]): string =>
  `Đang chép ${namesOf(files)} (${bytesOf(files)}) vào thư viện. Hãy để nguyên USB / thẻ nhớ cho đến khi xong.`;

/**
 * Returns a sentence that lists the media files which the library hasn't copied yet; empty if it has copied all of
 * them. The sentence is shown when the user tries to close the page.
 */
export function pendingText(): string {
  const files = pendingFiles();
  return files.length ? `Còn ${bytesOf(files)} chưa chép xong vào thư viện: ${namesOf(files)}.` : "";
}

/**
 * Milliseconds without an answer after which a project file counts as unreadable, when the user closes the window. A
 * disk that has stopped spinning needs a few seconds to start.
 */
const LOOK_LIMIT_MS = 5000;

/**
 * Returns the question for a user who closes the window before the library has copied all media. The question names the
 * project files from which the program will copy the rest after its next start. Returns undefined if the usual question
 * is right: changes are unsaved, a project file is still being written, or no media are left to copy.
 */
export async function copyingReason(): Promise<LeaveReason | undefined> {
  if (!isWritten() || isSaving() || !pending.size) return undefined;
  const left = await limited(leftToNextStart(), LOOK_LIMIT_MS, "").catch(() => []);
  const keys = left.map(({ key }) => key);
  const lost = pendingFiles().filter(({ key }) => !keys.includes(key));
  const files = new Set(left.map(({ record }) => `“${containers.get(record.blob)?.file}”`));
  const later = `Lần mở sau sẽ chép tiếp từ ${someOf([...files])}: hãy để tệp ở nguyên chỗ cũ cho đến khi xong.`;
  const detail = [
    "Mọi thay đổi đã lưu.",
    left.length ? later : "",
    lost.length ? await lackingText(lost) : "",
  ];
  return { message: "Thư viện chưa chép xong media. Vẫn thoát?", detail: detail.filter(Boolean).join(" ") };
}

/**
 * Returns a function that shows a text as a notice, in place of the previous text. A notice that the user has closed
 * only appears again when the text changes.
 */
function replaceableNotice(): (text: string) => void {
  let shown = "";
  let notice: Notice | undefined;
  return (text) => {
    if (text === shown) return;
    notice?.close();
    shown = text;
    notice = text ? showNotice(text) : undefined;
  };
}

const showLost = replaceableNotice();
const showCopying = replaceableNotice();
const inTurn = takingTurns();
let begun = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

async function update(): Promise<void> {
  clearTimeout(timer);
  const all = pendingFiles();
  const lost = all.filter(({ fault }) => fault === "lost");
  const copied = all.filter(({ fault }) => !fault);
  showLost(lost.length ? await lostText(lost) : "");
  if (!copied.length) {
    begun = 0;
    showCopying("");
    return;
  }
  begun ||= performance.now();
  const early = begun + NOTICE_DELAY_MS - performance.now();
  if (early > 0) timer = setTimeout(() => inTurn(update), early);
  else showCopying(copyingText(copied));
}

App.on("projects:copying", () => void inTurn(update));
