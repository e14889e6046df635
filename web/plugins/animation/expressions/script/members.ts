import { checkLength, countStepsForLength } from "./budget";
import { textOf, typeOf } from "./convert";
import { failType } from "./failure";
import { LIST } from "./methods/list";
import { NUMBER } from "./methods/number";
import { FUNC, OBJECT, PATTERN } from "./methods/object";
import { TEXT } from "./methods/text";
import {
  isObject,
  membersOf,
  ReadOnlyObject,
  ScriptFunction,
  ScriptObject,
  ScriptRegExp,
  type Value,
} from "./things";

/** Returns the array index that a key stands for, or −1. */
function listIndexOf(value: Value): number {
  // A script may use a value from another layer as an index, as in `list[layer.value]`. This value is an object, so
  // it is converted to text first, for example to "2".
  const key = isObject(value) ? textOf(value) : value;
  const index = typeof key === "string" && /^(0|[1-9]\d*)$/.test(key) ? Number(key) : key;
  return typeof index === "number" && index >= 0 && Number.isInteger(index) ? index : -1;
}

function ofList(list: Value[], key: Value): Value {
  const place = listIndexOf(key);
  if (place >= 0) return list[place];
  const name = textOf(key);
  return name === "length" ? list.length : (membersOf(list)?.read(name) ?? LIST.get(name));
}

function ofText(text: string, key: Value): Value {
  const place = listIndexOf(key);
  if (place >= 0) return text[place];
  const name = textOf(key);
  return name === "length" ? text.length : TEXT.get(name);
}

function ofThing(object: ScriptObject, name: string): Value {
  const { fields, kind } = object;
  if (fields.has(name)) return fields.get(name);
  if (name === "hasOwnProperty") return new ScriptFunction(name, ([key]) => fields.has(textOf(key)));
  if (name === "name" && kind !== "Object") return kind;
  return OBJECT.get(name);
}

function ofFunc(func: ScriptFunction, name: string): Value {
  if (name === "name") return func.name;
  if (name === "length") return func.length;
  return func.fields?.get(name) ?? FUNC.get(name);
}

function ofPattern(pattern: ScriptRegExp, name: string): Value {
  if (name === "source" || name === "flags" || name === "lastIndex") return pattern[name];
  return name === "global" ? pattern.flags.includes("g") : PATTERN.get(name);
}

/** Reads a member of a value. Every access to members goes through this function. */
export function get(target: Value, key: Value): Value {
  if (Array.isArray(target)) return ofList(target, key);
  if (typeof target === "string") return ofText(target, key);
  if (target === undefined || target === null)
    return failType(`Không đọc được "${textOf(key)}" của ${target}`);
  const name = textOf(key);
  if (target instanceof ReadOnlyObject)
    return target.read(name) ?? (target.inner === undefined ? OBJECT : NUMBER).get(name);
  if (target instanceof ScriptObject) return ofThing(target, name);
  if (target instanceof ScriptFunction) return ofFunc(target, name);
  if (target instanceof ScriptRegExp) return ofPattern(target, name);
  return typeof target === "number" ? NUMBER.get(name) : OBJECT.get(name);
}

function setInList(list: Value[], key: Value, value: Value): void {
  const place = listIndexOf(key);
  if (place >= 0) {
    checkLength(place + 1);
    countStepsForLength(Math.max(0, place - list.length));
    while (list.length < place) list.push(undefined);
    list[place] = value;
  } else if (key === "length") {
    const length = listIndexOf(value);
    if (length < 0) failType("Độ dài mảng không hợp lệ");
    checkLength(length);
    list.length = Math.min(list.length, length);
    if (length > list.length) setInList(list, length - 1, undefined);
  } else failType(`Không đặt được "${textOf(key)}" cho mảng`);
}

/**
 * Sets a member of a value. Objects that the editor provides, such as layers and `Math`, are read-only: setting their
 * members has no effect.
 */
export function set(target: Value, key: Value, value: Value): void {
  if (target === undefined || target === null) failType(`Không đặt được "${textOf(key)}" của ${target}`);
  if (Array.isArray(target)) setInList(target, key, value);
  else if (target instanceof ScriptObject) {
    target.fields.set(textOf(key), value);
    checkLength(target.fields.size);
  } else if (target instanceof ScriptFunction && target.isFromScript)
    (target.fields ??= new Map()).set(textOf(key), value);
  else if (target instanceof ScriptRegExp && key === "lastIndex")
    target.lastIndex = Math.max(0, listIndexOf(value));
}

export function has(target: Value, key: Value): boolean {
  if (!isObject(target)) failType(`Không tìm được "${textOf(key)}" trong ${typeOf(target)}`);
  if (Array.isArray(target))
    return key === "length" || (listIndexOf(key) >= 0 && listIndexOf(key) < target.length);
  return target instanceof ScriptObject ? target.fields.has(textOf(key)) : get(target, key) !== undefined;
}

export function remove(target: Value, key: Value): boolean {
  if (target instanceof ScriptObject) target.fields.delete(textOf(key));
  else if (Array.isArray(target) && listIndexOf(key) >= 0 && listIndexOf(key) < target.length)
    target[listIndexOf(key)] = undefined;
  return true;
}

/**
 * Listing the names of an object's members takes time, so it counts towards the script's step limit. Each name counts
 * as much as a string with this number of characters.
 */
const CHARS_PER_NAME = 4;

/**
 * Returns the names over which `for … in` iterates in a script. Numbers come first. Listing the names counts towards
 * the script's step limit.
 */
export function keysOf(target: Value): string[] {
  if (Array.isArray(target) || typeof target === "string") {
    countStepsForLength(CHARS_PER_NAME * target.length);
    return Array.from(target as ArrayLike<Value>, (_, i) => String(i));
  }
  if (!(target instanceof ScriptObject)) return [];
  countStepsForLength(CHARS_PER_NAME * target.fields.size);
  const names = [...target.fields.keys()];
  const numbers = names.filter((name) => listIndexOf(name) >= 0);
  if (!numbers.length) return names;
  return [...numbers.sort((a, b) => Number(a) - Number(b)), ...names.filter((name) => listIndexOf(name) < 0)];
}
