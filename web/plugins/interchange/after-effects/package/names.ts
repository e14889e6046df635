import { withoutAccents } from "../../../../core/text";

const MAX_NAME_CHARS = 60;

/** Returns a file name's extension with its dot in lower case, or an empty string if there is none. */
export const extOf = (name: string): string => /\.[a-z0-9]{1,5}$/i.exec(name)?.[0].toLowerCase() ?? "";

/**
 * Returns a file name that every operating system, archive and script accepts: unaccented letters, digits, dots,
 * hyphens.
 */
export function safeFile(text?: string | null): string {
  const plain = withoutAccents(text || "tep")
    .replace(/[^A-Za-z0-9._-]+/g, "_")
    .replace(/_+/g, "_")
    .replace(/^[._-]+/, "");
  const ext = extOf(plain);
  const base = plain
    .slice(0, plain.length - ext.length)
    .replace(/_+$/, "")
    .slice(0, MAX_NAME_CHARS)
    .replace(/_+$/, "");
  return (base || "tep") + ext;
}

/** Hands out unique paths. Paths that differ only in upper and lower case count as equal, as on Windows. */
export class Paths {
  readonly #used = new Set<string>();

  mark(path: string): string {
    this.#used.add(path.toLowerCase());
    return path;
  }

  unique(folder: string, name: string): string {
    const ext = extOf(name);
    const base = name.slice(0, name.length - ext.length);
    let path = folder + name;
    for (let n = 2; this.#used.has(path.toLowerCase()); n++) path = `${folder}${base}_${n}${ext}`;
    return this.mark(path);
  }
}
