import { expect, test } from "vitest";
import { type Bitmap, newBitmap, penOf } from "../../../core/bitmap";
import { Finger } from "./smear";

const [W, H] = [200, 120];

function painted(...fields: [color: string, x: number, w: number][]): Bitmap {
  const bitmap = newBitmap(W, H);
  const pen = penOf(bitmap);
  for (const [color, x, w] of fields) {
    pen.fillStyle = color;
    pen.fillRect(x, 0, w, H);
  }
  return bitmap;
}

const pixels = (bitmap: Bitmap) => penOf(bitmap).getImageData(0, 0, W, H).data;
const at = (bitmap: Bitmap, x: number, y = 60) => [...penOf(bitmap).getImageData(x, y, 1, 1).data];

function rub(bitmap: Bitmap, times: number): void {
  const finger = new Finger(bitmap, 25);
  let last = { x: 40.3, y: 60.7 };
  finger.touch(last, 0.2);
  for (let i = 1; i <= times; i++) {
    const next = { x: 100 + 70 * Math.sin(i / 5), y: 60 + 30 * Math.cos(i / 7) };
    finger.drag(last, next, 0.55);
    last = next;
  }
}

test.each(["rgb(29, 43, 83)", "rgba(200, 120, 40, 0.5)", "rgba(9, 250, 3, 0.1)"])(
  "an even area of %s stays as it is, however often it is smudged",
  (color) => {
    const bitmap = painted([color, 0, W]);
    const before = pixels(bitmap);
    rub(bitmap, 60);
    expect(pixels(bitmap).every((byte, i) => byte === before[i])).toBe(true);
  },
);

test("colours mix where they meet, and none comes from elsewhere", () => {
  const bitmap = painted(["rgb(200, 40, 40)", 0, 100], ["rgb(40, 40, 200)", 100, 100]);
  rub(bitmap, 40);
  const all = pixels(bitmap);
  const isMixed = (_: number, i: number) =>
    i % 4 !== 0 || (all[i]! + all[i + 2]! >= 239 && all[i]! + all[i + 2]! <= 241 && all[i + 1] === 40);
  expect(all.every(isMixed)).toBe(true);
  expect(all.filter((value, i) => i % 4 === 0 && value > 60 && value < 180).length).toBeGreaterThan(500);
});

test("paint is drawn out into what is empty, as its own colour, and emptiness takes none away", () => {
  const bitmap = painted(["rgb(29, 43, 83)", 0, 100]);
  const finger = new Finger(bitmap, 20);
  finger.drag({ x: 80, y: 60 }, { x: 130, y: 60 }, 0.9);
  const [r, g, b, alpha] = at(bitmap, 115);
  expect(alpha).toBeGreaterThan(60);
  expect([r! - 29, g! - 43, b! - 83].every((off) => Math.abs(off) <= 2)).toBe(true);
  finger.drag({ x: 180, y: 60 }, { x: 60, y: 60 }, 0.9);
  expect(at(bitmap, 70)).toEqual([29, 43, 83, 255]);
});
