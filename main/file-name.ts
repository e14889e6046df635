import type { DialogFilter } from "./bridge-types";

/** A file without its extension would not open by a double click. "Phim 1.5" has none, whatever its dot says. */
export function withExtension(path: string, [filter]: readonly DialogFilter[]): string {
  const extensions = filter?.extensions ?? [];
  const has = extensions.some((ext) => ext === "*" || path.toLowerCase().endsWith(`.${ext.toLowerCase()}`));
  return has || !extensions[0] ? path : `${path}.${extensions[0]}`;
}
