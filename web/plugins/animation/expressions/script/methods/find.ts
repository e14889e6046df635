import { RE2JS } from "re2js";
import { fits, pay, payFor } from "../budget";
import { textOf } from "../convert";
import { fail } from "../failure";
import { Func, Lent, type Match, Pattern, Thing, type Value, withMembers } from "../things";

const FLAGS: Record<string, number> = {
  i: RE2JS.CASE_INSENSITIVE,
  m: RE2JS.MULTILINE,
  s: RE2JS.DOTALL,
  g: 0,
  u: 0,
  y: 0,
};

function compileAnew(source: string, flags: string): RE2JS {
  if ([...flags].some((flag, i) => !(flag in FLAGS) || flags.indexOf(flag) !== i)) {
    fail(`Cờ "${flags}" của biểu thức chính quy không hợp lệ`, "SyntaxError");
  }
  try {
    const bits = [...flags].reduce((sum, flag) => sum | FLAGS[flag]!, RE2JS.LOOKBEHINDS);
    return RE2JS.compile(RE2JS.translateRegExp(source), bits);
  } catch {
    return fail(
      `Biểu thức chính quy /${source}/ sai hoặc dùng cú pháp không hỗ trợ (nhìn trước "(?=", tham chiếu lại "\\1")`,
      "SyntaxError",
    );
  }
}

const MOST_KEPT = 200;
const kept = new Map<string, RE2JS>();

/** Costs the same whether it is kept or not: a script must not end sooner on another computer. */
function compiled(source: string, flags: string): RE2JS {
  payFor(source.length * 16);
  const key = `${flags}/${source}`;
  const expression = kept.get(key) ?? compileAnew(source, flags);
  if (kept.size >= MOST_KEPT) kept.clear();
  kept.set(key, expression);
  pay(8 * expression.programSize());
  return expression;
}

/** The browser's own regular expressions can be made to search for years; these take time in proportion to the text. */
export function patternOf(source: string, flags: string): Pattern {
  const expression = compiled(source, flags);
  const size = expression.programSize();
  const names = expression.namedGroups();
  return new Pattern(source, flags, (text, from) => {
    if (from > text.length) return null;
    pay(1 + Math.floor(((text.length - from) * size) / 64));
    const matcher = expression.matcher(text);
    if (!matcher.find(from)) return null;
    const groups = Array.from({ length: matcher.groupCount() + 1 }, (_, i) => matcher.group(i) ?? undefined);
    return { index: matcher.start(), groups, names };
  });
}

type Finder = (text: string, from: number) => Match | null;

function finderOf(sought: Value): Finder {
  if (sought instanceof Pattern) return sought.find;
  const word = textOf(sought);
  return (text, from) => {
    payFor(text.length - from);
    const index = from > text.length ? -1 : text.indexOf(word, from);
    return index < 0 ? null : { index, groups: [word], names: {} };
  };
}

/** All matches, or the first alone. An empty match moves the search on by one. */
export function matchesOf(text: string, sought: Value, all: boolean): Match[] {
  const find = finderOf(sought);
  const found: Match[] = [];
  for (let from = 0; ; ) {
    const match = find(text, from);
    if (!match) return found;
    found.push(match);
    if (!all) return found;
    from = match.index + (match.groups[0]!.length || 1);
  }
}

const isGlobal = (sought: Value): boolean => sought instanceof Pattern && sought.flags.includes("g");

function groupsOf({ groups, names }: Match): Value {
  const entries = Object.entries(names);
  return entries.length ? new Thing(new Map(entries.map(([name, i]) => [name, groups[i]]))) : undefined;
}

/** What `exec` and `match` answer: the groups, and where they were found. */
function described(input: string, match: Match): Value[] {
  const told: Record<string, Value> = { index: match.index, input, groups: groupsOf(match) };
  return withMembers(
    match.groups.slice(),
    new Lent((name) => (Object.hasOwn(told, name) ? told[name] : undefined)),
  );
}

/** Fills in `$&`, `$1` and the like. */
function expanded(template: string, text: string, match: Match): string {
  const { groups, index, names } = match;
  return template.replace(/\$(?:([$&`'])|(\d\d?)|<([^>]*)>)/g, (sign, mark, number, name) => {
    if (mark === "$") return "$";
    if (mark === "&") return groups[0]!;
    if (mark === "`") return text.slice(0, index);
    if (mark === "'") return text.slice(index + groups[0]!.length);
    if (name !== undefined) return Object.keys(names).length ? (groups[names[name] ?? -1] ?? "") : sign;
    if (Number(number) > 0 && Number(number) < groups.length) return groups[Number(number)] ?? "";
    const first = Number(number[0]);
    return first > 0 && first < groups.length ? (groups[first] ?? "") + number.slice(1) : sign;
  });
}

export function replace(text: string, sought: Value, by: Value, all = isGlobal(sought)): string {
  let result = "";
  let at = 0;
  for (const match of matchesOf(text, sought, all)) {
    const { groups, index } = match;
    const put =
      by instanceof Func
        ? textOf(by.run([...groups, index, text], undefined))
        : expanded(textOf(by), text, match);
    result += text.slice(at, index) + put;
    payFor(put.length);
    fits(result.length);
    at = index + groups[0]!.length;
  }
  return result + text.slice(at);
}

export function match(text: string, sought: Value): Value {
  const pattern = sought instanceof Pattern ? sought : patternOf(textOf(sought ?? ""), "");
  const found = matchesOf(text, pattern, isGlobal(pattern));
  if (!found.length) return null;
  return isGlobal(pattern) ? found.map(({ groups }) => groups[0]) : described(text, found[0]!);
}

export const matchAll = (text: string, sought: Value): Value =>
  matchesOf(text, sought, true).map((one) => described(text, one));

export function split(text: string, by: Value): Value[] {
  if (by === undefined) return [text];
  if (!(by instanceof Pattern)) return text.split(textOf(by));
  const parts: Value[] = [];
  let at = 0;
  for (const { groups, index } of matchesOf(text, by, true)) {
    const end = index + groups[0]!.length;
    if (end === 0 || index >= text.length) continue;
    parts.push(text.slice(at, index), ...groups.slice(1));
    at = end;
  }
  return [...parts, text.slice(at)];
}

/** With the flag `g` or `y` each search goes on behind the one before. */
export function exec(pattern: Pattern, text: string): Value {
  const sticky = pattern.flags.includes("y");
  const goesOn = sticky || isGlobal(pattern);
  const from = goesOn ? pattern.lastIndex : 0;
  const found = pattern.find(text, from);
  const match = found && (!sticky || found.index === from) ? found : null;
  if (goesOn) pattern.lastIndex = match ? match.index + match.groups[0]!.length : 0;
  return match && described(text, match);
}
