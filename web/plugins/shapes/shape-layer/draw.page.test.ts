/*
 * Checks the pixels that shape layers leave on the canvas, the group that a pointer hits and how
 * often groups are evaluated. Each test puts a layer into a scene with `shape`. `paint()` then
 * renders that scene and returns a function that reads the colour at a point as red, green, blue
 * and alpha. Later changes to the layer show up only in a new call of `paint()`.
 */
import { expect, test } from "vitest";
import "../../../ui";
import "../../../model";
import "../../../shell";
import "../../../layers";
import "../../../panels";
import type { Layer } from "../../../core/records";
import { layerOf, paint, scene } from "../../../engine/renderer/test-kit";
import { corner, type FlatPath, flat, rect } from "../../../model/path/bezier";
import { Shape, type ShapeData } from "../shape-layer-api";
import ".";

// The masks plugin computes the animated values of all paths, also those of shape layers.
await import("../masks");

const RED = [255, 0, 0, 255];
const BLUE = [0, 0, 255, 255];
const NOTHING = [0, 0, 0, 0];

/** Opens a shape layer whose origin is the top left corner of the composition. */
function shape(
  paths: { path: FlatPath; closed?: boolean; g?: string }[],
  fields: Partial<ShapeData> = {},
): Layer {
  const named = paths.map((path, i) => ({ id: `p${i}`, name: `p${i}`, ...path }));
  const fill = { on: true, color: "#ff0000", opacity: 100 };
  // Butt caps end a line exactly at its last point. Round ones would reach 2 pixels further and
  // colour pixels that the tests expect to be empty.
  const stroke = { ...Shape.defaults().stroke, on: false, color: "#0000ff", width: 4, cap: "butt" as const };
  // `fields` comes last, so a test can replace the fill and the stroke.
  const layer = layerOf("shape", "a", { pos: [0, 0], data: { paths: named, fill, stroke, ...fields } });
  scene(layer);
  return layer;
}

const lined = (fields = {}) => ({
  fill: { on: false, color: "", opacity: 100 },
  stroke: { ...Shape.defaults().stroke, color: "#0000ff", width: 4, cap: "butt" as const, ...fields },
});

/**
 * A flat path has six numbers for each vertex, the first two being its position. Rebuilding the
 * four corners from last to first turns the direction around. Handles are not carried over, so
 * this suits only rectangles.
 */
const reversed = (path: FlatPath) => flat([0, 3, 2, 1].map((i) => corner(path[i * 6]!, path[i * 6 + 1]!)));

test("paths that wind the other way cut holes, others merge", () => {
  const inner = rect(10, 5, 30, 15);
  shape([{ path: rect(0, 0, 40, 20) }, { path: reversed(inner) }]);
  // The first point lies between the two outlines, the second inside the inner one.
  expect([paint()(5, 10), paint()(20, 10)]).toEqual([RED, NOTHING]);
  shape([{ path: rect(0, 0, 40, 20) }, { path: inner }]);
  expect(paint()(20, 10)).toEqual(RED);
});

test("an open path is filled as if closed and stroked open", () => {
  const path = rect(4, 4, 36, 16);
  shape([{ path, closed: false }], { stroke: lined().stroke });
  const at = paint();
  // The stroke misses only the side from the last corner back to the first, at x = 4. There the
  // fill remains visible.
  expect([at(20, 10), at(20, 4), at(4, 10)]).toEqual([RED, BLUE, RED]);
});

test("trimming shortens each stroke, over the start of a closed path in two pieces, and never the fill", () => {
  const line = flat([corner(0, 10), corner(40, 10)]);
  const trim = { on: true, start: 25, end: 75, offset: 0 };
  shape([{ path: line, closed: false }], { ...lined(), trim });
  // A quarter to three quarters of 40 pixels is the piece from x = 10 to x = 30.
  const seen = [5, 15, 25, 35].map((x) => paint()(x, 10)[3]);
  expect(seen).toEqual([0, 255, 255, 0]);
  // The rectangle's sides are 30 and 10 pixels long. An eighth of its outline is a third of a long side.
  shape([{ path: rect(5, 5, 35, 15) }], {
    stroke: lined().stroke,
    trim: { on: true, start: -12.5, end: 12.5, offset: 0 },
  });
  const at = paint();
  // From the corner at (5, 5), 10 pixels of the outline are drawn each way: the top side up to x =
  // 15 and the whole left side. The last two points show that the fill is still complete.
  expect([at(10, 5), at(25, 5), at(5, 10), at(20, 10), at(20, 14)]).toEqual([BLUE, RED, BLUE, RED, RED]);
});

test("a dash without a gap repeats itself", () => {
  shape([{ path: flat([corner(0, 10), corner(40, 10)]), closed: false }], lined({ dash: 10 }));
  // The missing gap takes the length of the dash, so 10 pixels are drawn and the next 10 left out.
  expect([5, 15, 25, 35].map((x) => paint()(x, 10)[3])).toEqual([255, 0, 255, 0]);
});

