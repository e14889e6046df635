const STATEMENT = /^(?:(?:var|let|const|if|for|while|switch|return|function|try|do)\b|[{}])/;
const OPEN = "([{";
const CLOSE = ")]}";
const QUOTES = "'\"`";

const beginsStatement = (text: string): boolean => STATEMENT.test(text.trim());

/** Returns the position after a string literal that begins at `start`. */
function behindQuote(text: string, start: number): number {
  let i = start + 1;
  while (i < text.length && text[i] !== text[start]) i += text[i] === "\\" ? 2 : 1;
  return i + 1;
}

function lastSemicolon(text: string): number {
  let last = -1;
  let depth = 0;
  for (let i = 0; i < text.length; i++) {
    const letter = text[i]!;
    if (QUOTES.includes(letter)) i = behindQuote(text, i) - 1;
    else if (text.startsWith("//", i)) {
      const end = text.indexOf("\n", i);
      if (end < 0) break;
      i = end;
    } else if (OPEN.includes(letter)) depth++;
    else if (CLOSE.includes(letter)) depth--;
    else if (letter === ";" && depth === 0) last = i;
  }
  return last;
}

/**
 * Returns a function body that returns `value`. The line break keeps a comment at the end of `value` from hiding the
 * closing bracket.
 */
const returning = (before: string, value: string): string => `${before}return (${value}\n);`;

/**
 * Removes white space and semicolons at the end of an expression. A regular expression would be extremely slow on
 * long runs of white space.
 */
function withoutEnd(text: string): string {
  let end = text.length;
  while (end > 0 && (text[end - 1] === ";" || !text[end - 1]!.trim())) end--;
  return text.slice(0, end);
}

function splitAtSemicolon(text: string): string | undefined {
  const bare = withoutEnd(text);
  const at = lastSemicolon(bare);
  const tail = bare.slice(at + 1);
  if (at < 0 || !tail.trim() || beginsStatement(tail)) return undefined;
  return returning(`${bare.slice(0, at + 1)}\n`, tail);
}

function splitAtLine(text: string): string | undefined {
  const lines = text.trimEnd().split("\n");
  while (lines.length && /^\s*(\/\/|$)/.test(lines.at(-1)!)) lines.pop();
  const last = lines.pop()?.replace(/;\s*$/, "");
  if (last === undefined) return undefined;
  if (beginsStatement(last)) return [...lines, last].join("\n");
  return returning(lines.map((line) => `${line}\n`).join(""), last);
}

/**
 * Returns possible function bodies for the text of an expression, the most likely first. The text is usually a value,
 * or some statements followed by a value. `return` is added before this value.
 */
export function bodiesOf(text: string): string[] {
  const all = [returning("", text), splitAtSemicolon(text), splitAtLine(text), text];
  return all.filter((body) => body !== undefined);
}
