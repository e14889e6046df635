/*
 * Defines what a script's binary operators do. `OPERATIONS` maps each operator's text to a
 * function of two script values, which the helpers from `convert` turn into primitives or numbers
 * where needed. Joining and ordering strings also charges steps by length, so long texts use up
 * the script's budget.
 */
import type { BinaryOperator } from "acorn";
import { checkLength, countStepsForLength } from "./budget";
import { numberFrom, numberOf, primitive, strictlyEqual } from "./convert";
import { failType } from "./failure";
import { has } from "./members";
import { isObject, ScriptFunction, ScriptObject, type Value } from "./things";

export type Operation = (a: Value, b: Value) => Value;

function add(a: Value, b: Value): Value {
  if (typeof a === "number" && typeof b === "number") return a + b;
  const [x, y] = [primitive(a), primitive(b)];
  // Joining or adding is chosen only after both sides are primitive: `[1, 2] + 3` becomes "1,2"
  // and 3, which gives "1,23".
  if (typeof x !== "string" && typeof y !== "string") return numberFrom(x) + numberFrom(y);
  const text = `${x}${y}`;
  countStepsForLength(text.length);
  checkLength(text.length);
  return text;
}

/** Loose equality (`==`), for which "1" equals 1. */
function looselyEqual(a: Value, b: Value): boolean {
  const [x, y] = isObject(a) === isObject(b) ? [a, b] : [primitive(a), primitive(b)];
  if (typeof x === typeof y) return strictlyEqual(x, y);
  // Reached only if the types differ. `null == undefined` counts 2 and is true, `null == 0` counts
  // 1 and is false, `"1" == 1` counts 0 and compares as numbers.
  const nullishCount = [a, b].filter((one) => one === null || one === undefined).length;
  return nullishCount ? nullishCount === 2 : numberOf(x) === numberOf(y);
}

function comparison(test: (a: number | string, b: number | string) => boolean): Operation {
  return (a, b) => {
    if (typeof a === "number" && typeof b === "number") return test(a, b);
    const [x, y] = [primitive(a), primitive(b)];
    if (typeof x !== "string" || typeof y !== "string") return test(numberFrom(x), numberFrom(y));
    // Ordering two strings reads at most as far as the shorter one ends.
    countStepsForLength(Math.min(x.length, y.length));
    return test(x, y);
  };
}

const arithmetic =
  (work: (a: number, b: number) => number): Operation =>
  (a, b) =>
    work(numberOf(a), numberOf(b));

export const OPERATIONS: Record<BinaryOperator, Operation> = {
  "+": add,
  "-": arithmetic((a, b) => a - b),
  "*": arithmetic((a, b) => a * b),
  "/": arithmetic((a, b) => a / b),
  "%": arithmetic((a, b) => a % b),
  "**": arithmetic((a, b) => a ** b),
  "&": arithmetic((a, b) => a & b),
  "|": arithmetic((a, b) => a | b),
  "^": arithmetic((a, b) => a ^ b),
  "<<": arithmetic((a, b) => a << b),
  ">>": arithmetic((a, b) => a >> b),
  ">>>": arithmetic((a, b) => a >>> b),
  "<": comparison((a, b) => a < b),
  "<=": comparison((a, b) => a <= b),
  ">": comparison((a, b) => a > b),
  ">=": comparison((a, b) => a >= b),
  "===": strictlyEqual,
  "!==": (a, b) => !strictlyEqual(a, b),
  "==": looselyEqual,
  "!=": (a, b) => !looselyEqual(a, b),
  // The operands swap places, because the key stands on the left of `in`.
  in: (a, b) => has(b, a),
  instanceof(a, b) {
    if (!(b instanceof ScriptFunction)) return failType("Vế phải của instanceof không phải là hàm");
    // Functions without their own test recognize objects by the `maker` that `construct` stored.
    return b.isInstance ? b.isInstance(a) : a instanceof ScriptObject && a.maker === b;
  },
};
