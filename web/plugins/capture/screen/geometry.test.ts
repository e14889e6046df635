/*
 * Runs the geometry functions on plain numbers and compares exact results. The cases follow a
 * selection from a drag, through fractions of the display, to pixels of the video. The rest cover
 * labels, the recording bar and the lookup of displays.
 */
import { describe, expect, test } from "vitest";
import {
  cropRect,
  dipToVideoRect,
  matchDisplay,
  placeRecBarBounds,
  regionFromDip,
  sizeLabel,
} from "./geometry";

const SCREEN = { width: 1000, height: 500 };

test.each([
  ["a drag down and to the right", { x: 100, y: 50, w: 500, h: 100 }, { x: 0.1, y: 0.1, w: 0.5, h: 0.2 }],
  ["the same one the other way", { x: 600, y: 150, w: -500, h: -100 }, { x: 0.1, y: 0.1, w: 0.5, h: 0.2 }],
  ["one past the edges", { x: -50, y: 400, w: 150, h: 900 }, { x: 0, y: 0.8, w: 0.1, h: 0.2 }],
  ["less than a pixel", { x: 5, y: 5, w: 0.9, h: 50 }, null],
])("%s gives a region inside the display", (_, selection, region) => {
  expect(regionFromDip(selection, SCREEN)).toEqual(region);
});

describe("the pixels of a region", () => {
  // With `even`, the start is rounded first and the size after it: 0.1 + 0.333 of 1000 ends at
  // 433, which leaves 333 and then 332. A region at the far edge is moved back to 998, so that two
  // pixels still fit.
  test.each([
    [1920, 1080, null, false, [0, 0, 1920, 1080]],
    [1367, 769, null, true, [0, 0, 1366, 768]],
    [1000, 1000, { x: 0.1, y: 0.2, w: 0.333, h: 0.333 }, true, [100, 200, 332, 332]],
    [1000, 1000, { x: 0.1, y: 0.2, w: 0.333, h: 0.333 }, false, [100, 200, 333, 333]],
    [1000, 1000, { x: 0.9999, y: 1, w: 0.001, h: 0.001 }, true, [998, 998, 2, 2]],
    [1000, 1000, { x: 0.8, y: 0, w: 0.5, h: 1 }, false, [800, 0, 200, 1000]],
    [0, 0, null, true, [0, 0, 1, 1]],
  ])("%i × %i, %j, even: %j", (width, height, region, even, [x, y, w, h]) => {
    expect(cropRect(width, height, region, even)).toEqual({ x, y, w, h });
  });

  test("are those of the video, however the display beside others is scaled", () => {
    const bounds = { x: -1600, y: 0, width: 1600, height: 900 };
    const selection = { x: -1600, y: 450, w: 800, h: 450 };
    const found = dipToVideoRect(selection, { bounds }, { width: 2000, height: 1125 }, { global: true });
    // Half of 1125 is 562.5, so the top rounds to 563 and the height is what remains, 562.
    // Rounding both on their own would give 563 + 563, one row too many.
    expect(found).toEqual({
      region: { x: 0, y: 0.5, w: 0.5, h: 0.5 },
      rect: { x: 0, y: 563, w: 1000, h: 562 },
    });
    expect(dipToVideoRect(selection, bounds, null, { global: true })?.rect).toBeNull();
  });
});

test("sizes are told in whole pixels, at least one", () => {
  expect([sizeLabel(-640.4, 0), sizeLabel(100, 50, 1.25)]).toEqual(["640 × 1", "125 × 63"]);
});

// The bar's usual place is 1080 - 56 - 24 = 1000. A region that ends at 0.8 × 1080 = 864 leaves it
// free, while one that ends at 1080 sends the bar to the top, at 24.
test.each([
  [null, 1000],
  [{ x: 0, y: 0.5, w: 1, h: 0.5 }, 24],
  [{ x: 0.2, y: 0.1, w: 0.5, h: 0.7 }, 1000],
  [{ x: 0, y: 0, w: 1, h: 1 }, 24],
])("beside the region %j the bar stands at %i", (region, y) => {
  const display = { bounds: { x: -1920, y: 0, width: 1920, height: 1080 } };
  expect(placeRecBarBounds(display, region)).toEqual({ x: -1170, y, width: 420, height: 56 });
});

test("displays are found by their id as text", () => {
  const displays = [{ id: 1 }, { display_id: "2" }];
  expect([matchDisplay(displays, "1"), matchDisplay(displays, 2)]).toEqual(displays);
  expect([matchDisplay(displays, ""), matchDisplay(displays, "3"), matchDisplay([], "1")]).toEqual([
    null,
    null,
    null,
  ]);
});
