const COPY = / \(bản sao(?: (\d+))?\)$/;

function nextCopy(name: string): string {
  const copy = COPY.exec(name);
  if (!copy) return `${name} (bản sao)`;
  return name.replace(COPY, ` (bản sao ${Number(copy[1] ?? 1) + 1})`);
}

/**
 * Returns the first of the names "a.mp4", "a (bản sao).mp4", "a (bản sao 2).mp4" and so on that isn't taken. Capital
 * letters make no difference, as on most disks.
 */
export function freeName(fileName: string, taken: Iterable<string>): string {
  const [ending = ""] = /\.\w+$/.exec(fileName) ?? [];
  const lower = new Set([...taken].map((name) => name.toLowerCase()));
  let name = fileName.slice(0, fileName.length - ending.length);
  while (lower.has(`${name}${ending}`.toLowerCase())) name = nextCopy(name);
  return name + ending;
}
