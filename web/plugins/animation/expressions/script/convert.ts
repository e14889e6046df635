import { fits, payFor } from "./budget";
import { failType } from "./failure";
import { Func, isObject, Lent, Pattern, Thing, type Value } from "./things";

type Primitive = undefined | null | boolean | number | string;

const METHODS = { number: ["valueOf", "toString"], string: ["toString", "valueOf"] };

/** Written anew: lists that hold one another keep the browser's own `join` busy forever. */
export function join(list: readonly Value[], between = ",", inside: readonly unknown[] = []): string {
  if (inside.includes(list)) return "";
  payFor(list.length + 16 * inside.length);
  let text = "";
  for (let i = 0; i < list.length; i++) {
    const entry = list[i];
    if (i) text += between;
    if (Array.isArray(entry)) text += join(entry, ",", [...inside, list]);
    else if (entry !== null && entry !== undefined) text += textOf(entry);
    fits(text.length);
  }
  return text;
}

const errorText = ({ fields, kind }: Thing): string =>
  [fields.get("name") ?? kind, fields.get("message")].filter(Boolean).map(textOf).join(": ");

function ownPrimitive(thing: Thing, wish: keyof typeof METHODS): Primitive {
  for (const name of METHODS[wish]) {
    const method = thing.fields.get(name);
    const value = method instanceof Func ? method.run([], thing) : thing;
    if (!isObject(value)) return value;
  }
  return thing.kind === "Object" ? "[object Object]" : errorText(thing);
}

/** What stands for a value in arithmetic and comparisons. */
export function primitive(value: Value, wish: keyof typeof METHODS = "number"): Primitive {
  if (!isObject(value)) return value;
  if (Array.isArray(value)) return join(value);
  if (value instanceof Thing) return ownPrimitive(value, wish);
  if (value instanceof Lent) return value.inner ?? "[object Object]";
  if (value instanceof Pattern) return `/${value.source}/${value.flags}`;
  return `function ${value.name}() { … }`;
}

export function textOf(value: Value): string {
  return typeof value === "string" ? value : String(primitive(value, "string"));
}

/** A text of many digits takes its time. */
export function numberFrom(value: Primitive): number {
  if (typeof value === "string") payFor(value.length);
  return Number(value);
}

export function numberOf(value: Value): number {
  return typeof value === "number" ? value : numberFrom(primitive(value));
}

/** The same number, text or object. Long texts are compared letter by letter. */
export function alike(a: Value, b: Value): boolean {
  if (typeof a === "string" && typeof b === "string") payFor(Math.min(a.length, b.length));
  return a === b;
}

/** A whole number as methods take it; `missing` stands for one that was not given. */
export function wholeOf(value: Value, missing = 0): number {
  return value === undefined ? missing : Math.trunc(numberOf(value)) || 0;
}

/** Objects count as true, numbers that were lent as objects too. */
export const truthOf = (value: Value): boolean => Boolean(value);

export function typeOf(value: Value): string {
  return value instanceof Func ? "function" : typeof value;
}

export function funcOf(value: Value, name = "Đối số"): Func {
  return value instanceof Func ? value : failType(`${name} không phải là hàm`);
}

/** What `for … of`, spreading and taking apart go through. */
export function itemsOf(value: Value): Value[] {
  if (Array.isArray(value)) return value;
  if (typeof value !== "string") return failType("Giá trị không duyệt qua từng phần tử được");
  payFor(value.length);
  return [...value];
}

/** The entries of a list or of an object that looks like one; undefined for anything else. */
export function listOf(value: Value): Value[] | undefined {
  if (Array.isArray(value)) return value;
  const told = value instanceof Thing ? value.fields.get("length") : undefined;
  if (typeof told !== "number" || !(value instanceof Thing)) return undefined;
  const length = Math.max(0, Math.trunc(told) || 0);
  fits(length);
  payFor(length);
  return Array.from({ length }, (_, i) => value.fields.get(String(i)));
}
