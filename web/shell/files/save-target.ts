/*
 * Asks the user where to save a file, through the desktop host's dialog if there is one, and
 * otherwise through the browser's save picker. `pick` first replaces a legacy extension, then
 * asks. It returns the chosen target, "cancel" if the user backed out, or null if there is no
 * picker or it failed. The stored setting whether to ask at all isn't checked by `pick`; `enabled`
 * combines it with the availability of a dialog.
 */
import { App } from "../../core/app";
import { extensionOf } from "../../core/formats";
import { stored } from "../../core/stored";
import { UI } from "../../ui/api";
import { isCancel, pickersAllowed } from "./allowed";
import {
  type HandleFileTarget,
  LastDir,
  type NativeFileTarget,
  type PickerOptions,
  SaveTarget,
  type SaveTargetApi,
} from "./api";

const { Formats } = App;
const KEY = "svl-save-ask";

const MIME: Record<string, string> = {
  mp4: "video/mp4",
  webm: "video/webm",
  png: "image/png",
  zip: "application/zip",
  svl: "application/x-svl",
  kivrel: "application/x-kivrel",
  kivlib: "application/x-kivlib",
  kivmotion: "application/x-kivmotion",
  kivfx: "application/x-kivfx",
  json: "application/json",
};

/**
 * Maps the legacy extension of each file format to the current one. The program reads files with legacy extensions,
 * but writes only current ones.
 */
const CURRENT: Record<string, string> = {
  [Formats.projectLegacy]: Formats.projectExt,
  [Formats.libLegacy]: Formats.libExt,
  [Formats.motionLegacy]: Formats.motionExt,
  [Formats.fxLegacy]: Formats.fxExt,
};

/**
 * The given extension wins over the one in the name, and "bin" is used if there is neither. Where
 * "svl" maps to "kivrel", "film.svl" loses its last 3 characters and becomes "film.kivrel". A name
 * without the legacy ending stays as it is.
 */
function currentName(fileName: string, given?: string): { name: string; ext: string } {
  const givenExtension = (given || extensionOf(fileName) || "bin").toLowerCase();
  const ext = CURRENT[givenExtension] ?? givenExtension;
  const legacy = ext !== givenExtension && fileName.toLowerCase().endsWith(`.${givenExtension}`);
  return { name: legacy ? fileName.slice(0, -givenExtension.length) + ext : fileName, ext };
}

async function askHost(fileName: string, ext: string): Promise<NativeFileTarget | "cancel"> {
  const reply = await globalThis.svlNative!.saveDialog!({
    defaultPath: fileName,
    filters: [{ name: ext.toUpperCase(), extensions: [ext] }],
  });
  if (reply?.refused) UI.toast(reply.refused, "error");
  // A missing reply or a reply without a path counts as cancelled too.
  const path = reply?.canceled ? null : reply?.filePath;
  return path ? { native: true, path, name: path.split(/[\\/]/).at(-1)!, ext } : "cancel";
}

function firstFolder(ext: string): string {
  if (/mp4|webm|mov/.test(ext)) return "videos";
  return ext === "png" ? "pictures" : "documents";
}

async function askBrowser(suggestedName: string, ext: string): Promise<HandleFileTarget> {
  const id = `svl-${ext}`;
  const usedKey = `svl-save-used-${id}`;
  const type = SaveTarget.MIME[ext] ?? "application/octet-stream";
  const options: PickerOptions = {
    id,
    suggestedName,
    types: [{ description: ext.toUpperCase(), accept: { [type]: [`.${ext}`] } }],
  };
  // Suggests a general folder until the first successful save with this id. A folder known to
  // `LastDir` takes precedence, because `opts` overwrites `startIn`.
  if (stored.read(usedKey) !== 1) options.startIn = firstFolder(ext);
  const kind = ext === Formats.projectExt ? "project" : `export-${ext}`;
  const picker = (given: PickerOptions) => window.showSaveFilePicker!(given);
  // Throws if the user cancels, so the lines below record only completed choices.
  const handle = await LastDir.call(picker, LastDir.opts(kind, options, "export"));
  LastDir.set(kind, handle);
  // "export" is the fallback for file types that have no remembered place of their own yet.
  if (kind !== "project") LastDir.set("export", handle);
  stored.write(usedKey, 1);
  return { handle, name: handle.name, ext };
}

export const saveTarget = {
  KEY,
  MIME,
  // Only a stored 0 turns asking off.
  ask: () => stored.read(KEY) !== 0,
  setAsk: (on) => void stored.write(KEY, on ? 1 : 0),
  native: () => typeof globalThis.svlNative?.saveDialog === "function",
  available: () =>
    SaveTarget.native() || (typeof window.showSaveFilePicker === "function" && pickersAllowed()),
  enabled: () => SaveTarget.ask() && SaveTarget.available(),

  async pick(fileName, given) {
    const { name, ext } = currentName(fileName, given);
    try {
      // Without `await` here, a rejected promise would bypass the `catch` below.
      if (SaveTarget.native()) return await askHost(name, ext);
      return window.showSaveFilePicker ? await askBrowser(name, ext) : null;
    } catch (error) {
      if (isCancel(error)) return "cancel";
      console.warn("[Lưu] showSaveFilePicker lỗi, dùng tải xuống:", error);
      return null;
    }
  },
} satisfies Partial<SaveTargetApi>;
