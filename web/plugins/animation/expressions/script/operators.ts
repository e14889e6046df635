import type { BinaryOperator } from "acorn";
import { fits, payFor } from "./budget";
import { alike, numberFrom, numberOf, primitive } from "./convert";
import { failType } from "./failure";
import { has } from "./members";
import { Func, isObject, Thing, type Value } from "./things";

export type Operation = (a: Value, b: Value) => Value;

function add(a: Value, b: Value): Value {
  if (typeof a === "number" && typeof b === "number") return a + b;
  const [x, y] = [primitive(a), primitive(b)];
  if (typeof x !== "string" && typeof y !== "string") return numberFrom(x) + numberFrom(y);
  const text = `${x}${y}`;
  payFor(text.length);
  fits(text.length);
  return text;
}

/** The comparison that lets "1" pass for 1. */
function similar(a: Value, b: Value): boolean {
  const [x, y] = isObject(a) === isObject(b) ? [a, b] : [primitive(a), primitive(b)];
  if (typeof x === typeof y) return alike(x, y);
  const nothing = [a, b].filter((one) => one === null || one === undefined).length;
  return nothing ? nothing === 2 : numberOf(x) === numberOf(y);
}

function comparison(test: (a: number | string, b: number | string) => boolean): Operation {
  return (a, b) => {
    if (typeof a === "number" && typeof b === "number") return test(a, b);
    const [x, y] = [primitive(a), primitive(b)];
    if (typeof x !== "string" || typeof y !== "string") return test(numberFrom(x), numberFrom(y));
    payFor(Math.min(x.length, y.length));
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
  "===": alike,
  "!==": (a, b) => !alike(a, b),
  "==": similar,
  "!=": (a, b) => !similar(a, b),
  in: (a, b) => has(b, a),
  instanceof(a, b) {
    if (!(b instanceof Func)) return failType("Vế phải của instanceof không phải là hàm");
    return b.made ? b.made(a) : a instanceof Thing && a.maker === b;
  },
};
