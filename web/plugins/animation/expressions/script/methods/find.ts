import { RE2JS } from "re2js";
import { checkLength, countSteps, countStepsForLength } from "../budget";
import { textOf } from "../convert";
import { fail } from "../failure";
import {
  type Match,
  ReadOnlyObject,
  ScriptFunction,
  ScriptObject,
  ScriptRegExp,
  type Value,
  withMembers,
} from "../things";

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

const MAX_CACHED_PATTERNS = 200;
const cachedPatterns = new Map<string, RE2JS>();

/**
 * Compiles a regular expression, or returns it from the cache. Both count towards the script's step limit in the same
 * way. Otherwise, a script could exceed its limit on one computer but not on another.
 */
function compiled(source: string, flags: string): RE2JS {
  countStepsForLength(source.length * 16);
  const key = `${flags}/${source}`;
  const expression = cachedPatterns.get(key) ?? compileAnew(source, flags);
  if (cachedPatterns.size >= MAX_CACHED_PATTERNS) cachedPatterns.clear();
  cachedPatterns.set(key, expression);
  countSteps(8 * expression.programSize());
  return expression;
}

/**
 * Creates a regular expression. The browser's own `RegExp` can take years for malicious patterns. The time of this
 * implementation is proportional to the length of the text.
 */
export function patternOf(source: string, flags: string): ScriptRegExp {
  const expression = compiled(source, flags);
  const size = expression.programSize();
  const names = expression.namedGroups();
  return new ScriptRegExp(source, flags, (text, from) => {
    if (from > text.length) return null;
    countSteps(1 + Math.floor(((text.length - from) * size) / 64));
    const matcher = expression.matcher(text);
    if (!matcher.find(from)) return null;
    const groups = Array.from({ length: matcher.groupCount() + 1 }, (_, i) => matcher.group(i) ?? undefined);
    return { index: matcher.start(), groups, names };
  });
}

type Finder = (text: string, from: number) => Match | null;

function finderOf(sought: Value): Finder {
  if (sought instanceof ScriptRegExp) return sought.find;
  const word = textOf(sought);
  return (text, from) => {
    countStepsForLength(text.length - from);
    const index = from > text.length ? -1 : text.indexOf(word, from);
    return index < 0 ? null : { index, groups: [word], names: {} };
  };
}

/**
 * Returns the first match of `sought` in a text, or all matches. After an empty match, the search continues one
 * character further.
 */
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

const isGlobal = (sought: Value): boolean => sought instanceof ScriptRegExp && sought.flags.includes("g");

function groupsOf({ groups, names }: Match): Value {
  const entries = Object.entries(names);
  return entries.length
    ? new ScriptObject(new Map(entries.map(([name, i]) => [name, groups[i]])))
    : undefined;
}

/**
 * Creates the array that the script functions `exec` and `match` return for a regular expression. The array contains
 * the found text, followed by the text of each group. Its member `index` is the position of the found text in
 * `input`.
 */
function matchResult(input: string, match: Match): Value[] {
  const members: Record<string, Value> = { index: match.index, input, groups: groupsOf(match) };
  return withMembers(
    match.groups.slice(),
    new ReadOnlyObject((name) => (Object.hasOwn(members, name) ? members[name] : undefined)),
  );
}

/** Replaces `$&`, `$1` and similar placeholders in the replacement text of the script function `replace`. */
function fillTemplate(template: string, text: string, match: Match): string {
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
      by instanceof ScriptFunction
        ? textOf(by.run([...groups, index, text], undefined))
        : fillTemplate(textOf(by), text, match);
    result += text.slice(at, index) + put;
    countStepsForLength(put.length);
    checkLength(result.length);
    at = index + groups[0]!.length;
  }
  return result + text.slice(at);
}

export function match(text: string, sought: Value): Value {
  const pattern = sought instanceof ScriptRegExp ? sought : patternOf(textOf(sought ?? ""), "");
  const found = matchesOf(text, pattern, isGlobal(pattern));
  if (!found.length) return null;
  return isGlobal(pattern) ? found.map(({ groups }) => groups[0]) : matchResult(text, found[0]!);
}

export const matchAll = (text: string, sought: Value): Value =>
  matchesOf(text, sought, true).map((one) => matchResult(text, one));

export function split(text: string, by: Value): Value[] {
  if (by === undefined) return [text];
  if (!(by instanceof ScriptRegExp)) return text.split(textOf(by));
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

/**
 * Finds the next match, like `exec` in JavaScript. With the flag `g` or `y`, the search continues after the previous
 * match.
 */
export function exec(pattern: ScriptRegExp, text: string): Value {
  const sticky = pattern.flags.includes("y");
  const isRepeated = sticky || isGlobal(pattern);
  const from = isRepeated ? pattern.lastIndex : 0;
  const found = pattern.find(text, from);
  const match = found && (!sticky || found.index === from) ? found : null;
  if (isRepeated) pattern.lastIndex = match ? match.index + match.groups[0]!.length : 0;
  return match && matchResult(text, match);
}
