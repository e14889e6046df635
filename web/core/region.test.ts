/*
 * Adds a diagonal chain of overlapping boxes to a `Region` and compares its parts, pixel by pixel,
 * with a plain map of the touched pixels.
 */
import { expect, test } from "vitest";
import { around } from "./box";
import { Region } from "./region";

/** Returns how many parts of the region cover each pixel. */
function covered(region: Region, side: number): Uint8Array {
  const pixels = new Uint8Array(side * side);
  for (const part of region.parts()) {
    // Rounding down and running to `y < part.y1` counts partly covered pixels too.
    for (let y = Math.floor(part.y0); y < part.y1; y++) {
      for (let x = Math.floor(part.x0); x < part.x1; x++) pixels[y * side + x]!++;
    }
  }
  return pixels;
}

test("the parts hold every touched pixel once, also where boxes have fractions, and little else", () => {
  const region = new Region();
  const side = 1500;
  const touched = new Uint8Array(side * side);
  for (let i = 0; i < 200; i++) {
    // The last box ends near x = 1466, so everything stays inside the 1500 pixels.
    const box = around(40 + i * 7.1, 60 + i * 6.7, 13.3);
    region.add(box);
    for (let y = Math.floor(box.y0); y < box.y1; y++)
      touched.fill(1, y * side + Math.floor(box.x0), y * side + Math.ceil(box.x1));
  }
  const pixels = covered(region, side);
  expect(pixels.some((times) => times > 1)).toBe(false);
  expect(touched.some((is, i) => is && !pixels[i])).toBe(false);
  expect(pixels.filter(Boolean).length).toBeLessThan((side * side) / 6);
  // The order matters: `take()` runs first, so the other two entries see the emptied region.
  expect([region.take().box?.x0, region.box, [...region.parts()]]).toEqual([40 - 13.3, null, []]);
});
