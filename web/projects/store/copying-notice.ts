/** Says what the library does not hold yet: whoever pulls out a memory card, or erases it, would lose that. */

import { App } from "../../core/app";
import { someOf } from "../../core/text";
import { util } from "../../core/util";
import { type Notice, showNotice } from "../../ui/notice";
import { type Coming, comingFiles, sizeOf } from "./copying";

/** What is over by then needs no notice. */
const SHORT = 3000;

const namesOf = (files: readonly Coming[]): string => someOf(files.map(({ name }) => `“${name}”`));
const bytesOf = (files: readonly Coming[]): string => util.fmtBytes(sizeOf(files));

const lostText = (files: readonly Coming[]): string =>
  `Không còn đọc được tệp gốc của ${namesOf(files)}, mà thư viện chưa chép xong: dự án chưa được giữ đủ. ` +
  "Hãy cắm lại USB / thẻ nhớ hoặc chép tệp về chỗ cũ, và đừng xóa tệp gốc.";

const copyingText = (files: readonly Coming[]): string =>
  `Đang chép ${namesOf(files)} (${bytesOf(files)}) vào thư viện. Hãy để nguyên USB / thẻ nhớ cho đến khi xong.`;

/** One more sentence for whoever leaves; empty when nothing would be lost. */
export function comingText(): string {
  const files = comingFiles();
  return files.length ? `Còn ${bytesOf(files)} chưa chép xong vào thư viện: ${namesOf(files)}.` : "";
}

/** Shows a text as long as it is true. Whoever closes it has read it. */
function lasting(): (text: string) => void {
  let shown = "";
  let notice: Notice | undefined;
  return (text) => {
    if (text === shown) return;
    notice?.close();
    shown = text;
    notice = text ? showNotice(text) : undefined;
  };
}

const showLost = lasting();
const showCopying = lasting();
let begun = 0;
let timer: ReturnType<typeof setTimeout> | undefined;

function update(): void {
  clearTimeout(timer);
  const all = comingFiles();
  const lost = all.filter(({ fault }) => fault === "lost");
  const copied = all.filter(({ fault }) => !fault);
  showLost(lost.length ? lostText(lost) : "");
  if (!copied.length) {
    begun = 0;
    showCopying("");
    return;
  }
  begun ||= Date.now();
  const early = begun + SHORT - Date.now();
  if (early > 0) timer = setTimeout(update, early);
  else showCopying(copyingText(copied));
}

App.on("projects:copying", update);
