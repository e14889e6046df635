import { App } from "../../../core/app";
import { FolderTarget } from "../../../shell/files/api";
import { type RecordApi, Recorder } from "../screen-api";
import { database, STORE } from "./database";

const KEY = "svl.recordFolder";
const FOLDER_KEY = "folder";
/**
 * Name under which the browser's folder picker remembers the last folder for recordings. `LastDir` adds the prefix
 * "svl-".
 */
const PICKER_KIND = "record";

/** Functions for file permissions that only some browsers have. */
interface AskingHandle extends FileSystemDirectoryHandle {
  queryPermission?(options: { mode: "readwrite" }): Promise<PermissionState>;
  requestPermission?(options: { mode: "readwrite" }): Promise<PermissionState>;
}

const MODE = { mode: "readwrite" } as const;
const isDesktop = () => App.env.kind === "desktop";

/** Reads, stores and asks for the folder in which recordings are saved. */
export const folders = {
  getNativeFolder() {
    try {
      return localStorage.getItem(KEY) ?? "";
    } catch {
      return "";
    }
  },

  setNativeFolder(path) {
    try {
      if (path) localStorage.setItem(KEY, path);
      else localStorage.removeItem(KEY);
    } catch {
      // If the browser can't store the folder, the user is asked again next time.
    }
  },

  async getWebFolder() {
    if (!FolderTarget.available()) return null;
    try {
      const read = (store: IDBObjectStore) => store.get(FOLDER_KEY) as IDBRequest<AskingHandle | undefined>;
      const handle = await database.run(STORE, "readonly", read);
      if (!handle) return null;
      // After a restart of the browser, the user must allow access to the folder again.
      const storedState = (await handle.queryPermission?.(MODE)) ?? "granted";
      const state = storedState === "prompt" ? await handle.requestPermission?.(MODE) : storedState;
      return state === "granted" ? handle : null;
    } catch {
      return null;
    }
  },

  async pickFolder() {
    if (!FolderTarget.available()) return null;
    try {
      const folder = await FolderTarget.pick(PICKER_KIND);
      if (folder === "cancel") return null;
      if (folder.native) {
        Recorder.setNativeFolder(folder.path);
        return folder.path;
      }
      await (folder.handle as AskingHandle).requestPermission?.(MODE);
      await database.run(STORE, "readwrite", (store) => store.put(folder.handle, FOLDER_KEY));
      return folder.handle;
    } catch (error) {
      console.warn("[Quay màn hình] thư mục:", error);
      return null;
    }
  },

  async ensureFolder() {
    const known = isDesktop() ? Recorder.getNativeFolder() : await Recorder.getWebFolder();
    return known || Recorder.pickFolder();
  },

  folderLabel() {
    if (isDesktop()) return Recorder.getNativeFolder() || "Chưa chọn — sẽ hỏi khi bắt đầu quay lần đầu";
    return FolderTarget.available()
      ? "Thư mục trình duyệt (File System Access) — bấm Đổi nếu chưa chọn"
      : "Trình duyệt sẽ tải tệp xuống (không nhớ thư mục)";
  },
} satisfies Partial<RecordApi>;
