import { nameKey } from "../../core/text";

/** Returns the same text for names that mean the same file. On most disks, capital letters don't matter. */
const fileKey = (name: string): string => nameKey(name).toLowerCase();

export const isSameFileName = (a: string, b: string): boolean => fileKey(a) === fileKey(b);

const COPY = / \(bản sao(?: (\d+))?\)$/;

function nextCopy(name: string): string {
  const copy = COPY.exec(name);
  if (!copy) return `${name} (bản sao)`;
  return name.replace(COPY, ` (bản sao ${Number(copy[1] ?? 1) + 1})`);
}

/**
 * Returns the first of the names "a.mp4", "a (bản sao).mp4", "a (bản sao 2).mp4" and so on that isn't taken.
 */
export function freeName(fileName: string, taken: Iterable<string>): string {
  const [ending = ""] = /\.\w+$/.exec(fileName) ?? [];
  const keys = new Set([...taken].map(fileKey));
  let name = fileName.slice(0, fileName.length - ending.length);
  while (keys.has(fileKey(name + ending))) name = nextCopy(name);
  return name + ending;
}
