import { execFileSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const FOLDERS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";

/** Texts that name variables are exported byte by byte. */
function textOf(value: string): string {
  const bytes = /^hex\(2\):(.*)/.exec(value)?.[1];
  if (bytes === undefined) return value.slice(1, -1).replace(/\\(.)/g, "$1");
  return Buffer.from(bytes.replaceAll(",", ""), "hex").toString("utf16le").replace(/\0.*/, "");
}

/** The texts of an exported key by their names, with the variables filled in. */
export function textsIn(list: string, env: NodeJS.ProcessEnv): Map<string, string> {
  const lines = list.replace(/\\\r?\n */g, "").matchAll(/^"(.*?)"=(".*"|hex\(2\):.*?)\r?$/gm);
  const fill = (text: string) => text.replace(/%(.+?)%/g, (all, name: string) => env[name] ?? all);
  return new Map([...lines].map(([, name = "", value = ""]) => [name, fill(textOf(value))]));
}

/** What Windows prints itself loses the letters that its console doesn't know; a file of it has them all. */
function readFolders(): Map<string, string> {
  const file = join(tmpdir(), `kivrel-${process.pid}.reg`);
  try {
    execFileSync("reg.exe", ["export", FOLDERS, file, "/y"], { stdio: "ignore", windowsHide: true });
    return textsIn(readFileSync(file, "utf16le"), process.env);
  } catch {
    // Companies forbid it at times; then the folders are where Windows has made them.
    return new Map();
  } finally {
    rmSync(file, { force: true });
  }
}

let folders: Map<string, string> | undefined;

/** Where Windows keeps the user's own folders, by the names that its registry has for them. */
export function registryFolders(): ReadonlyMap<string, string> {
  folders ??= process.platform === "win32" ? readFolders() : new Map<string, string>();
  return folders;
}
