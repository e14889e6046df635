/*
 * Converts between JSON text and script values. Parsing charges steps for the length of the text,
 * lets the built-in parser read it, and then rebuilds the plain result from script objects.
 * Writing walks a value recursively, with each level returning its finished text to the level
 * above, so the step and length limits can stop it midway.
 */
import { checkLength, countStepsForLength } from "./budget";
import { primitive, textOf } from "./convert";
import { fail, failType } from "./failure";
import { get, keysOf } from "./members";
import { isObject, ReadOnlyObject, ScriptFunction, ScriptObject, type Value } from "./things";

function fromPlain(value: unknown): Value {
  if (Array.isArray(value)) return value.map(fromPlain);
  if (typeof value !== "object" || value === null) return value as Value;
  // The members go into a Map, so a name such as `__proto__` is stored as ordinary data.
  return new ScriptObject(new Map(Object.entries(value).map(([name, one]) => [name, fromPlain(one)])));
}

export function parseJson(text: Value, change: Value): Value {
  if (change !== undefined) failType("JSON.parse chỉ nhận một chuỗi");
  const json = textOf(text);
  countStepsForLength(json.length * 4);
  let plain: unknown;
  try {
    plain = JSON.parse(json);
  } catch {
    return fail("Chuỗi không phải là JSON", "SyntaxError");
  }
  return fromPlain(plain);
}

/**
 * Converts a value to JSON. An object may contain the same object many times, and the conversion could then take
 * almost forever. Unlike the browser's own function, this one counts its steps and stops the script at a limit.
 */
function toJsonText(value: Value, gap: string, inside: readonly Value[]): string | undefined {
  if (value instanceof ScriptFunction || value === undefined) return undefined;
  if (!isObject(value) || (value instanceof ReadOnlyObject && value.inner !== undefined)) {
    countStepsForLength(typeof value === "string" ? value.length : 0);
    return JSON.stringify(primitive(value));
  }
  // `inside` holds just the ancestors of the value. An object that appears twice side by side is
  // therefore accepted, while one within itself would recurse without end.
  if (inside.includes(value)) failType("JSON.stringify: giá trị chứa chính nó");
  const list = Array.isArray(value);
  const around = [...inside, value];
  const parts: string[] = [];
  let length = 0;
  for (const key of keysOf(value)) {
    // A function or undefined becomes `null` in an array, which keeps the positions of later
    // entries, but its member is dropped from an object.
    const part = toJsonText(get(value, key), gap, around) ?? (list ? "null" : undefined);
    if (part === undefined) continue;
    parts.push(list ? part : `${JSON.stringify(key)}:${gap && " "}${part}`);
    checkLength((length += part.length));
  }
  const [open, close] = list ? "[]" : "{}";
  // At the top level `inside` is empty, so a gap of two spaces puts the parts after a line break
  // and two spaces, and the closing bracket after a bare line break.
  const [line, end] =
    gap && parts.length ? [around, inside].map((one) => `\n${gap.repeat(one.length)}`) : ["", ""];
  return `${open}${parts.map((part) => line + part).join(",")}${end}${close}`;
}

export function writeJson(value: Value, change: Value, gap: Value): Value {
  if (change !== undefined && change !== null) failType("JSON.stringify không nhận hàm thay thế");
  // A gap of 4 becomes four spaces, 20 is cut to ten, and −1 gives none.
  const indent = typeof gap === "number" ? " ".repeat(Math.max(0, Math.min(10, gap))) : gap;
  return toJsonText(value, indent === undefined || indent === null ? "" : textOf(indent).slice(0, 10), []);
}
