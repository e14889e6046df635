/*
 * Checks the geometry of a stroke without drawing anything. Pointer samples go through
 * `PathWalker`, which reports dab positions, and `sizeFactor` and `dabAt` turn such positions into
 * thickness and finished dabs. The stabiliser is tested separately, by feeding it a pointer
 * position until its tip comes to rest.
 */
import { describe, expect, test } from "vitest";
import { dabAt, sizeFactor } from "./dab";
import { norm } from "./params";
import { type DabPosition, type PathPoint, PathWalker } from "./path";
import { Random } from "./random";
import { Stabiliser } from "./stabiliser";

const at = (x: number, y: number, more: Partial<PathPoint> = {}): PathPoint => ({
  ...{ x, y, speed: 0, pr: 1, tl: 0, az: 0 },
  ...more,
});

/**
 * Walks the segments in ascending order with one walker, because the distance since the last dab
 * carries over. Each call gets the whole array, since the neighbouring points shape the curve.
 */
function stops(spacing: number, points: PathPoint[]): DabPosition[] {
  const found: DabPosition[] = [];
  const walk = new PathWalker(spacing, (position) => found.push(position));
  for (let i = 0; i < points.length - 1; i++) walk.segment(points, i);
  return found;
}

describe("dabs", () => {
  test("fall at equal distances across all samples of the pointer", () => {
    // The samples at 4 and 5 are no multiples of 3, so restarting the count at a sample would
    // shift the later dabs.
    const found = stops(3, [at(0, 0), at(4, 0), at(5, 0), at(20, 0)]);
    expect(found.map(({ x }) => +x.toFixed(3))).toEqual([0, 3, 6, 9, 12, 15, 18]);
    expect(found.map(({ arc }) => +arc.toFixed(3))).toEqual([0, 3, 6, 9, 12, 15, 18]);
  });

  test("stand on a circle although the samples are far apart", () => {
    const circle = Array.from({ length: 13 }, (_, i) =>
      at(100 * Math.cos((i * Math.PI) / 6), 100 * Math.sin((i * Math.PI) / 6)),
    );
    // The first and last segments lack a neighbour on one side and curve less exactly. Each is
    // about 52 pixels long, so dropping 30 dabs at a distance of 2 removes them. Straight chords
    // would miss the circle by up to 3.4 pixels.
    const inside = stops(2, circle).slice(30, -30);
    expect(Math.max(...inside.map(({ x, y }) => Math.abs(Math.hypot(x, y) - 100)))).toBeLessThan(0.6);
  });

  test("know their direction from the first one on, and turn gently the shorter way round", () => {
    expect(stops(5, [at(0, 0), at(0, -20)])[0]!.dir).toBeCloseTo(-Math.PI / 2, 6);
    // The direction crosses from just below pi to just above -pi. Turning the long way round would
    // pass through 0, so the smallest absolute value reveals it.
    const turned = stops(1, [at(0, 0), at(-20, 1), at(-40, 0)]);
    expect(Math.min(...turned.map(({ dir }) => Math.abs(dir)))).toBeGreaterThan(3);
  });

  test("go on from a copy as they would have", () => {
    const points = [at(0, 0), at(7, 3), at(15, -4), at(30, 2)];
    const all = stops(1.5, points);
    const found: DabPosition[] = [];
    const walk = new PathWalker(1.5, (position) => found.push(position));
    walk.segment(points, 0);
    const rest: DabPosition[] = [];
    // Copied between two segments, so the copy must take over the distance since the last dab, the
    // direction and the length walked.
    const copy = walk.copy((position) => rest.push(position));
    copy.segment(points, 1);
    copy.segment(points, 2);
    expect([...found, ...rest]).toEqual(all);
  });
});

const pen = { usePressure: false, pressureOpacity: false, useTilt: false };

test.each([
  ["the tip of a taper", { taperIn: 20 }, { arc: 0 }, 0.03],
  ["half way up", { taperIn: 20 }, { arc: 10 }, 0.758],
  ["behind it", { taperIn: 20 }, { arc: 20 }, 1],
  ["before the end", { taperOut: 40 }, { arc: 90 }, 0.454],
  ["full speed", { velocity: 100 }, { speed: 2.5 }, 0.25],
  ["a light pen that counts for nothing", {}, { pr: 0.1 }, 1],
])("the thickness at %s", (_, params, place, expected) => {
  const context = { p: norm(params), unit: 1, pen };
  // Each row replaces only the values it names; the others describe a resting pen at full
  // pressure, at arc 50.
  expect(sizeFactor(context, { arc: 50, speed: 0, pr: 1, ...place }, 100)).toBeCloseTo(expected, 3);
});

test("pressure and tilt change the dab only where the pen's switches let them", () => {
  const place = { x: 5, y: 5, dir: 0, pr: 0.5 };
  // Scatter and jitter keep their default of 0, so the position and size can be compared exactly.
  const dab = (switches: object) =>
    dabAt(
      { p: norm({ size: 10, pressureFlow: 50 }), unit: 2, pen: { ...pen, ...switches } },
      place,
      1,
      { tl: 1, az: 0 },
      new Random(1),
    );
  expect(dab({})).toEqual({ x: 5, y: 5, size: 20, flat: 1, angle: 0, alpha: 1 });
  expect(dab({ useTilt: true })).toMatchObject({ size: 38, flat: expect.closeTo(0.3), angle: Math.PI / 2 });
  expect(dab({ usePressure: true, pressureOpacity: true })!.alpha).toBeCloseTo(0.56 * 0.625, 6);
});

describe("the stabiliser", () => {
  test.each([
    [0, 0],
    [50, 14.82],
    [100, 36],
  ])("of strength %s hangs the tip on %s pixels", (strength, string) => {
    const hand = new Stabiliser({ x: 0, y: 0 }, 2);
    // The pointer stays put while the tip catches up, so the remaining gap is the string's length.
    // At strength 100 the tip stops near x = 428, and 72 / 2 gives 36.
    for (let i = 0; i < 400; i++) hand.follow({ x: 500, y: 0 }, strength);
    expect((500 - hand.tip.x) / 2).toBeCloseTo(string, 1);
  });

  test("lets the tip arrive at a resting pointer", () => {
    const hand = new Stabiliser({ x: 0, y: 0 }, 1);
    let ticks = 0;
    // The loop ends only when `settle` reports that nothing is left to do, and the tip must then
    // be exactly on the pointer, not just close to it.
    while (hand.settle({ x: 30, y: 40 }, 0.22)) ticks++;
    expect([hand.tip, ticks < 25]).toEqual([{ x: 30, y: 40 }, true]);
  });
});
