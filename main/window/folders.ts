import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** The program's own folder among the user's application data. */
export function dataFolder(): string {
  const { env, platform } = process;
  const home = homedir();
  if (platform === "win32") return join(env.APPDATA ?? join(home, "AppData", "Roaming"), "Kivrel");
  if (platform === "darwin") return join(home, "Library", "Application Support", "Kivrel");
  return join(env.XDG_CONFIG_HOME || join(home, ".config"), "Kivrel");
}

export type UserFolder = "Videos" | "Pictures" | "Documents" | "Downloads" | "Desktop";

/** Linux keeps the names, which are in the user's language, in a file of lines like XDG_VIDEOS_DIR="$HOME/Phim". */
function fromUserDirs(kind: UserFolder): string | undefined {
  const file = join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "user-dirs.dirs");
  if (process.platform !== "linux" || !existsSync(file)) return undefined;
  const name = kind === "Downloads" ? "DOWNLOAD" : kind.toUpperCase();
  const line = new RegExp(`^XDG_${name}_DIR="(.*)"$`, "m").exec(readFileSync(file, "utf8"));
  return line?.[1]?.replace("$HOME", homedir());
}

export function userFolder(kind: UserFolder): string {
  const name = process.platform === "darwin" && kind === "Videos" ? "Movies" : kind;
  const folder = fromUserDirs(kind) ?? join(homedir(), name);
  return existsSync(folder) ? folder : homedir();
}
