/*
 * Implements the array methods that scripts can call. A call first passes through the converter at
 * the end of the table, which finds the list and charges steps for its length, and then reaches
 * the method. Callbacks from the script are unwrapped once to their `run` function and receive the
 * entry, its index and the list. Methods that can make a list longer also check its length,
 * because the charge at the start covers just the length before the call.
 */
import { checkLength, countSteps, countStepsForLength } from "../budget";
import { funcOf, itemsOf, join, listOf, numberOf, strictlyEqual, textOf, truthOf, wholeOf } from "../convert";
import { failType } from "../failure";
import type { Value } from "../things";
import { methods } from "./table";

type Ask = (entry: Value, index: number) => boolean;

/**
 * Turns a script's test into a predicate for the built-in array methods. `funcOf` runs before the
 * walk starts, so the test is converted even if the list is empty, and `truthOf` decides what
 * counts as true.
 */
const asking = (list: Value[], test: Value, self: Value): Ask => {
  const { run } = funcOf(test);
  return (entry, index) => truthOf(run([entry, index, list], self));
};

function checked(list: Value[]): Value[] {
  checkLength(list.length);
  return list;
}

/**
 * Flattens nested arrays. An array that contains the same array many times could grow without limit, so the length is
 * checked.
 */
function flattened(list: Value[], levels: number, into: Value[] = []): Value[] {
  // Each nested array is charged again whenever it is reached, so an array that occurs many times
  // costs steps each time. All levels append to the same `into`: with one level, `[1, [2, [3]]]`
  // gives `[1, 2, [3]]`.
  countStepsForLength(list.length);
  for (const entry of list) {
    if (Array.isArray(entry) && levels > 0) flattened(entry, levels - 1, into);
    else into.push(entry);
  }
  return checked(into);
}

/**
 * Default order, which compares entries as text, so 10 comes before 9. The charge uses the shorter
 * text, since a comparison cannot read past its end.
 */
function compare(a: Value, b: Value): number {
  const [x, y] = [textOf(a), textOf(b)];
  countStepsForLength(Math.min(x.length, y.length));
  return x < y ? -1 : Number(x > y);
}

/**
 * Sorts the given list in place and returns that same list.
 */
function sorted(list: Value[], order: Value): Value[] {
  if (order === undefined) return list.sort(compare);
  const { run } = funcOf(order);
  return list.sort((a, b) => {
    countSteps(1);
    // A result of NaN becomes 0, which means that the two entries count as equal.
    return numberOf(run([a, b], undefined)) || 0;
  });
}

/**
 * `start` is a rest array, so an initial value of undefined that the script passes explicitly
 * still counts as given. The order of indices is fixed before the first step: backwards over three
 * entries it is 2, 1, 0, and without an initial value entry 2 becomes the first result. Entries
 * that the callback appends are not visited.
 */
function reduced(list: Value[], [step, ...start]: Value[], backwards: boolean): Value {
  const { run } = funcOf(step);
  const order = list.map((_, i) => (backwards ? list.length - 1 - i : i));
  if (!start.length && !list.length) failType("Mảng rỗng cần một giá trị đầu");
  let result = start.length ? start[0] : list[order.shift()!];
  for (const i of order) result = run([result, list[i], i, list], undefined);
  return result;
}

/** Implements `indexOf` for arrays in scripts. A negative `from` counts from the end. */
function indexOf(list: Value[], entry: Value, from = 0): number {
  // For five entries, a `from` of −2 starts at index 3, and −9 gives −4, which is raised to 0.
  for (let i = Math.max(0, from < 0 ? list.length + from : from); i < list.length; i++) {
    if (strictlyEqual(list[i], entry)) return i;
  }
  return -1;
}

function lastIndexOf(list: Value[], entry: Value, from = list.length - 1): number {
  // For five entries, −1 starts at index 4. With −9 the start stays below 0, so the loop does not
  // run and the result is −1.
  for (let i = Math.min(list.length - 1, from < 0 ? list.length + from : from); i >= 0; i--) {
    if (strictlyEqual(list[i], entry)) return i;
  }
  return -1;
}

