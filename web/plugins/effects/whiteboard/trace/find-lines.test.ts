/*
 * Checks line detection on small synthetic pictures whose correct lines follow from simple
 * geometry. A predicate paints a shape pixel by pixel, `findLines` turns it into strokes, and
 * these are counted or measured against the shape. Each picture claims an original of twice its
 * size, so coordinates are halved before they are compared with the shape.
 */
import { describe, expect, test } from "vitest";
import type { Stroke } from "../../whiteboard-api";
import { findLines, searchSize } from "./find-lines";

const [W, H] = [120, 90];

type Color = [red: number, green: number, blue: number, alpha: number];
const BLACK: Color = [0, 0, 0, 255];
const PALE: Color = [255, 250, 200, 255];
const WHITE: Color = [255, 255, 255, 255];
const CLEAR: Color = [0, 0, 0, 0];

/** Returns a picture that has `color` where `inside` returns true, and `around` everywhere else. */
function picture(inside: (x: number, y: number) => boolean, color: Color, around: Color) {
  const rgba = new Uint8ClampedArray(4 * W * H);
  for (let i = 0; i < W * H; i++) rgba.set(inside(i % W, Math.floor(i / W)) ? color : around, 4 * i);
  return { rgba, w: W, h: H, fullW: 2 * W, fullH: 2 * H };
}

const fromMiddle = (x: number, y: number) => Math.hypot(x - 60, y - 45);
const ends = (stroke: Stroke) => [stroke[0], stroke.at(-1)];

describe("the lines of a picture", () => {
  test("a thick ring has one line along its middle, which stays closed", () => {
    // The ring is 5 pixels thick and covers about 9% of the picture. That is under the 35% limit
    // for dark pixels and too thin for an area, so one middle line replaces its two edges.
    const ring = picture((x, y) => Math.abs(fromMiddle(x, y) - 30) < 2.5, BLACK, WHITE);
    const strokes = findLines(ring, 50, false);
    expect(strokes).toHaveLength(1);
    const [first, last] = ends(strokes[0]!);
    expect(last).toEqual(first);
    for (const [x, y] of strokes[0]!) expect(Math.abs(fromMiddle(x / 2, y / 2) - 30)).toBeLessThan(1.5);
    expect(findLines(ring, 50, false)).toEqual(strokes);
  });

  test("a pale stroke on a transparent drawing is a line, on white paper hardly an edge", () => {
    // With `transparent`, `PALE` gets the grey value 255 - (255 - 60) = 60, far below the line
    // limit of 165, although its brightness is about 246.
    const bar = (x: number, y: number) => Math.abs(y - 45) < 3 && x > 20 && x < 100;
    const [stroke, ...others] = findLines(picture(bar, PALE, CLEAR), 50, true);
    expect(others).toEqual([]);
    for (const [, y] of stroke!) expect(Math.abs(y / 2 - 45)).toBeLessThan(1.5);
    expect(
      findLines(
        picture(() => true, WHITE, WHITE),
        100,
        false,
      ),
    ).toEqual([]);
  });

  test("a slanted stroke of a thin light brush is one line from end to end", () => {
    // Where the stroke covers two rows, blurring lightens it from 60 to about 133. A limit of 100,
    // as used for opaque pictures at this detail, would miss it there.
    const thin = (x: number, y: number) => Math.abs(y - 20 - x / 6) < 1.1 && x > 10 && x < 110;
    const strokes = findLines(picture(thin, WHITE, CLEAR), 50, true);
    expect(strokes).toHaveLength(1);
    expect(Math.abs(strokes[0]!.at(-1)![0] - strokes[0]![0]![0]) / 2).toBeGreaterThan(90);
  });

  test("a dark area has an outline, and lines that hang on it keep their middle", () => {
    const balloon = picture(
      (x, y) => Math.hypot(x - 60, y - 30) < 20 || (Math.abs(x - 60) < 2.5 && y > 30 && y < 85),
      BLACK,
      WHITE,
    );
    const points = findLines(balloon, 50, false)
      .flat()
      .map(([x, y]) => [x / 2, y / 2] as const);
    // Points between 45 and 52 are ignored, because the outline and the string meet there.
    const string = points.filter(([, y]) => y > 52);
    const outline = points.filter(([, y]) => y < 45);
    // Without this check, the loops below would pass even if no points were found.
    expect([string.length > 1, outline.length > 10]).toEqual([true, true]);
    for (const [x] of string) expect(Math.abs(x - 60)).toBeLessThan(1.5);
    for (const [x, y] of outline) expect(Math.abs(Math.hypot(x - 60, y - 30) - 20)).toBeLessThan(2);
  });

  test("of a dark picture only the edges are drawn", () => {
    // Half of the pixels are dark, so the search for middle lines is skipped and only the edge
    // between columns 59 and 60 remains.
    const strokes = findLines(
      picture((x) => x < 60, BLACK, WHITE),
      50,
      false,
    );
    expect(strokes).toHaveLength(1);
    for (const [x] of strokes[0]!) expect(Math.abs(x / 2 - 59.5)).toBeLessThan(1.5);
  });

  test("short lines count only when details are wanted", () => {
    // Each dash is 10 by 4 pixels. The minimum length passed to `link` is 12 at detail 0, but 4 at
    // detail 100.
    const dashes = picture((x, y) => x % 20 < 10 && y % 15 < 4 && x < 100, BLACK, WHITE);
    expect(findLines(dashes, 0, false).length).toBeLessThan(findLines(dashes, 100, false).length);
  });
});

// The longer side is limited to 320 + 3.2 × detail, for example 480 at detail 50. Small pictures
// aren't enlarged, except to the minimum side of 8.
test.each([
  [4000, 3000, 50, 480, 360],
  [4000, 3000, 0, 320, 240],
  [200, 100, 100, 200, 100],
  [4, 4, 50, 8, 8],
])("a picture of %i × %i is searched at detail %i as %i × %i", (fullW, fullH, detail, w, h) => {
  expect(searchSize(fullW, fullH, detail)).toEqual({ w, h });
});
