import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { isSameName } from "../../core/text";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { missingMediumFor } from "../../engine/media/import";
import { UI } from "../../ui/api";
import { ProjectFile } from "./api";

const MAX_LISTED_MEDIA = 12;
const HINT =
  "Lớp PSD: nhập lại tệp .psd (nhóm PSD sẽ tự liên kết). Sau khi liên kết xong, hãy " +
  '"Lưu" để tạo gói .kivrel đầy đủ (không mất media nữa).';

const missing = () => Media.list().filter((item) => item.missing);

export const anyMissing = (): boolean => missing().length > 0;

const CHOOSE_AGAIN = "Hãy chọn lại các tệp gốc (khớp theo TÊN TỆP) để liên kết lại";

/** Offers to relink media after opening an old .json project, which contains only the names of its media. */
export function offerRelink(): void {
  const lost = missing();
  const text = `Tệp .json cũ không chứa nội dung media. ${CHOOSE_AGAIN} ${lost.length} media:`;
  offer("Dự án cũ (.json): thiếu media", text, HINT, lost);
}

/**
 * Offers to relink media that a library project has lost: their stored copies vanished, or the program ended before
 * copying them.
 */
export function offerLost(lost: readonly MediaItem[]): void {
  const text = `Thư viện không giữ đủ tệp của dự án này. ${CHOOSE_AGAIN} ${lost.length} media:`;
  offer("Dự án thiếu media", text, "Mọi thứ khác của dự án vẫn còn nguyên.", lost);
}

function offer(title: string, text: string, hint: string, lost: readonly MediaItem[]): void {
  if (!lost.length) return;
  const names = lost.slice(0, MAX_LISTED_MEDIA).map(({ name }) => name);
  if (lost.length > MAX_LISTED_MEDIA) names.push(`... và ${lost.length - MAX_LISTED_MEDIA} tệp khác`);
  UI.dialog({
    title,
    width: 480,
    content: [
      util.h("p", { text }),
      util.h(
        "ul",
        { class: "relink-list" },
        names.map((name) => util.h("li", { text: name })),
      ),
      util.h("p", { class: "hint", text: hint }),
    ],
    buttons: [
      { label: "Để sau" },
      {
        label: "Liên kết lại...",
        primary: true,
        run(close) {
          close();
          void ProjectFile.relink();
        },
      },
    ],
  });
}

/**
 * Uses the file for a missing medium of the same name. Returns whether that worked; null if no missing medium has
 * this name.
 */
async function relinkOne(file: File): Promise<boolean | null> {
  const name = file.name.toLowerCase();
  const item = await missingMediumFor(file, (one) => isSameName(one.name.toLowerCase(), name));
  return item ? Media.relinkWith(item.id, file) : null;
}

export const relinking = {
  async relink() {
    const files = await App.pickFiles("file-relink", App.importAccept(), true);
    if (!files.length) return;
    let linked = 0;
    let skipped = 0;
    for (const file of files) {
      if (/\.ps[db]$/i.test(file.name)) {
        await App.importFiles([file], { add: false });
        continue;
      }
      const done = await relinkOne(file);
      if (done === null) skipped++;
      else if (done) linked++;
    }
    const rest = skipped ? `; bỏ qua ${skipped} tệp không khớp tên` : "";
    const text = `Đã liên kết ${linked} media${rest}.`;
    if (linked) UI.toast(text);
    else UI.toast(text, "warn");
  },
} satisfies Partial<typeof ProjectFile>;
