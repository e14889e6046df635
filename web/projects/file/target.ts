import { App } from "../../core/app";
import { util } from "../../core/util";
import { isCancel } from "../../shell/files/allowed";
import { LastDir, type PickerOptions, type PickerType, SaveTarget } from "../../shell/files/api";
import type { ProjectTarget } from "./api";

/** Browser file handle with the permission method that only some browsers have. */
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

/**
 * Returns the target that lets the next save overwrite the project file at this path; null for an old .json document.
 */
export function nativeTarget(path: string): ProjectTarget | null {
  const name = path.split(/[\\/]/).pop() ?? path;
  const ext = /\.(kivrel|svl)$/i.exec(name)?.[1].toLowerCase();
  return ext ? { native: true, path, name, ext } : null;
}

/**
 * Whether the file of the last save still exists. Always true in the desktop window, which creates a missing file
 * again.
 */
export async function stillThere(target: ProjectTarget): Promise<boolean> {
  if ("native" in target || !target.getFile) return true;
  return target.getFile().then(
    () => true,
    () => false,
  );
}

/**
 * Asks for permission to write to a file that was opened only for reading. Call this before the time-consuming work
 * of a save: browsers allow the question only shortly after a click or key press.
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

/**
 * Lets the user choose the file in which the project is saved. Returns null if this browser has no file dialog; the
 * project file is then downloaded instead.
 */
export async function askTarget(suggested: string): Promise<ProjectTarget | "cancel" | null> {
  if (!SaveTarget.enabled()) return null;
  if (!SaveTarget.native()) return askBrowser(suggested);
  const choice = await SaveTarget.pick(suggested, App.Formats.projectExt);
  return choice === "cancel" || choice?.native ? choice : null;
}
