/*
 * Pins the file names that `safeFile` makes and the numbers that `Paths` adds to taken paths.
 */
import { expect, test } from "vitest";
import { Paths, safeFile } from "./names";

test.each([
  ["Bài 1: Đường đi.MP4", "Bai_1_Duong_di.mp4"],
  ["", "tep"],
  ["...abc", "abc"],
  [`${"a".repeat(59)}_b.wav`, `${"a".repeat(59)}.wav`],
  ["../../x\\y", "x_y"],
])("%j becomes the file name %j", (text, name) => {
  expect(safeFile(text)).toBe(name);
});

test("paths differ in more than their capitals", () => {
  const paths = new Paths();
  // "A.png" collides with both earlier paths, so it gets 3.
  expect(["a.png", "a.png", "A.png"].map((name) => paths.unique("media/", name))).toEqual([
    "media/a.png",
    "media/a_2.png",
    "media/A_3.png",
  ]);
});
