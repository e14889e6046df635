import { expect, test } from "vitest";
import { isMiddleOfSmall, isPastCorners } from "./grip";

const frame = (w: number, h: number) => [
  { x: 0, y: 0 },
  { x: w, y: 0 },
  { x: w, y: h },
  { x: 0, y: h },
];

test.each([
  ["the middle of a sticker", 11, 11, 5, 6, true, true],
  ["a corner of a sticker", 11, 11, 1, 2, false, false],
  ["beside a sticker", 11, 11, -2, 5, false, false],
  ["the middle of a flat bar", 300, 12, 150, 6, true, true],
  ["near the end of a flat bar", 300, 12, 12, 5, true, true],
  ["the edge of a flat bar", 300, 12, 150, 1, true, false],
  ["the edge of something large", 300, 200, 150, 5, true, false],
  ["the middle of something large", 300, 200, 150, 100, true, false],
  ["a corner of something large", 300, 200, 295, 194, false, false],
  ["a line", 300, 0, 150, 0, false, false],
])("%s", (_, w, h, x, y, past, middle) => {
  expect(isPastCorners(frame(w, h), { x, y }, 9)).toBe(past);
  expect(isMiddleOfSmall(frame(w, h), { x, y }, 9)).toBe(middle);
});
