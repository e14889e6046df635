import { withoutEnding } from "../../../core/formats";

/** Groups stand before a slash; those of «M/B/P» part single letters. */
const GROUPS = /^.*[^\s/]{3,}\//;
/** Numbers tell nothing either, and «miệngA» is two words. */
const APART = /[^\p{L}]+|(?<=\p{Ll})(?=\p{Lu})/u;
const MOUTH = / (miệng|mieng|mồm|mom|mouths?|khẩu hình|khau hinh)(?= )/g;

function wordsOf(name: string): string[] {
  // Systems write accents in two ways.
  const own = withoutEnding(name.normalize("NFC").trim()).replace(GROUPS, "");
  const text = ` ${own.split(APART).join(" ").toLowerCase()} `;
  return text.replace(MOUTH, "").split(" ").filter(Boolean);
}

/** How many words stand at the beginning of every name. */
function shared([first = [], ...others]: readonly string[][]): number {
  const differs = first.findIndex((word, i) => others.some((words) => words[i] !== word));
  return differs < 0 ? first.length : differs;
}

/** What the names of mouths tell them apart by, in small letters: of «Bé/Miệng 01 Mở.png» that is «mở». */
export function ownNames(names: readonly string[]): string[] {
  const all = names.map(wordsOf);
  const same = shared(all);
  return all.map((words) => words.slice(same).join(" "));
}
