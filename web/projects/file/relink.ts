import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { isSameName } from "../../core/text";
import { util } from "../../core/util";
import { Media } from "../../engine/media/api";
import { lostFor } from "../../engine/media/import";
import { UI } from "../../ui/api";
import { ProjectFile } from "./api";

const SHOWN = 12;
const HINT =
  "Lớp PSD: nhập lại tệp .psd (nhóm PSD sẽ tự liên kết). Sau khi liên kết xong, hãy " +
  '"Lưu" để tạo gói .kivrel đầy đủ (không mất media nữa).';

const missing = () => Media.list().filter((item) => item.missing);

export const anyMissing = (): boolean => missing().length > 0;

const AGAIN = "Hãy chọn lại các tệp gốc (khớp theo TÊN TỆP) để liên kết lại";

/** After an old document, which names its media but does not hold them. */
export function offerRelink(): void {
  const lost = missing();
  const text = `Tệp .json cũ không chứa nội dung media. ${AGAIN} ${lost.length} media:`;
  offer("Dự án cũ (.json): thiếu media", text, HINT, lost);
}

/** After a project of the library whose films have vanished there, or had not arrived when the program ended. */
export function offerLost(lost: readonly MediaItem[]): void {
  const text = `Thư viện không giữ đủ tệp của dự án này. ${AGAIN} ${lost.length} media:`;
  offer("Dự án thiếu media", text, "Mọi thứ khác của dự án vẫn còn nguyên.", lost);
}

function offer(title: string, text: string, hint: string, lost: readonly MediaItem[]): void {
  if (!lost.length) return;
  const names = lost.slice(0, SHOWN).map(({ name }) => name);
  if (lost.length > SHOWN) names.push(`... và ${lost.length - SHOWN} tệp khác`);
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

/** Whether the file took the place of a missing medium; null when none has its name. */
async function relinkOne(file: File): Promise<boolean | null> {
  const name = file.name.toLowerCase();
  const item = await lostFor(file, (one) => isSameName(one.name.toLowerCase(), name));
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
