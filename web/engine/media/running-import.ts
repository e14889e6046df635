import { someOf } from "../../core/text";
import { UI } from "../../ui/api";

/**
 * Messages about files that weren't imported. If several files have the same problem, one message names all of them.
 */
const TEXTS = {
  unreadable: (names: string, why: string) => `Không đọc được tệp: ${names} (${why})`,
  unsupported: (names: string, why: string) => `Không hỗ trợ tệp: ${names}${why && ` (${why})`}`,
  failed: (names: string, why: string) => `Không nhập được ${names}: ${why}`,
};

interface Refusal {
  kind: keyof typeof TEXTS;
  name: string;
  why: string;
}

let refusals: Refusal[] = [];
let runningImports = 0;

const { compare } = new Intl.Collator(undefined, { numeric: true });

function tellAll(): void {
  const alike = new Map<string, Refusal[]>();
  // Files are read side by side, so they were refused in any order.
  for (const refusal of refusals.sort((a, b) => compare(a.name, b.name))) {
    const key = refusal.kind + refusal.why;
    alike.set(key, [...(alike.get(key) ?? []), refusal]);
  }
  refusals = [];
  const texts = [...alike.values()].map((files) => {
    const { kind, why } = files[0]!;
    return TEXTS[kind](someOf(files.map(({ name }) => name)), why);
  });
  if (texts.length) UI.toast(texts.join(". "), "error");
}

/**
 * Tells the user that a file isn't imported. While an import runs, the file is only noted. At the end of the import, a
 * single message names all such files, because most of many messages would disappear unread.
 */
export function tellRefused(kind: Refusal["kind"], name: string, why: string): void {
  refusals.push({ kind, name, why });
  if (!runningImports) tellAll();
}

/** Whether files are being imported. Meanwhile, nothing else should read many files in the background. */
export const isImporting = (): boolean => runningImports > 0;

/** Runs an import. At its end, the user is told which files were refused. */
export async function withRefusals<T>(run: () => Promise<T>): Promise<T> {
  runningImports++;
  try {
    return await run();
  } finally {
    runningImports--;
    if (!runningImports) tellAll();
  }
}
