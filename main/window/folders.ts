import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { registryFolders } from "./registry";

export type UserFolder = "Videos" | "Pictures" | "Documents" | "Downloads" | "Desktop";

/**
 * Linux stores the paths of the user's folders, whose names are translated, in a file with lines such as
 * XDG_VIDEOS_DIR="$HOME/Phim".
 */
function fromUserDirs(kind: UserFolder): string | undefined {
  const file = join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "user-dirs.dirs");
  if (process.platform !== "linux" || !existsSync(file)) return undefined;
  const name = kind === "Downloads" ? "DOWNLOAD" : kind.toUpperCase();
  const line = new RegExp(`^XDG_${name}_DIR="(.*)"$`, "m").exec(readFileSync(file, "utf8"));
  return line?.[1]?.replace("$HOME", homedir());
}

/**
 * Names of the registry values in which Windows stores the paths of the user's folders. Users may move these folders
 * to another drive or into the cloud.
 */
const REGISTRY: Record<UserFolder, string> = {
  Videos: "My Video",
  Pictures: "My Pictures",
  Documents: "Personal",
  Downloads: "{374DE290-123F-4565-9164-39C4925E467B}",
  Desktop: "Desktop",
};

const fromRegistry = (kind: UserFolder) => registryFolders().get(REGISTRY[kind]);

export function userFolder(kind: UserFolder): string {
  const name = process.platform === "darwin" && kind === "Videos" ? "Movies" : kind;
  const folders = [fromUserDirs(kind) ?? fromRegistry(kind), join(homedir(), name)];
  return folders.find((folder) => folder && existsSync(folder)) ?? homedir();
}

/**
 * Returns the working folder for programs that the host starts. Some of them show file dialogs, which offer their
 * working folder to the user. Without this setting it would be the host's data folder, where nothing may be saved.
 */
export const startFolder = (): string => nearestFolder(homedir());

/** Returns the folder, or its nearest existing parent. The folder may have been moved, or its drive removed. */
export function nearestFolder(folder: string): string {
  for (let near = folder; ; near = dirname(near)) {
    if (existsSync(near)) return near;
    if (near === dirname(near)) return homedir();
  }
}
