import { existsSync } from "node:fs";
import { basename, extname, isAbsolute, join } from "node:path";
import type { SaveDialogOptions, SaveDialogReply } from "./bridge-types";
import { withExtension } from "./file-name";
import type { HostParts } from "./parts";
import type { HostWindow } from "./window/api";
import { type UserFolder, userFolder } from "./window/folders";

const FOLDERS: Record<string, UserFolder> = { ".mp4": "Videos", ".webm": "Videos", ".png": "Pictures" };

/** Where the Save dialog starts: the name as it is when absolute, else its last component in the last folder. */
export function savePath(name: string, lastFolder: string | undefined): string {
  if (isAbsolute(name)) return name;
  const folder = lastFolder ?? userFolder(FOLDERS[extname(name).toLowerCase()] ?? "Documents");
  return join(folder, basename(name.replaceAll("\\", "/")));
}

export async function saveDialog(
  { desktop, settings, paths }: HostParts,
  window: HostWindow,
  { filters = [], defaultPath }: SaveDialogOptions,
): Promise<SaveDialogReply> {
  let start = savePath(defaultPath || "tep", settings.folder("export"));
  for (;;) {
    const chosen = await desktop.chooseSavePath(window, { start, filters, recent: paths.folders() });
    if (!chosen) return { canceled: true, filePath: null };
    const filePath = withExtension(chosen, filters);
    // The dialog asked about the name as typed. With its extension it may be another file: let it ask again.
    if (filePath === chosen || !existsSync(filePath)) {
      settings.rememberFolder("export", filePath);
      paths.add(filePath);
      return { canceled: false, filePath };
    }
    start = filePath;
  }
}
