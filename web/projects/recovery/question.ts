import { App } from "../../core/app";
import { util } from "../../core/util";
import { UI } from "../../ui/api";
import { AutoSave, type AutoSaveApi, type RecoveryAnswer, type RecoverySnapshot } from "./api";
import { adoptCopy } from "./copy";

const FOUND = "Phát hiện dự án chưa lưu từ phiên trước — Khôi phục / Bỏ qua";
const CHOICE = "Chọn Khôi phục để mở lại bản đang làm dở, hoặc Bỏ qua để xóa bản nháp.";

function describe({ name, at, size }: RecoverySnapshot): string {
  const date = new Date(at);
  const time = Number.isNaN(date.getTime()) ? "" : date.toLocaleString("vi-VN");
  return [name ? `«${name}»` : "Dự án", time, util.fmtBytes(size)].filter(Boolean).join(" • ");
}

/** Asks the user whether to restore unsaved projects. `found`: a sentence that says what was found. */
export function askToRestore(title: string, found: string, details: string[]): Promise<RecoveryAnswer> {
  return new Promise((resolve) => {
    const answer = (value: RecoveryAnswer) => (close: () => void) => {
      resolve(value);
      close();
    };
    UI.dialog({
      title,
      width: 480,
      modal: true,
      content: [util.h("p", { text: found }), details.map((text) => util.h("p", { class: "hint", text }))],
      buttons: [
        { label: "Bỏ qua", run: answer("discard") },
        { label: "Khôi phục", primary: true, run: answer("restore") },
      ],
      onClose: () => resolve("dismiss"),
    });
  });
}

export const offer = (found: string, ...details: string[]): Promise<RecoveryAnswer> =>
  askToRestore("Khôi phục dự án", found, details);

export const question = {
  prompt: (copy) => offer(FOUND, `${describe(copy)}. ${CHOICE}`),

  async restore(copy) {
    if (!copy?.blob) return false;
    const name = `${copy.name ? util.safeName(copy.name) : "khoi-phuc"}.kivrel`;
    const file = new File([copy.blob], name, { type: "application/x-kivrel" });
    if (!(await App.ProjectFile.openFile(file))) return false;
    App.Projects?.hideHome();
    App.markDirty(true);
    return true;
  },

  async checkRecovery({ silent = false } = {}) {
    const rec = await AutoSave.get();
    if (!rec?.blob) return { action: "none" };
    if (silent) return { action: "has", rec };
    const action = await AutoSave.prompt(rec);
    if (action === "dismiss") return { action, rec };
    if (action === "discard") {
      await AutoSave.clear();
      return { action };
    }
    const ok = await AutoSave.restore(rec);
    if (ok) await deleteOnceStored(rec);
    return { action, ok };
  },
} satisfies Partial<AutoSaveApi>;

/**
 * Deletes the recovery copy after the library has stored the restored project. Until then, the recovery copy is the
 * only stored copy of the project.
 */
async function deleteOnceStored(copy: RecoverySnapshot): Promise<void> {
  adoptCopy(copy);
  if (await App.Projects?.save()) await AutoSave.clear();
}