const bound = (value: Value, missing: number) => wholeOf(value, missing);

export const LIST = methods<Value[]>(
  {
    at: (list, [i]) => list.at(wholeOf(i)),
    // Copies the list first, so the original stays unchanged. Arrays among the arguments are
    // opened by one level, and the length is checked after each part.
    concat: (list, more) => {
      const whole = list.slice();
      for (const part of more) {
        countStepsForLength(Array.isArray(part) ? part.length : 1);
        for (const entry of Array.isArray(part) ? part : [part]) whole.push(entry);
        checked(whole);
      }
      return whole;
    },
    // Returns a plain array of pairs instead of an iterator; `keys` and `values` return arrays
    // too.
    entries: (list) => list.map((entry, i) => [i, entry]),
    every: (list, [test, self]) => list.every(asking(list, test, self)),
    fill: (list, [value, from, to]) => list.fill(value, bound(from, 0), bound(to, list.length)),
    filter: (list, [test, self]) => list.filter(asking(list, test, self)),
    find: (list, [test, self]) => list.find(asking(list, test, self)),
    findIndex: (list, [test, self]) => list.findIndex(asking(list, test, self)),
    findLast: (list, [test, self]) => list.findLast(asking(list, test, self)),
    findLastIndex: (list, [test, self]) => list.findLastIndex(asking(list, test, self)),
    flat: (list, [levels]) => flattened(list, wholeOf(levels, 1)),
    flatMap(list, [change, self]) {
      const { run } = funcOf(change);
      return flattened(
        list.map((entry, i) => run([entry, i, list], self)),
        1,
      );
    },
    forEach(list, [work, self]) {
      const { run } = funcOf(work);
      list.forEach((entry, i) => void run([entry, i, list], self));
      return undefined;
    },
    // NaN is not strictly equal to itself, so it is left to the built-in `includes`, which does
    // find it.
    includes: (list, [entry, from]) =>
      Number.isNaN(entry) ? list.includes(entry, bound(from, 0)) : indexOf(list, entry, bound(from, 0)) >= 0,
    indexOf: (list, [entry, from]) => indexOf(list, entry, bound(from, 0)),
    join: (list, [between]) => join(list, between === undefined ? "," : textOf(between)),
    keys: (list) => list.map((_, i) => i),
    lastIndexOf: (list, [entry, from]) => lastIndexOf(list, entry, bound(from, list.length - 1)),
    map(list, [change, self]) {
      const { run } = funcOf(change);
      return list.map((entry, i) => run([entry, i, list], self));
    },
    pop: (list) => list.pop(),
    push(list, entries) {
      for (const entry of entries) list.push(entry);
      return checked(list).length;
    },
    reduce: (list, args) => reduced(list, args, false),
    reduceRight: (list, args) => reduced(list, args, true),
    reverse: (list) => list.reverse(),
    shift: (list) => list.shift(),
    slice: (list, [from, to]) => list.slice(bound(from, 0), bound(to, list.length)),
    some: (list, [test, self]) => list.some(asking(list, test, self)),
    sort: (list, [order]) => sorted(list, order),
    // The number of arguments matters: with one argument everything from that position on is
    // removed, so `[1, 2, 3, 4].splice(1)` returns `[2, 3, 4]`. A negative count is raised to 0.
    splice(list, args) {
      const [from, count, ...put] = args;
      const removed = list.splice(
        wholeOf(from),
        args.length === 1 ? list.length : Math.max(0, wholeOf(count)),
        ...put,
      );
      checked(list);
      return removed;
    },
    toString: (list) => join(list),
    unshift(list, entries) {
      list.unshift(...entries);
      return checked(list).length;
    },
    values: (list) => list.slice(),
    valueOf: (list) => list,
  },
  (self) => {
    // An empty list is not nullish, so it is kept, and `itemsOf` runs just when `listOf` finds no
    // list.
    const list = listOf(self) ?? itemsOf(self);
    countStepsForLength(list.length);
    return list;
  },
);
