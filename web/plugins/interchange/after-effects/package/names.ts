import { withoutAccents } from "../../../../core/text";

const LONGEST = 60;

/** The extension with its dot, in lower case; empty without any. */
export const extOf = (name: string): string => /\.[a-z0-9]{1,5}$/i.exec(name)?.[0].toLowerCase() ?? "";

/** A name that every system, archive and script takes: letters without accents, digits, dots, hyphens. */
export function safeFile(text?: string | null): string {
  const plain = withoutAccents(text || "tep")
    .replace(/[^A-Za-z0-9._-]+/g, "_")
    .replace(/_+/g, "_")
    .replace(/^[._-]+/, "");
  const ext = extOf(plain);
  const base = plain
    .slice(0, plain.length - ext.length)
    .replace(/_+$/, "")
    .slice(0, LONGEST)
    .replace(/_+$/, "");
  return (base || "tep") + ext;
}

/** Hands out paths that differ in more than the case of their letters. */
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
