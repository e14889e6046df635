import { homedir } from "node:os";
import type { OpenDialogOptions, OpenDialogReply } from "./bridge-types";
import type { HostParts } from "./parts";
import { OWN_FOLDER_REFUSED } from "./paths";
import type { HostWindow } from "./window/api";

async function choose(
  { desktop, settings, paths }: HostParts,
  window: HostWindow,
  { properties = ["openFile"], filters = [], defaultPath }: OpenDialogOptions,
): Promise<string[]> {
  const forFolder = properties.includes("openDirectory");
  const last = (forFolder && settings.folder("output")) || settings.folder("import");
  const choice = { start: defaultPath || last || homedir(), filters, recent: paths.folders() };
  if (!forFolder) return desktop.chooseFiles(window, choice, properties.includes("multiSelections"));
  const folder = await desktop.chooseFolder(window, choice);
  return folder ? [folder] : [];
}

export async function openDialog(
  parts: HostParts,
  window: HostWindow,
  options: OpenDialogOptions,
): Promise<OpenDialogReply> {
  const filePaths = await choose(parts, window, options);
  const isForWriting = options.properties?.includes("openDirectory");
  if (isForWriting && filePaths.some((path) => parts.paths.isOwn(path)))
    return { canceled: true, filePaths: [], refused: OWN_FOLDER_REFUSED };
  if (filePaths[0]) parts.settings.rememberFolder(isForWriting ? "output" : "import", filePaths[0]);
  for (const path of filePaths) parts.paths.add(path);
  return { canceled: filePaths.length === 0, filePaths };
}
