/*
 * Implements the string methods that scripts can call, mostly by converting the arguments and
 * handing them to the browser's own string functions. The converter at the end of the table turns
 * the receiver into text and charges steps for its length before a method runs. Searching and
 * replacing with patterns goes to the shared functions in `find`, which do their own counting.
 */
import { checkLength, countStepsForLength } from "../budget";
import { numberOf, textOf, wholeOf } from "../convert";
import { fail } from "../failure";
import type { Value } from "../things";
import { match, matchAll, matchesOf, replace, split } from "./find";
import { methods } from "./table";

/**
 * Keeps undefined as it is, so that the built-in function applies its own default, such as the end
 * of the text for `endsWith`.
 */
const optional = (value: Value) => (value === undefined ? undefined : numberOf(value));

function padded(text: string, side: "padStart" | "padEnd", [length, by]: Value[]): string {
  const wanted = wholeOf(length);
  // Checked before padding, so a huge requested length fails before the text is built.
  checkLength(wanted);
  return text[side](wanted, by === undefined ? " " : textOf(by));
}

export const TEXT = methods<string>(
  {
    at: (text, [i]) => text.at(wholeOf(i)),
    charAt: (text, [i]) => text.charAt(wholeOf(i)),
    charCodeAt: (text, [i]) => text.charCodeAt(wholeOf(i)),
    codePointAt: (text, [i]) => text.codePointAt(wholeOf(i)),
    concat(text, parts) {
      let whole = text;
      // Checks the growing text after each part, not just at the end.
      for (const part of parts) checkLength((whole += textOf(part)).length);
      return whole;
    },
    endsWith: (text, [word, end]) => text.endsWith(textOf(word), optional(end)),
    includes: (text, [word, from]) => text.includes(textOf(word), optional(from)),
    indexOf: (text, [word, from]) => text.indexOf(textOf(word), optional(from)),
    lastIndexOf: (text, [word, from]) => text.lastIndexOf(textOf(word), optional(from)),
    localeCompare: (text, [other]) => text.localeCompare(textOf(other), "vi"),
    match: (text, [pattern]) => match(text, pattern),
    matchAll: (text, [pattern]) => matchAll(text, pattern),
    padEnd: (text, args) => padded(text, "padEnd", args),
    padStart: (text, args) => padded(text, "padStart", args),
    repeat(text, [count]) {
      const times = wholeOf(count);
      if (times < 0) fail("Số lần lặp lại không hợp lệ", "RangeError");
      // The product is the exact length of the result, so the check can come before the text
      // exists. For an empty text the product says nothing about the count, so that case skips
      // `repeat`.
      checkLength(times * text.length);
      return text.length ? text.repeat(times) : "";
    },
    replace: (text, [sought, by]) => replace(text, sought, by),
    // Passes true to replace every match. Plain `replace` does so just for a pattern with the flag
    // `g`.
    replaceAll: (text, [sought, by]) => replace(text, sought, by, true),
    search: (text, [pattern]) => matchesOf(text, pattern, false)[0]?.index ?? -1,
    slice: (text, [from, to]) => text.slice(wholeOf(from), optional(to)),
    // As in JavaScript, a negative limit means no limit.
    split: (text, [by, limit]) =>
      split(text, by).slice(0, limit === undefined ? undefined : numberOf(limit) >>> 0),
    startsWith: (text, [word, from]) => text.startsWith(textOf(word), optional(from)),
    substr: (text, [from, length]) => {
      // A negative start counts from the end and stops at 0: `"abcdef".substr(-2, 1)` starts at 4
      // and returns "e". A missing length reaches to the end of the text.
      const start = wholeOf(from) < 0 ? Math.max(0, text.length + wholeOf(from)) : wholeOf(from);
      return text.slice(start, start + Math.max(0, wholeOf(length, text.length)));
    },
    substring: (text, [from, to]) => text.substring(wholeOf(from), optional(to)),
    toLowerCase: (text) => text.toLowerCase(),
    toString: (text) => text,
    toUpperCase: (text) => text.toUpperCase(),
    trim: (text) => text.trim(),
    trimEnd: (text) => text.trimEnd(),
    trimStart: (text) => text.trimStart(),
    valueOf: (text) => text,
  },
  (self) => {
    const text = textOf(self);
    countStepsForLength(text.length);
    return text;
  },
);
