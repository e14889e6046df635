import { execFileSync } from "node:child_process";
import { readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const FOLDERS = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders";

/**
 * Decodes a value of an exported registry file. Texts that contain variables such as %USERPROFILE% are exported as
 * UTF-16 bytes in hexadecimal.
 */
function textOf(value: string): string {
  const bytes = /^hex\(2\):(.*)/.exec(value)?.[1];
  if (bytes === undefined) return value.slice(1, -1).replace(/\\(.)/g, "$1");
  return Buffer.from(bytes.replaceAll(",", ""), "hex").toString("utf16le").replace(/\0.*/, "");
}

/**
 * Returns the text values of an exported registry key by their names, with the variables replaced by their values.
 */
export function textsIn(list: string, env: NodeJS.ProcessEnv): Map<string, string> {
  const lines = list.replace(/\\\r?\n */g, "").matchAll(/^"(.*?)"=(".*"|hex\(2\):.*?)\r?$/gm);
  const fill = (text: string) => text.replace(/%(.+?)%/g, (all, name: string) => env[name] ?? all);
  return new Map([...lines].map(([, name = "", value = ""]) => [name, fill(textOf(value))]));
}

/**
 * Reads the paths of the user's folders through an exported file. The printed output of `reg.exe` would lose letters
 * that the console's encoding doesn't contain.
 */
function readFolders(): Map<string, string> {
  const file = join(tmpdir(), `kivrel-${process.pid}.reg`);
  try {
    execFileSync("reg.exe", ["export", FOLDERS, file, "/y"], { stdio: "ignore", windowsHide: true });
    return textsIn(readFileSync(file, "utf16le"), process.env);
  } catch {
    // Some companies forbid access to the registry. The user's folders, such as Documents, are then expected at their
    // default places.
    return new Map();
  } finally {
    rmSync(file, { force: true });
  }
}

let folders: Map<string, string> | undefined;

/**
 * Returns the paths of the user's folders by their registry names. The map is empty on other systems than Windows.
 */
export function registryFolders(): ReadonlyMap<string, string> {
  folders ??= process.platform === "win32" ? readFolders() : new Map<string, string>();
  return folders;
}
