/*
 * Checks how typed text becomes a number, with and without a whole number being expected.
 */
import { expect, test } from "vitest";
import { typedNumber } from "./typed-number";

// Each row holds the text, the result with `whole` set and the result without it. They differ only
// for a single comma or point before three digits, as in "1.920".
test.each([
  ["1,5", 1.5, 1.5],
  ["-2.25", -2.25, -2.25],
  ["−3", -3, -3],
  ["1.920", 1920, 1.92],
  ["1,920 px", 1920, 1.92],
  ["1 920", 1920, 1920],
  ["0.500", 0.5, 0.5],
  ["12.920", 12920, 12.92],
  ["1920.0", 1920, 1920],
  ["1.234,5", 1234.5, 1234.5],
  ["1,234.5", 1234.5, 1234.5],
  ["1.234.567", 1234567, 1234567],
  ["1 234 567,25", 1234567.25, 1234567.25],
  [",5", 0.5, 0.5],
  ["5,", 5, 5],
  ["50%", 50, 50],
  ["1:30", 90, 90],
  ["-0:05,5", -5.5, -5.5],
  ["1:02:03", 3723, 3723],
  ["1:75", Number.NaN, Number.NaN],
  ["1:", Number.NaN, Number.NaN],
  ["1.2.3", Number.NaN, Number.NaN],
  ["12.34,5", Number.NaN, Number.NaN],
  ["1.234.5", Number.NaN, Number.NaN],
  ["10 20", Number.NaN, Number.NaN],
  ["", Number.NaN, Number.NaN],
  ["-", Number.NaN, Number.NaN],
  [".", Number.NaN, Number.NaN],
  ["abc", Number.NaN, Number.NaN],
])("%j is %d as a whole number, %d otherwise", (text, whole, other) => {
  // `toEqual` treats `NaN` as equal to itself, so unreadable texts fit the same table.
  expect([typedNumber(text, true), typedNumber(text)]).toEqual([whole, other]);
});
