/*
 * Runs `mix` on pictures of one pixel and compares the exact bytes afterwards, because the result
 * is written into the picture itself.
 */
import { expect, test } from "vitest";
import { mix } from "./mix";
import type { Blend } from "./params";

type Pixel = readonly [r: number, g: number, b: number, alpha: number];
/**
 * A plain object is enough here, since `mix` reads only `data`, `width` and `height`.
 */
const image = (pixel: Pixel) => ({ data: Uint8ClampedArray.from(pixel), width: 1, height: 1 }) as ImageData;

// In "wash on wash", the alpha becomes about 0.5 + 0.5 · 0.5 = 0.75, stored as 192. The new
// paint's share is 0.5 / 0.75, so blue rises to 170 and red drops to 85.
test.each<[string, Blend, Pixel, Pixel, number, Pixel]>([
  ["paint covers", "normal", [10, 20, 30, 255], [200, 100, 0, 255], 1, [200, 100, 0, 255]],
  ["paint on nothing keeps its colour", "normal", [0, 0, 0, 0], [29, 43, 83, 3], 0.5, [29, 43, 83, 2]],
  ["half of it mixes", "normal", [0, 100, 200, 255], [100, 100, 100, 255], 0.5, [50, 100, 150, 255]],
  ["wash on wash", "normal", [255, 0, 0, 128], [0, 0, 255, 128], 1, [85, 0, 170, 192]],
  ["an eraser leaves the colour", "erase", [10, 20, 30, 200], [0, 0, 0, 255], 0.5, [10, 20, 30, 100]],
  ["light adds up to white", "add", [200, 100, 0, 255], [100, 100, 100, 255], 1, [255, 200, 100, 255]],
  ["light on nothing", "add", [0, 0, 0, 0], [100, 50, 0, 128], 1, [100, 50, 0, 128]],
  ["a screen never darkens", "screen", [128, 0, 255, 255], [128, 40, 9, 255], 1, [192, 40, 255, 255]],
])("%s", (_, blend, under, paint, opacity, expected) => {
  const picture = image(under);
  mix(picture, image(paint), opacity, blend);
  expect([...picture.data]).toEqual(expected);
});
