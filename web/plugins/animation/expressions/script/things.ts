/**
 * The values of scripts. Text, numbers and lists are the browser's own; everything else is one of the classes here, whose
 * members stand in maps. No member of a class or of a list is ever looked up by a name that a script gives, so
 * that no script gets hold of an object of the page.
 */
export type Value = undefined | null | boolean | number | string | Value[] | Thing | Lent | Func | Pattern;

/** An object made by the script. */
export class Thing {
  /** What `new` was used with. */
  maker?: Func;

  /** `kind` tells errors ("Error", "TypeError") from plain objects. */
  constructor(
    readonly fields = new Map<string, Value>(),
    readonly kind = "Object",
  ) {}
}

/** An object that the script is shown but can't change. */
export class Lent {
  /** `inner` is the number that stands for the object in arithmetic. */
  constructor(
    readonly read: (name: string) => Value,
    readonly inner?: number,
  ) {}
}

export type Run = (args: Value[], self: Value) => Value;

export class Func {
  fields: Map<string, Value> | undefined;
  /** The script made it and may give it members. */
  own = false;
  /** What `new` gives; absent where it makes no sense. */
  make?: (args: Value[]) => Value;
  /** Whether a value counts as made by it. */
  made?: (value: Value) => boolean;

  constructor(
    readonly name: string,
    readonly run: Run,
    readonly length = run.length,
  ) {}
}

/** A regular expression. */
export class Pattern {
  lastIndex = 0;

  /** `find` gives the first match at or after a place. */
  constructor(
    readonly source: string,
    readonly flags: string,
    readonly find: (text: string, from: number) => Match | null,
  ) {}
}

export interface Match {
  index: number;
  /** The whole match, then the groups. */
  groups: (string | undefined)[];
  names: Record<string, number>;
}

const extras = new WeakMap<Value[], Lent>();

/** Gives a list members of its own beside its entries. */
export function withMembers(list: Value[], members: Lent): Value[] {
  extras.set(list, members);
  return list;
}

export const membersOf = (list: Value[]): Lent | undefined => extras.get(list);

export const isObject = (value: Value): value is Value[] | Thing | Lent | Func | Pattern =>
  typeof value === "object" && value !== null;
