import { App } from "../../core/app";
import { extensionOf } from "../../core/formats";
import { util } from "../../core/util";
import { isCancel } from "../../shell/files/allowed";
import { LastDir, type PickerOptions, type PickerType, SaveTarget } from "../../shell/files/api";
import { UI } from "../../ui/api";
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

/** Whether a save may overwrite the project file with this name. Other files, such as old .json documents, stay. */
export const isOwnName = (name: string): boolean => App.Formats.isProjectName(name) || !extensionOf(name);

/**
 * Returns the target that lets the next save overwrite the project file at this path; null for an old .json document.
 */
export function nativeTarget(path: string): ProjectTarget | null {
  const name = path.split(/[\\/]/).pop() ?? path;
  const ext = extensionOf(name).toLowerCase() || App.Formats.projectExt;
  return isOwnName(name) ? { native: true, path, name, ext } : null;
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
 * Asks for permission to write to a file that was opened only for reading, or before the page was reloaded. Returns
 * false if the user refuses.
 *
 * Call this directly in the click or key handler: browsers allow the question only shortly afterwards. Until the user
 * has agreed, the file may not even be readable.
 */
export async function allowWriting(target: ProjectTarget): Promise<boolean> {
  if ("native" in target) return true;
  // Some browsers give no answer. In this case, try to write: the attempt shows whether writing is allowed.
  const answer = await (target as AskingHandle).requestPermission?.({ mode: "readwrite" }).catch(() => null);
  return !answer || answer === "granted";
}

/**
 * Whether the browser has refused to show a file dialog only because the last click or key press was too long ago, for
 * example because writing to another file has failed after minutes.
 */
const isTooLate = (error: unknown): boolean =>
  (error as Error | null)?.name === "SecurityError" && navigator.userActivation?.isActive === false;

/** Lets the user click, so that the browser shows a file dialog again. Returns false if the user cancels. */
function askForClick(): Promise<boolean> {
  return new Promise((resolve) => {
    const choose = (close: () => void) => {
      resolve(true);
      close();
    };
    const { el } = UI.dialog({
      title: "Dự án chưa được lưu ra tệp",
      width: 420,
      content: util.h("p", { text: "Hãy chọn nơi lưu để lưu tiếp." }),
      buttons: [{ label: "Hủy" }, { label: "Chọn nơi lưu...", primary: true, run: choose }],
      canClose: (reason) => reason !== "overlay",
      onClose: () => resolve(false),
    });
    el.parentElement?.classList.add("save-over");
  });
}

async function askBrowser(
  suggested: string,
  last: ProjectTarget | null,
): Promise<ProjectTarget | "cancel" | null> {
  const options = LastDir.opts<PickerOptions>(KIND, {
    id: PICKER,
    suggestedName: suggested,
    types: [{ description: "Dự án Kivrel (.kivrel)", accept: PACKAGES }],
  });
  if (last && !("native" in last)) options.startIn = last;
  try {
    const handle = await LastDir.call((given) => window.showSaveFilePicker!(given), options);
    LastDir.set(KIND, handle);
    return handle;
  } catch (error) {
    if (isCancel(error)) return "cancel";
    if (isTooLate(error)) return (await askForClick()) ? askBrowser(suggested, last) : "cancel";
    console.warn("[Lưu] showSaveFilePicker lỗi, dùng tải xuống:", error);
    return null;
  }
}

/**
 * Lets the user choose the file in which the project is saved. Returns null if this browser has no file dialog; the
 * project file is then downloaded instead.
 *
 * `last`: the file to which the project was saved last, if any. The dialog opens in its folder.
 */
export async function askTarget(
  suggested: string,
  last: ProjectTarget | null,
): Promise<ProjectTarget | "cancel" | null> {
  if (!SaveTarget.enabled()) return null;
  if (!SaveTarget.native()) return askBrowser(suggested, last);
  const folder = last && "native" in last ? last.path.slice(0, -last.name.length) : "";
  const choice = await SaveTarget.pick(folder + suggested, App.Formats.projectExt);
  return choice === "cancel" || choice?.native ? choice : null;
}
