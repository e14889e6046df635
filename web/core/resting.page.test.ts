import { expect, test } from "vitest";
import { type Bitmap, newBitmap, penOf } from "./bitmap";
import { packBitmap } from "./packed-bitmap";
import { type BitmapOwner, bitmapToDraw, layToRest, readBitmap, releaseBitmap } from "./resting";

const [W, H] = [64, 32];

/** Returns a resting drawing with one mark at this position. */
function marked(x: number): BitmapOwner {
  const bitmap = newBitmap(W, H);
  penOf(bitmap).fillRect(x, 0, 4, 4);
  const owner: BitmapOwner = {};
  layToRest(owner, packBitmap(bitmap));
  return owner;
}

const marks = (bitmap: Bitmap | undefined) =>
  [0, 16, 32, 48].filter((x) => penOf(bitmap!).getImageData(x, 1, 1, 1).data[3]);

test("a drawing that gets the memory of another one shows only its own pixels", () => {
  const [first, second, third] = [marked(0), marked(16), marked(32)];
  const used = bitmapToDraw(first)!;
  penOf(used).translate(8, 0);
  releaseBitmap(first);
  expect(bitmapToDraw(second)).toBe(used);
  expect(marks(bitmapToDraw(second))).toEqual([16]);
  // Painting ends the rest of the second drawing. It keeps the memory, so the others must get different bitmaps.
  penOf(second.canvas!).fillRect(48, 0, 4, 4);
  releaseBitmap(second);
  expect([first, second, third].map((owner) => marks(bitmapToDraw(owner)))).toEqual([[0], [16, 48], [32]]);
});

test("a bitmap that other code may still read isn't given to another drawing", () => {
  const [first, second] = [marked(0), marked(16)];
  const kept = readBitmap(first);
  releaseBitmap(first);
  expect(marks(bitmapToDraw(second))).toEqual([16]);
  expect(marks(kept)).toEqual([0]);
  expect(readBitmap(first)).toBe(kept);
});
