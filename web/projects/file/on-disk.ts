import { util } from "../../core/util";
import { UI } from "../../ui/api";
import type { ProjectTarget } from "./api";

export type FileFacts = Pick<File, "size" | "lastModified">;

/** Size and modification time of each project file when this page last read or wrote the file. */
const lastSeen = new WeakMap<ProjectTarget, FileFacts>();

/** Size and checksum of a medium. With them, the medium is found in a project file, whatever its name there. */
export interface MediumFacts {
  size: number;
  crc: number;
}

/**
 * The media in each project file, by their ids. Noted when this page writes or opens the file, so it stays true when the
 * user removes media from the open project.
 */
export const mediaInFile = new WeakMap<ProjectTarget, Record<string, MediumFacts>>();

export const seenOf = (target: ProjectTarget): FileFacts | undefined => lastSeen.get(target);

/** Returns the project file as it is on the disk now. `target`: path or handle of this file. */
export function fileOf(target: ProjectTarget): Promise<File> {
  return "native" in target ? globalThis.svlNative!.fileAt(target.path) : target.getFile();
}

export function remember(target: ProjectTarget | null, { size, lastModified }: FileFacts): void {
  if (target) lastSeen.set(target, { size, lastModified });
}

/**
 * Forgets the state in which this page last read or wrote the file. The file is then only replaced if the user agrees.
 */
export const forgetContent = (target: ProjectTarget): boolean => lastSeen.delete(target);

export const isSameState = (one: FileFacts, other: FileFacts): boolean =>
  one.size === other.size && one.lastModified === other.lastModified;

/**
 * The state of a project file compared with what this page knows about it.
 *
 * "same": unchanged since this page, or an earlier session of the same project, has read or written it.
 *
 * "unknown": the file can't be read now, or this page doesn't know how it was before.
 */
export type FileState = "same" | "changed" | "gone" | "unknown";

export async function stateOf(target: ProjectTarget): Promise<FileState> {
  try {
    const now = await fileOf(target);
    const before = lastSeen.get(target);
    if (!before) return "unknown";
    return isSameState(now, before) ? "same" : "changed";
  } catch (error) {
    return (error as Partial<Error> | null)?.name === "NotFoundError" ? "gone" : "unknown";
  }
}

/**
 * Whether another program has changed the file since this page last read or wrote it. False for a deleted file:
 * overwriting can't lose anything then.
 */
export const changedSince = async (target: ProjectTarget): Promise<boolean> =>
  (await stateOf(target)) === "changed";

/** Asks the user whether to overwrite a file that another program has changed, to save elsewhere, or to cancel. */
export function askAboutChangedFile(name: string): Promise<"write" | "elsewhere" | "cancel"> {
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
