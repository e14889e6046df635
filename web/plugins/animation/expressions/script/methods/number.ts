import { numberOf, wholeOf } from "../convert";
import { fail } from "../failure";
import type { Value } from "../things";
import { methods } from "./table";

/** Returns the requested number of digits. Browsers reject numbers outside these limits. */
function within(value: Value, low: number, high: number, missing: number): number {
  const digits = wholeOf(value, missing);
  if (digits < low || digits > high) fail(`Số chữ số phải từ ${low} đến ${high}`, "RangeError");
  return digits;
}

export const NUMBER = methods<number>(
  {
    toExponential: (n, [digits]) =>
      n.toExponential(digits === undefined ? undefined : within(digits, 0, 100, 0)),
    toFixed: (n, [digits]) => n.toFixed(within(digits, 0, 100, 0)),
    toLocaleString: (n) => n.toLocaleString("vi"),
    toPrecision: (n, [digits]) =>
      digits === undefined ? String(n) : n.toPrecision(within(digits, 1, 100, 1)),
    toString: (n, [base]) => n.toString(within(base, 2, 36, 10)),
    valueOf: (n) => n,
  },
  numberOf,
);
