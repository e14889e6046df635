import { checkLength, countStepsForLength } from "./budget";
import { failType } from "./failure";
import { isObject, ReadOnlyObject, ScriptFunction, ScriptObject, ScriptRegExp, type Value } from "./things";

type Primitive = undefined | null | boolean | number | string;

const METHODS = { number: ["valueOf", "toString"], string: ["toString", "valueOf"] };

/**
 * Joins an array into a string. An array may contain the same array many times, and joining could then take almost
 * forever. Unlike the browser's own `join`, this function counts its steps and stops the script at a limit.
 */
export function join(list: readonly Value[], between = ",", outerLists: readonly unknown[] = []): string {
  if (outerLists.includes(list)) return "";
  countStepsForLength(list.length + 16 * outerLists.length);
  let text = "";
  for (let i = 0; i < list.length; i++) {
    const entry = list[i];
    if (i) text += between;
    if (Array.isArray(entry)) text += join(entry, ",", [...outerLists, list]);
    else if (entry !== null && entry !== undefined) text += textOf(entry);
    checkLength(text.length);
  }
  return text;
}

const errorText = ({ fields, kind }: ScriptObject): string =>
  [fields.get("name") ?? kind, fields.get("message")].filter(Boolean).map(textOf).join(": ");

function ownPrimitive(object: ScriptObject, preferred: keyof typeof METHODS): Primitive {
  for (const name of METHODS[preferred]) {
    const method = object.fields.get(name);
    const value = method instanceof ScriptFunction ? method.run([], object) : object;
    if (!isObject(value)) return value;
  }
  return object.kind === "Object" ? "[object Object]" : errorText(object);
}

/** Converts an object into the value that it has in arithmetic and comparisons. */
export function primitive(value: Value, preferred: keyof typeof METHODS = "number"): Primitive {
  if (!isObject(value)) return value;
  if (Array.isArray(value)) return join(value);
  if (value instanceof ScriptObject) return ownPrimitive(value, preferred);
  if (value instanceof ReadOnlyObject) return value.inner ?? "[object Object]";
  if (value instanceof ScriptRegExp) return `/${value.source}/${value.flags}`;
  return `function ${value.name}() { … }`;
}

export function textOf(value: Value): string {
  return typeof value === "string" ? value : String(primitive(value, "string"));
}

/**
 * Converts a value to a number. Converting a long string takes time, so its length counts towards the script's step
 * limit.
 */
export function numberFrom(value: Primitive): number {
  if (typeof value === "string") countStepsForLength(value.length);
  return Number(value);
}

export function numberOf(value: Value): number {
  return typeof value === "number" ? value : numberFrom(primitive(value));
}

/**
 * Strict equality (`===`). Comparing long strings takes time, so their length counts towards the script's step limit.
 */
export function strictlyEqual(a: Value, b: Value): boolean {
  if (typeof a === "string" && typeof b === "string") countStepsForLength(Math.min(a.length, b.length));
  return a === b;
}

/** Converts a method's argument to a whole number. `missing` is used if the argument was omitted. */
export function wholeOf(value: Value, missing = 0): number {
  return value === undefined ? missing : Math.trunc(numberOf(value)) || 0;
}

/**
 * Returns whether a script treats the value as true. Every object counts as true, even one that represents the number
 * 0.
 */
export const truthOf = (value: Value): boolean => Boolean(value);

export function typeOf(value: Value): string {
  return value instanceof ScriptFunction ? "function" : typeof value;
}

export function funcOf(value: Value, name = "Đối số"): ScriptFunction {
  return value instanceof ScriptFunction ? value : failType(`${name} không phải là hàm`);
}

/** Returns the elements for `for … of`, spreading and destructuring. */
export function itemsOf(value: Value): Value[] {
  if (Array.isArray(value)) return value;
  if (typeof value !== "string") return failType("Giá trị không duyệt qua từng phần tử được");
  countStepsForLength(value.length);
  return [...value];
}

/** Returns the elements of an array or of an object with `length`, and undefined for anything else. */
export function listOf(value: Value): Value[] | undefined {
  if (Array.isArray(value)) return value;
  const givenLength = value instanceof ScriptObject ? value.fields.get("length") : undefined;
  if (typeof givenLength !== "number" || !(value instanceof ScriptObject)) return undefined;
  const length = Math.max(0, Math.trunc(givenLength) || 0);
  checkLength(length);
  countStepsForLength(length);
  return Array.from({ length }, (_, i) => value.fields.get(String(i)));
}
