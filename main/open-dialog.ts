import { homedir } from "node:os";
import type { OpenDialogOptions, OpenDialogReply } from "./bridge-types";
import type { HostParts } from "./channels";
import type { HostWindow } from "./window/api";

async function choose(
  { desktop, settings }: HostParts,
  window: HostWindow,
  { properties = ["openFile"], filters = [], defaultPath }: OpenDialogOptions,
): Promise<string[]> {
  if (properties.includes("openDirectory")) {
    if (!desktop.chooseFolder) throw new DOMException("Không có hộp thoại chọn thư mục", "NotSupportedError");
    const start = defaultPath ?? settings.folder("import") ?? homedir();
    const folder = await desktop.chooseFolder(window, { start, filters: [] });
    return folder ? [folder] : [];
  }
  const extensions = filters.flatMap((filter) => filter.extensions).filter((ext) => ext !== "*");
  return window.chooseFiles(extensions, properties.includes("multiSelections"));
}

export async function openDialog(
  parts: HostParts,
  window: HostWindow,
  options: OpenDialogOptions = {},
): Promise<OpenDialogReply> {
  const filePaths = await choose(parts, window, options);
  if (filePaths[0]) parts.settings.rememberFolder("import", filePaths[0]);
  for (const path of filePaths) parts.paths.add(path);
  return { canceled: filePaths.length === 0, filePaths };
}
