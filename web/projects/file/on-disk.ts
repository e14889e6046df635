import { util } from "../../core/util";
import { UI } from "../../ui/api";
import type { ProjectTarget } from "./api";

/** How the target's file looked when this page last read or wrote it. */
const known = new WeakMap<ProjectTarget, Pick<File, "size" | "lastModified">>();

/** The file as it lies there now. */
export function fileOf(target: ProjectTarget): Promise<File> {
  return "native" in target ? globalThis.svlNative!.fileAt(target.path) : target.getFile();
}

export function remember(target: ProjectTarget | null, { size, lastModified }: File): void {
  if (target) known.set(target, { size, lastModified });
}

/** Another program has written the file since. One that is gone is nobody's work to lose. */
export async function changedSince(target: ProjectTarget): Promise<boolean> {
  const before = known.get(target);
  const now = before && (await fileOf(target).catch(() => null));
  return Boolean(now && (now.size !== before.size || now.lastModified !== before.lastModified));
}

/** Whose version of the file stays is up to the user. */
export function askWhoseStays(name: string): Promise<"write" | "elsewhere" | "cancel"> {
  return new Promise((resolve) => {
    const answer = (value: "write" | "elsewhere") => (close: () => void) => {
      resolve(value);
      close();
    };
    const text = `Tệp "${name}" đã được một chương trình khác thay đổi từ lần mở hoặc lưu gần nhất.`;
    UI.dialog({
      title: "Tệp đã thay đổi",
      width: 480,
      content: [
        util.h("p", { text }),
        util.h("p", { class: "hint", text: "Ghi đè sẽ làm mất những thay đổi đó." }),
      ],
      buttons: [
        { label: "Hủy" },
        { label: "Ghi đè", run: answer("write") },
        { label: "Lưu thành tệp khác...", primary: true, run: answer("elsewhere") },
      ],
      onClose: () => resolve("cancel"),
    });
  });
}