test("opacities of layer, group and fill multiply; groups cover those below", () => {
  const half = { ...Shape.TF_DEF, opacity: 50 };
  const layer = shape([{ path: rect(0, 0, 40, 20) }], { tf: half });
  layer.opacity = 50;
  // 255 × 0.5 × 0.5 is 63.75, rounded to 64.
  expect(paint()(20, 10)[3]).toBe(64);
  const id = Shape.addGroup(layer);
  Shape.addPath(layer, rect(0, 0, 20, 20), { group: id });
  // New groups are added on top, so the root has index 0 and the new group index 1.
  Object.assign(Shape.groupList(layer)[1]!.fill, { color: "#0000ff" });
  layer.opacity = 100;
  expect(paint()(5, 10).slice(0, 3)).toEqual([0, 0, 255]);
  Shape.moveGroup(layer, id, -1);
  // Now the half transparent red of the root lies over the blue.
  expect(paint()(5, 10).slice(0, 3)).not.toEqual([0, 0, 255]);
});

test("what a shape paints over itself doesn't shine through when it fades, nor do lines add up where they cross", () => {
  const cross = [flat([corner(0, 10), corner(40, 10)]), flat([corner(20, 0), corner(20, 20)])];
  const lines = cross.map((path) => ({ path, closed: false }));
  const layer = shape(lines, lined());
  layer.opacity = 50;
  // The first point lies on one line, the second on the crossing. Both must have the alpha of a
  // single line.
  expect([paint()(5, 10), paint()(20, 10)]).toEqual([
    [0, 0, 255, 128],
    [0, 0, 255, 128],
  ]);
  shape(lines, lined({ opacity: 50 }));
  expect(paint()(20, 10)[3]).toBe(128);
  const edge = { stroke: lined().stroke };
  shape([{ path: rect(10, 5, 30, 15) }], edge).opacity = 50;
  // At x = 11, the stroke, which spans 8 to 12, overlaps the fill that begins at 10. No red may
  // mix into the blue there.
  expect([paint()(11, 10), paint()(20, 10)]).toEqual([
    [0, 0, 255, 128],
    [255, 0, 0, 128],
  ]);
  shape([{ path: rect(10, 5, 30, 15) }], { ...edge, tf: { ...Shape.TF_DEF, opacity: 50 } });
  expect([paint()(11, 10), paint()(20, 10)]).toEqual([
    [0, 0, 255, 128],
    [255, 0, 0, 128],
  ]);
});

test("the pointer finds the topmost group under it, in its own place, by the even-odd rule", () => {
  const star = flat(
    [corner(20, 0), corner(32, 20), corner(2, 7), corner(38, 7), corner(8, 20)].map((at) => ({
      ...at,
      x: at.x * 10,
      y: at.y * 10,
    })),
  );
  const layer = shape([{ path: star }]);
  const hit = (x: number, y: number) => Shape.hitGroup(layer, 0, x, y);
  // The star's outline surrounds its centre twice, which counts as outside by the even-odd rule.
  // The second point lies in the upper tip.
  expect([hit(200, 100), hit(200, 30), hit(10, 190)]).toEqual([null, "root", null]);
  const id = Shape.addGroup(layer);
  Shape.addPath(layer, rect(0, 0, 50, 50), { group: id });
  const group = () => Shape.groupList(layer)[1]!;
  // Moves the square to x = 180 to 230, so it covers the tip and no longer its old place.
  group().store.tf!.posX = 180;
  expect([hit(200, 30), hit(20, 20)]).toEqual([id, null]);
  // A fully transparent group can still be hit; only hiding it lets the pointer through.
  group().store.tf!.opacity = 0;
  expect(hit(200, 30)).toBe(id);
  Shape.setGroupHidden(layer, id, true);
  expect(hit(200, 30)).toBe("root");
});

test("a group is evaluated once for the size and the picture of a frame", () => {
  const layer = shape([{ path: rect(0, 0, 40, 20) }]);
  const { groupMatrix } = Shape;
  let count = 0;
  // The evaluation calls this method through `Shape`, so the counting replacement takes effect
  // there. The original must be put back for other tests.
  Shape.groupMatrix = (...args) => {
    count++;
    return groupMatrix(...args);
  };
  paint();
  layer.data["tf"] = { ...Shape.TF_DEF, posX: 30 };
  const at = paint();
  Shape.groupMatrix = groupMatrix;
  // Two frames make two evaluations. The second picture begins at x = 30 and thus also proves that
  // the cached state of the first frame wasn't reused.
  expect([count, at(10, 10), at(35, 10)]).toEqual([2, NOTHING, RED]);
});
