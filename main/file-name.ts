import { existsSync } from "node:fs";
import { extname } from "node:path";
import type { DialogFilter } from "./bridge-types";

/** A file without its extension would not open by a double click. "Phim 1.5" has none, whatever its dot says. */
export function withExtension(path: string, [filter]: readonly DialogFilter[]): string {
  const extensions = filter?.extensions ?? [];
  const has = extensions.some((ext) => ext === "*" || path.toLowerCase().endsWith(`.${ext.toLowerCase()}`));
  return has || !extensions[0] ? path : `${path}.${extensions[0]}`;
}

/** The path, or one with a number behind its name when it is taken. */
export function freeName(path: string): string {
  const ext = extname(path);
  const bare = path.slice(0, path.length - ext.length);
  for (let n = 0; ; n++) {
    const free = n ? `${bare} (${n})${ext}` : path;
    if (!existsSync(free)) return free;
  }
}
