import { existsSync } from "node:fs";
import { basename, extname, isAbsolute, join } from "node:path";
import type { SaveDialogOptions, SaveDialogReply } from "./bridge-types";
import { withExtension } from "./file-name";
import type { HostParts } from "./parts";
import { OWN_FOLDER_REFUSED } from "./paths";
import type { HostWindow } from "./window/api";
import { type UserFolder, userFolder } from "./window/folders";

const FOLDERS: Record<string, UserFolder> = { ".mp4": "Videos", ".webm": "Videos", ".png": "Pictures" };

/**
 * Returns the path at which the Save dialog opens. An absolute `name` is used as it is; otherwise only its last
 * component is used, in the last export folder or the user's folder for that kind of file.
 */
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
  const last = settings.folder("export");
  const name = defaultPath || "tep";
  // Earlier versions of the program let the user save in the data folder.
  let start = savePath(
    isAbsolute(name) && paths.isOwn(name) ? basename(name) : name,
    last && !paths.isOwn(last) ? last : undefined,
  );
  for (;;) {
    const chosen = await desktop.chooseSavePath(window, { start, filters, recent: paths.folders() });
    if (!chosen) return { canceled: true, filePath: null };
    const filePath = withExtension(chosen, filters);
    if (paths.isOwn(filePath)) return { canceled: true, filePath: null, refused: OWN_FOLDER_REFUSED };
    // The dialog has asked before replacing a file, but it only knew the name that the user typed. With the added
    // extension, the name may belong to another existing file. The dialog then opens again and asks about this file.
    if (filePath === chosen || !existsSync(filePath)) {
      settings.rememberFolder("export", filePath);
      paths.add(filePath);
      return { canceled: false, filePath };
    }
    start = filePath;
  }
}
