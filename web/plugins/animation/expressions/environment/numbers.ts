import { countStepsForLength } from "../script/budget";
import { listOf, numberOf } from "../script/convert";
import type { Value } from "../script/things";

type Operation = (a: number, b: number) => number;

const entryOf = (value: Value): number => numberOf(value) || 0;

/**
 * Applies an operation to two values. Two arrays are combined element by element. A number is combined with every
 * element of an array.
 */
export function combine(a: Value, b: Value, operation: Operation): Value {
  const [first, second] = [listOf(a), listOf(b)];
  if (!first && !second) return operation(numberOf(a), numberOf(b));
  countStepsForLength(Math.max(first?.length ?? 0, second?.length ?? 0));
  if (!second) return first!.map((entry) => operation(entryOf(entry), numberOf(b)));
  if (!first) return second.map((entry) => operation(numberOf(a), entryOf(entry)));
  const length = Math.max(first.length, second.length);
  return Array.from({ length }, (_, i) => operation(entryOf(first[i]), entryOf(second[i])));
}

export const add = (a: Value, b: Value): Value => combine(a, b, (x, y) => x + y);
export const sub = (a: Value, b: Value): Value => combine(a, b, (x, y) => x - y);
export const mul = (a: Value, b: Value): Value => combine(a, b, (x, y) => x * y);
export const div = (a: Value, b: Value): Value => combine(a, b, (x, y) => (y === 0 ? 0 : x / y));

export function dot(a: Value, b: Value): number {
  const [first, second] = [a, b].map((one) => listOf(one) ?? [one]);
  const length = Math.min(first!.length, second!.length);
  return first!.slice(0, length).reduce<number>((sum, one, i) => sum + entryOf(one) * entryOf(second![i]), 0);
}

export function length(a: Value): number {
  const list = listOf(a);
  return list
    ? Math.sqrt(list.reduce<number>((sum, one) => sum + entryOf(one) ** 2, 0))
    : Math.abs(numberOf(a));
}

export function normalize(a: Value): Value {
  const size = length(a);
  return size === 0 ? a : div(a, size);
}

export const clamp = (x: Value, low: Value, high: Value): Value =>
  combine(combine(x, low, Math.max), high, Math.min);

/**
 * Interpolation curves of the functions `linear`, `ease`, `easeIn` and `easeOut` in scripts. They are cubic, unlike
 * the quadratic curves between keyframes.
 */
export const SHAPES: Record<string, (u: number) => number> = {
  linear: (u) => u,
  ease: (u) => u * u * (3 - 2 * u),
  easeIn: (u) => u ** 3,
  easeOut: (u) => 1 - (1 - u) ** 3,
};

/**
 * Interpolates between two values while `t` goes from one limit (`from`) to the other (`to`). If the limits are
 * omitted, they are 0 and 1.
 */
export function interpolate(shape: (u: number) => number, args: Value[]): Value {
  const [t, from, to, first, second] = args.length < 5 ? [args[0], 0, 1, args[1], args[2]] : args;
  const [start, end] = [numberOf(from), numberOf(to)];
  const u = end === start ? 1 : (numberOf(t) - start) / (end - start);
  return add(first, mul(sub(second, first), shape(Math.min(1, Math.max(0, u)))));
}
