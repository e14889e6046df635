import { App } from "../../core/app";
import { util } from "../../core/util";
import { isCancel } from "../../shell/files/allowed";
import { LastDir, type PickerOptions, type PickerType, SaveTarget } from "../../shell/files/api";
import type { ProjectTarget } from "./api";

/** The members for permissions that only some browsers have. */
interface AskingHandle extends FileSystemFileHandle {
  requestPermission?(options: { mode: "readwrite" }): Promise<PermissionState>;
}

export const PICKER = "kivrel-project";
export const KIND = "project";
export const PACKAGES: PickerType["accept"] = {
  "application/x-kivrel": [".kivrel"],
  "application/x-svl": [".svl"],
};

export const suggestedName = (): string =>
  `${util.safeName(App.project.comp.name)}.${App.Formats.projectExt}`;

/** The target for the next save of a project opened from this path; null for a plain document. */
export function nativeTarget(path: string): ProjectTarget | null {
  const name = path.split(/[\\/]/).pop() ?? path;
  const ext = /\.(kivrel|svl)$/i.exec(name)?.[1].toLowerCase();
  return ext ? { native: true, path, name, ext } : null;
}

/** Whether the file of the last save is still there. A file on disk of the host is simply written anew. */
export async function stillThere(target: ProjectTarget): Promise<boolean> {
  if ("native" in target || !target.getFile) return true;
  return target.getFile().then(
    () => true,
    () => false,
  );
}

/**
 * A file that was opened may be read, but not yet written. The browser asks for that only while the user's key
 * press or click counts, which building a large package outlasts.
 */
export async function allowWriting(target: ProjectTarget): Promise<void> {
  if ("native" in target) return;
  const answer = await (target as AskingHandle).requestPermission?.({ mode: "readwrite" }).catch(() => null);
  if (answer === "denied") throw new DOMException("", "NotAllowedError");
}

async function askBrowser(suggested: string): Promise<ProjectTarget | "cancel" | null> {
  const options: PickerOptions = {
    id: PICKER,
    suggestedName: suggested,
    types: [{ description: "Dự án Kivrel (.kivrel)", accept: PACKAGES }],
  };
  try {
    const picker = (given: PickerOptions) => window.showSaveFilePicker!(given);
    const handle = await LastDir.call(picker, LastDir.opts(KIND, options));
    LastDir.set(KIND, handle);
    return handle;
  } catch (error) {
    if (isCancel(error)) return "cancel";
    console.warn("[Lưu] showSaveFilePicker lỗi, dùng tải xuống:", error);
    return null;
  }
}

/** Lets the user choose the file. Null: there is nothing to choose with, so the package is downloaded. */
export async function askTarget(suggested: string): Promise<ProjectTarget | "cancel" | null> {
  if (!SaveTarget.enabled()) return null;
  if (!SaveTarget.native()) return askBrowser(suggested);
  const choice = await SaveTarget.pick(suggested, App.Formats.projectExt);
  return choice === "cancel" || choice?.native ? choice : null;
}
