/**
 * A value in scripts. Strings, numbers and arrays are the browser's own. All other values are instances of the
 * classes below, which keep their members in maps. Members of classes and arrays are never looked up by names from a
 * script, so that no script can reach an object of the page.
 */
export type Value =
  | undefined
  | null
  | boolean
  | number
  | string
  | Value[]
  | ScriptObject
  | ReadOnlyObject
  | ScriptFunction
  | ScriptRegExp;

/** An object created by a script. */
export class ScriptObject {
  /** The constructor with which the object was created. */
  maker?: ScriptFunction;

  /** `kind` distinguishes errors ("Error", "TypeError") from plain objects. */
  constructor(
    readonly fields = new Map<string, Value>(),
    readonly kind = "Object",
  ) {}
}

/** An object that scripts can read but not change, such as a layer or `Math`. */
export class ReadOnlyObject {
  /**
   * `read` returns the object's member with the given name. `inner` is the number that replaces the object in
   * calculations. It is undefined if scripts can't calculate with the object.
   */
  constructor(
    readonly read: (name: string) => Value,
    readonly inner?: number,
  ) {}
}

export type Run = (args: Value[], self: Value) => Value;

export class ScriptFunction {
  fields: Map<string, Value> | undefined;
  /** Whether a script created the function. Only then can the script add members to it. */
  isFromScript = false;
  /** Creates an object with `new`. Undefined if the function isn't a constructor. */
  create?: (args: Value[]) => Value;
  /** Implements `instanceof`: whether this function is the constructor of the value. */
  isInstance?: (value: Value) => boolean;

  constructor(
    readonly name: string,
    readonly run: Run,
    readonly length = run.length,
  ) {}
}

/** A regular expression in a script. */
export class ScriptRegExp {
  lastIndex = 0;

  /** `find` returns the first match at or after a position. */
  constructor(
    readonly source: string,
    readonly flags: string,
    readonly find: (text: string, from: number) => Match | null,
  ) {}
}

export interface Match {
  index: number;
  /** The whole match, followed by its groups. */
  groups: (string | undefined)[];
  /** Indexes of the named groups in `groups`. */
  names: Record<string, number>;
}

const extraMembers = new WeakMap<Value[], ReadOnlyObject>();

/** Gives an array additional members, such as `index` of a match of a regular expression. */
export function withMembers(list: Value[], members: ReadOnlyObject): Value[] {
  extraMembers.set(list, members);
  return list;
}

export const membersOf = (list: Value[]): ReadOnlyObject | undefined => extraMembers.get(list);

export const isObject = (
  value: Value,
): value is Value[] | ScriptObject | ReadOnlyObject | ScriptFunction | ScriptRegExp =>
  typeof value === "object" && value !== null;
