import { App } from "../../core/app";
import { whyUnreadable } from "../../core/reasons";
import { someOf } from "../../core/text";
import { UI } from "../../ui/api";
import { hostFilters, pickerTypes, withoutUnknown } from "./accept";
import { isCancel } from "./allowed";
import { FilePicker, type FilePickerApi, LastDir, type PickerOptions, type PickRequest } from "./api";
import { showWithoutEnding } from "./last-dir";

const { isProjectName, isLibName, isMotionName, isFxName } = App.Formats;

/**
 * Returns a file whose content is read from disk only when needed. The file has no type, so importers decide by its
 * name.
 */
async function fileAt(path: string): Promise<File> {
  const file = await globalThis.svlNative!.fileAt(path);
  return new File([file], file.name, { lastModified: file.lastModified });
}

/**
 * Gets the chosen files. If some can't be read, for example because another program has locked them, the user is told
 * their names and the others are returned.
 */
async function readableOf<T>(
  chosen: readonly T[],
  nameOf: (one: T) => string,
  fileOf: (one: T) => Promise<File>,
): Promise<File[]> {
  const files: File[] = [];
  const failed: string[] = [];
  let reason = "";
  for (const one of chosen) {
    try {
      files.push(await fileOf(one));
    } catch (error) {
      failed.push(nameOf(one));
      reason ||= whyUnreadable(error);
    }
  }
  if (failed.length) UI.toast(`Không đọc được tệp: ${someOf(failed)} (${reason})`, "error");
  return files;
}

const nameAt = (path: string): string => path.split(/[\\/]/).at(-1) ?? path;

async function askHost(request: PickRequest): Promise<File[]> {
  const reply = await globalThis.svlNative!.openDialog!({
    properties: request.multiple ? ["openFile", "multiSelections"] : ["openFile"],
    filters: request.filters ?? hostFilters(request.accept, request.description),
  });
  return reply?.canceled ? [] : readableOf(reply?.filePaths ?? [], nameAt, fileAt);
}

async function askBrowser(id: string, request: PickRequest): Promise<File[]> {
  const options: PickerOptions = { id, multiple: request.multiple === true };
  const types = request.types ?? pickerTypes(request.accept, request.description);
  if (types) options.types = types;
  showWithoutEnding(options);
  const kind = id.replace("kivrel-", "");
  const picker = (given: PickerOptions) => window.showOpenFilePicker!(given);
  const handles = await LastDir.call(picker, LastDir.opts(kind, options));
  LastDir.set(kind, handles[0]);
  return readableOf(
    handles,
    ({ name }) => name,
    (handle) => handle.getFile(),
  );
}

export const filePicker = {
  async open(request) {
    if (globalThis.svlNative?.openDialog) return askHost(request);
    if (LastDir.usable()) {
      try {
        return await askBrowser(FilePicker.mapId(request.id, request.kind), request);
      } catch (error) {
        if (isCancel(error)) return [];
        console.warn("[Chọn tệp] showOpenFilePicker lỗi, dùng ô chọn tệp:", error);
      }
    }
    const accept = App.Touch?.on ? withoutUnknown(request.accept) : request.accept;
    return App._pickInput(request.id || "file-import", accept, request.multiple);
  },

  dirOf: (path) => /^(.*)[\\/]/s.exec(path)?.[1] ?? "",
  extOfPath: (path) => /\.([a-z0-9]{1,8})$/i.exec(path)?.[1].toLowerCase() ?? "",
  isProjectName,
  isLibName,
  isMotionName,
  isFxName,
} satisfies Partial<FilePickerApi>;

App.pickFiles = (id, accept, multiple) => FilePicker.open({ id, accept, multiple });
