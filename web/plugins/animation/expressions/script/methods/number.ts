import { numberOf, wholeOf } from "../convert";
import { fail } from "../failure";
import type { Value } from "../things";
import { methods } from "./table";

/**
 * Returns the number of digits that a script requests, as in `toFixed(2)`. `missing` is used if the script gives
 * none. Numbers outside the limits are an error, as in browsers.
 */
function digitsWithin(value: Value, low: number, high: number, missing: number): number {
  const digits = wholeOf(value, missing);
  if (digits < low || digits > high) fail(`Số chữ số phải từ ${low} đến ${high}`, "RangeError");
  return digits;
}

export const NUMBER = methods<number>(
  {
    toExponential: (n, [digits]) =>
      n.toExponential(digits === undefined ? undefined : digitsWithin(digits, 0, 100, 0)),
    toFixed: (n, [digits]) => n.toFixed(digitsWithin(digits, 0, 100, 0)),
    toLocaleString: (n) => n.toLocaleString("vi"),
    toPrecision: (n, [digits]) =>
      digits === undefined ? String(n) : n.toPrecision(digitsWithin(digits, 1, 100, 1)),
    toString: (n, [base]) => n.toString(digitsWithin(base, 2, 36, 10)),
    valueOf: (n) => n,
  },
  numberOf,
);
