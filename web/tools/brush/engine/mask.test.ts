/*
 * Stamps dabs on a fresh 40 by 40 mask in each test and compares single pixels, or the summed
 * cover, with expected values. Dabs are stamped in the order of the arguments, which all fall back
 * to an opaque, unrotated dab in the middle. Whole coordinates are pixel corners, so the centre of
 * pixel 20 is at 20.5.
 */
import { describe, expect, test } from "vitest";
import type { Dab } from "./dab";
import { FULL_COVER, Mask, type MaskTip } from "./mask";
import { coreOf, profileOf } from "./profile";

const dab = (more: Partial<Dab>): Dab => ({ x: 20, y: 20, size: 20, flat: 1, angle: 0, alpha: 1, ...more });
const HARD: MaskTip = { square: false };

function mask(tip: MaskTip, ...dabs: Partial<Dab>[]): Mask {
  const made = new Mask(40, 40, tip);
  for (const one of dabs) made.stamp(dab(one));
  return made;
}

/**
 * The row length 40 must equal the width used in `mask`, or the index would land in another row.
 */
const at = ({ cover }: Mask, x: number, y: number) => cover[y * 40 + x]! / FULL_COVER;
/** Returns the covered area in pixels. */
const area = ({ cover }: Mask) => cover.reduce((sum, v) => sum + v, 0) / FULL_COVER;

describe("a hard tip covers as much as its shape", () => {
  // The ellipse has half axes of 10 and 4 pixels, hence π · 40. Only a quarter of the disc at (0,
  // 0) lies on the mask, hence π · 25.
  test.each<[string, MaskTip, Partial<Dab>, number]>([
    ["a disc", HARD, { x: 20.3, y: 19.6 }, Math.PI * 100],
    ["a turned ellipse", HARD, { flat: 0.4, angle: 0.7 }, Math.PI * 40],
    ["a square", { square: true }, {}, 400],
    ["a turned strip", { square: true }, { flat: 0.3, angle: 1 }, 120],
    ["one that reaches over the corner", HARD, { x: 0, y: 0 }, Math.PI * 25],
    ["one outside", HARD, { x: -11 }, 0],
  ])("%s", (_, tip, place, expected) => {
    expect(Math.abs(area(mask(tip, place)) - expected)).toBeLessThan(1 + expected * 0.02);
  });
});

test("many dabs in a line leave the smooth edge of one", () => {
  const line = Array.from({ length: 40 }, (_, i) => ({ x: i, y: 20.25, size: 8 }));
  const drawn = mask(HARD, ...line);
  // The line spans y from 16.25 to 24.25, so it covers 0.75 of row 16 and 0.25 of row 24.
  expect([15, 16, 17, 23, 24, 25].map((y) => at(drawn, 20, y))).toEqual(
    [0, 0.75, 1, 1, 0.25, 0].map((v) => expect.closeTo(v, 1)),
  );
  // A tip thinner than a pixel covers at most its diameter, here 0.5, even where many dabs
  // overlap.
  const hair = mask(HARD, ...line.map((one) => ({ ...one, x: one.x + 0.5, y: 20.5, size: 0.5 })));
  expect(at(hair, 20, 20)).toBeCloseTo(0.5, 1);
});

test("a bright core follows the middle of the stroke, however many dabs lie on each other", () => {
  const tip: MaskTip = { square: false, soft: profileOf(20), core: coreOf(100) };
  const line = mask(tip, ...Array.from({ length: 80 }, (_, i) => ({ x: i / 2, y: 20.5, alpha: 0.3 })));
  const white = (x: number, y: number) => line.white![y * 40 + x]!;
  expect([10, 20, 30].map((x) => white(x, 20) > 240)).toEqual([true, true, true]);
  // Row 27 is 7 pixels from the middle: well painted, but outside the core. The precision -2
  // accepts differences below 50.
  expect([white(20, 23), white(20, 27), at(line, 20, 27) > 0.5]).toEqual([expect.closeTo(127, -2), 0, true]);
});

test("see-through dabs add up", () => {
  const twice = mask(HARD, { alpha: 0.5 }, { alpha: 0.5 });
  // The second dab covers half of what the first left open: 0.5 + 0.5 · 0.5 = 0.75.
  expect([at(twice, 20, 20), at(twice, 20, 32)]).toEqual([expect.closeTo(0.75, 3), 0]);
});

test("a soft tip fades out, and the lightest spray still adds up evenly", () => {
  const soft: MaskTip = { square: false, soft: profileOf(0) };
  const once = mask(soft, {});
  const outwards = [20, 23, 26, 29, 31].map((x) => at(once, x, 20));
  expect(outwards).toEqual([...outwards].sort((a, b) => b - a));
  expect([outwards[0]! > 0.95, outwards[4]]).toEqual([true, 0]);
  // Each dab leaves 0.998 of the remaining gap, so 300 of them reach about 0.45.
  const spray = mask(soft, ...Array(300).fill({ alpha: 0.002 }));
  expect(at(spray, 20, 20)).toBeCloseTo(1 - 0.998 ** 300, 1);
});
