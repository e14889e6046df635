import { UI } from "../../ui/api";
import { isCancel, pickersAllowed } from "./allowed";
import {
  FolderTarget,
  type FolderTargetApi,
  type HandleFolder,
  LastDir,
  type NativeFolder,
  type PickerOptions,
  SaveTarget,
} from "./api";

const hostCan = () => Boolean(globalThis.svlNative?.openDialog && globalThis.svlNative.makeFolder);

async function askHost(): Promise<NativeFolder | "cancel"> {
  const reply = await globalThis.svlNative!.openDialog!({ properties: ["openDirectory"] });
  if (reply?.refused) UI.toast(reply.refused, "error");
  const path = reply?.canceled ? null : reply?.filePaths[0];
  return path ? FolderTarget.native(path) : "cancel";
}

async function askBrowser(kind: string, fallbackKind?: string): Promise<HandleFolder | "cancel"> {
  const options: PickerOptions = { mode: "readwrite" };
  const picker = (given: PickerOptions) => window.showDirectoryPicker!(given);
  try {
    const handle = await LastDir.call(picker, LastDir.opts(kind, options, fallbackKind));
    LastDir.set(kind, handle);
    return { handle, name: handle.name };
  } catch (error) {
    if (isCancel(error)) return "cancel";
    throw error;
  }
}

async function writeByHost({ path }: NativeFolder, parts: string[], blob: Blob, progress?: Progress) {
  const separator = path.includes("\\") ? "\\" : "/";
  let folderPath = path.replace(/[\\/]+$/, "");
  for (const part of parts.slice(0, -1)) {
    folderPath += separator + part;
    await globalThis.svlNative!.makeFolder!(folderPath);
  }
  await SaveTarget.nativeWrite(folderPath + separator + parts.at(-1), blob, progress);
}

async function writeByHandle({ handle }: HandleFolder, parts: string[], blob: Blob, progress?: Progress) {
  let folder = handle;
  for (const part of parts.slice(0, -1)) folder = await folder.getDirectoryHandle(part, { create: true });
  const name = parts.at(-1)!;
  const file = { handle: await folder.getFileHandle(name, { create: true }), name, ext: "" };
  try {
    await SaveTarget.write(file, blob, progress);
  } catch (error) {
    await SaveTarget.discard(file);
    throw error;
  }
}

type Progress = (fraction: number) => void;

const members: FolderTargetApi = {
  available: () => hostCan() || (typeof window.showDirectoryPicker === "function" && pickersAllowed()),
  pick: (kind, fallbackKind) => (hostCan() ? askHost() : askBrowser(kind, fallbackKind)),
  native: (path) => ({
    native: true,
    path,
    name: path.split(/[\\/]/).filter(Boolean).at(-1) ?? path,
  }),
  write(folder, path, blob, onProgress) {
    const parts = path.split("/").filter(Boolean);
    return folder.native
      ? writeByHost(folder, parts, blob, onProgress)
      : writeByHandle(folder, parts, blob, onProgress);
  },
};

Object.assign(FolderTarget, members);
