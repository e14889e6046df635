import { existsSync } from "node:fs";
import { extname } from "node:path";
import type { DialogFilter } from "./bridge-types";

/**
 * Adds the filter's first extension if the path has none of the filter's extensions, so that a double click opens the
 * file. A dot alone is no extension: "Phim 1.5" becomes "Phim 1.5.mp4".
 */
export function withExtension(path: string, [filter]: readonly DialogFilter[]): string {
  const extensions = filter?.extensions ?? [];
  const has = extensions.some((ext) => ext === "*" || path.toLowerCase().endsWith(`.${ext.toLowerCase()}`));
  return has || !extensions[0] ? path : `${path}.${extensions[0]}`;
}

/** Returns the path, with a number added to the file name if the path already exists. */
export function freePath(path: string): string {
  const ext = extname(path);
  const bare = path.slice(0, path.length - ext.length);
  for (let n = 0; ; n++) {
    const free = n ? `${bare} (${n})${ext}` : path;
    if (!existsSync(free)) return free;
  }
}
