/*
 * Checks that a released bitmap which a reader still holds is neither reused for another drawing
 * nor duplicated.
 */
import { expect, test } from "vitest";
import { type Bitmap, newBitmap, penOf } from "./bitmap";
import { packBitmap } from "./packed-bitmap";
import { type BitmapOwner, bitmapInMemory, layToRest, readBitmap, releaseBitmap } from "./resting";

const [W, H] = [64, 32];

/** Returns a resting drawing with one mark at this position. */
function marked(x: number): BitmapOwner {
  const bitmap = newBitmap(W, H);
  penOf(bitmap).fillRect(x, 0, 4, 4);
  const owner: BitmapOwner = {};
  layToRest(owner, packBitmap(bitmap));
  return owner;
}

/**
 * Tests the alpha value in row 1: a mark at 16 covers x 16 to 19, so only 16 remains.
 */
const marks = (bitmap: Bitmap | undefined) =>
  [0, 16, 32, 48].filter((x) => penOf(bitmap!).getImageData(x, 1, 1, 1).data[3]);

test("a bitmap that other code may still read isn't given to another drawing", () => {
  const [first, second] = [marked(0), marked(16)];
  const kept = readBitmap(first);
  releaseBitmap(first);
  expect(bitmapInMemory(first)).toBeUndefined();
  expect(marks(readBitmap(second))).toEqual([16]);
  expect(marks(kept)).toEqual([0]);
  // `kept` prevents garbage collection, so the weak reference still finds the bitmap.
  expect(readBitmap(first)).toBe(kept);
});
