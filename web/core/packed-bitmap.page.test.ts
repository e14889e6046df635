/*
 * Checks that a bitmap survives packing and unpacking unchanged, for drawings from empty to noise.
 * Each case paints a bitmap, sends it through `packBitmap` and `unpackBitmap`, and compares the
 * pixels as 32-bit numbers. `isLossless` must agree with the result, and must object as soon as
 * one pixel of the original differs.
 */
import { expect, test } from "vitest";
import { type Bitmap, newBitmap, type Pen, penOf } from "./bitmap";
import { isLossless, packBitmap, unpackBitmap } from "./packed-bitmap";

const [W, H] = [300, 280];
const pixelsOf = (bitmap: Bitmap) =>
  new Uint32Array(penOf(bitmap).getImageData(0, 0, bitmap.width, bitmap.height).data.buffer);

/** Puts pixels into the drawing that `colour` computes from their position. */
function fill(pen: Pen, colour: (x: number, y: number) => number[]): void {
  const image = new ImageData(W, H);
  // Pixel 301 lies at x = 1, y = 1 and starts at byte 1204. Values outside 0 to 255 are clamped,
  // for example 255 - x for x = 299.
  for (let i = 0; i < W * H; i++) image.data.set(colour(i % W, Math.floor(i / W)), 4 * i);
  pen.putImageData(image, 0, 0);
}

let seed = 1;
/**
 * `seed` keeps the full state, and only its low 8 bits are returned: 167 at the first call. The
 * fixed start makes the noise repeatable.
 */
const random = () => (seed = (seed * 16_807) % 2_147_483_647) & 255;

test.each<[string, (pen: Pen) => void]>([
  ["nothing", () => {}],
  ["a pixel in the last corner", (pen) => pen.fillRect(W - 1, H - 1, 1, 1)],
  ["one colour everywhere", (pen) => pen.fillRect(0, 0, W, H)],
  ["every alpha with every value", (pen) => fill(pen, (x, y) => [x, 255 - x, x >> 1, y])],
  ["noise", (pen) => fill(pen, () => [random(), random(), random(), random()])],
  [
    "light, soft strokes on top of each other",
    (pen) => {
      pen.filter = "blur(6px)";
      for (let i = 0; i < 20; i++) {
        pen.globalAlpha = 0.01 + i / 40;
        pen.fillStyle = `hsl(${i * 47} 70% 50%)`;
        pen.fillRect(i * 9, i * 7, 90, 60);
      }
    },
  ],
])("a compressed drawing comes back without a single changed pixel: %s", (_, paint) => {
  const bitmap = newBitmap(W, H);
  paint(penOf(bitmap));
  const packed = packBitmap(bitmap);
  const again = unpackBitmap(packed);
  expect([again.width, again.height]).toEqual([W, H]);
  const [before, after] = [pixelsOf(bitmap), pixelsOf(again)];
  expect(after.findIndex((pixel, i) => pixel !== before[i])).toBe(-1);
  expect(isLossless(packed, bitmap)).toBe(true);
  // Where the corner was opaque black, this changes only blue, and only by 1, so even the smallest
  // difference must be noticed.
  penOf(bitmap).putImageData(new ImageData(new Uint8ClampedArray([0, 0, 1, 255]), 1, 1), W - 1, H - 1);
  expect(isLossless(packed, bitmap)).toBe(false);
});

test("a drawing for which there is no memory is reported, and doesn't come back empty", () => {
  const bitmap = newBitmap(1, 1);
  penOf(bitmap).fillRect(0, 0, 1, 1);
  // No browser can create such a large bitmap.
  expect(() => unpackBitmap({ ...packBitmap(bitmap), width: 100_000, height: 100_000 })).toThrow("bộ nhớ");
});
