import { withoutEnding } from "../../../core/formats";

/** Group names before a slash, to be removed. Slashes between single letters, as in «M/B/P», belong to the name. */
const GROUP_PREFIX = /^.*[^\s/]{3,}\//;
/** Borders between words. Digits separate words as well, and so does a capital letter: «miệngA» is two words. */
const WORD_BREAK = /[^\p{L}]+|(?<=\p{Ll})(?=\p{Lu})/u;
const MOUTH = / (miệng|mieng|mồm|mom|mouths?|khẩu hình|khau hinh)(?= )/g;

function wordsOf(name: string): string[] {
  // Some operating systems store an accent as a separate character after its letter. NFC joins the two.
  const own = withoutEnding(name.normalize("NFC").trim()).replace(GROUP_PREFIX, "");
  const text = ` ${own.split(WORD_BREAK).join(" ").toLowerCase()} `;
  return text.replace(MOUTH, "").split(" ").filter(Boolean);
}

/** Returns how many words at the beginning are the same in all names. */
function sharedWordCount([first = [], ...others]: readonly string[][]): number {
  const differs = first.findIndex((word, i) => others.some((words) => words[i] !== word));
  return differs < 0 ? first.length : differs;
}

/** Returns what distinguishes the names of mouth pictures, in lower case: «mở» for «Bé/Miệng 01 Mở.png». */
export function distinctNames(names: readonly string[]): string[] {
  const all = names.map(wordsOf);
  const sharedCount = sharedWordCount(all);
  return all.map((words) => words.slice(sharedCount).join(" "));
}
