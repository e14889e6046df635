/*
 * Checks the data, editing, evaluation and tool style functions of shape layers without the
 * drawing and interface modules. The functions are copied onto the shared Shape object, and a
 * small accessor supplies path values. Helpers build deliberately incomplete layers, which the
 * tested functions must complete themselves. Since Shape is shared by the tests, the hook set on
 * it is cleared after each one.
 */
import { afterEach, describe, expect, test, vi } from "vitest";
import "../../../core/util";
import "../../../model";
import "../../../engine/renderer";
import type { Layer, Matrix } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { newLayer } from "../../../model/layer";
import { type FlatPath, flat, rect } from "../../../model/path/bezier";
import { Shape, type ShapeData, type ShapeGroup } from "../shape-layer-api";
import "./accessor";
import { data } from "./data";
import { edits } from "./edits";
import { evaluation } from "./evaluate";
import { normStyle, toolStyle } from "./tool-style";

Object.assign(Shape, data, evaluation, edits, toolStyle);

// Stands in for the masks plugin, which computes the values of all paths, also those of shape layers.
Anim.registerAccessor({
  match: (prop) => prop.startsWith("mask:"),
  // Takes the stored path as the static value; an unknown path yields an empty one.
  get: (layer, prop) => Shape.ensure(layer).paths.find(({ id }) => prop === `mask:${id}:path`)?.path ?? [],
  set() {},
  label: () => "",
  list: () => [],
});

const square = rect(0, 0, 100, 50);

function shape(fields: Partial<ShapeData> = {}): Layer {
  const layer = newLayer("L1", "shape", "Lớp hình", [0, 0]);
  // Assigned unchecked, so a test can plant damaged or partial data.
  Object.assign(layer.data, fields);
  return layer;
}

/**
 * The cast hides that style and transform are missing; the code under test has to fill them in.
 */
const group = (id: string) => ({ id, name: id }) as ShapeGroup;
/**
 * Without g the path belongs to the root group, so the field is left out entirely.
 */
const path = (id: string, g?: string, name = id) => ({ id, name, path: square, ...(g && { g }) });
const listed = (layer: Layer) => Shape.groupList(layer).map(({ id }) => id);
const names = (layer: Layer) => Shape.groupList(layer).map(({ name }) => name);

afterEach(() => {
  // A hook left behind would move the groups in later tests.
  Shape.groupHook = null;
});

test("what is no path goes, and the others are drawn", () => {
  // The third entry has an id but no path, which is enough to drop it.
  const layer = shape({ paths: [null, "?", { id: "x" }, path("a")] as never });
  expect(Shape.groupList(layer)[0]!.paths.map(({ id }) => id)).toEqual(["a"]);
  // A list keeps its one usable group A. If groups is no list, the path's owner A doesn't exist
  // and the path falls back to the root.
  for (const groups of [[null, {}, group("A")], {}, "?"]) {
    const damaged = shape({ paths: [path("a", "A")], groups, order: {} } as never);
    expect(listed(damaged)).toEqual([Array.isArray(groups) ? "A" : "root"]);
  }
});

test("a layer from before there were groups belongs to the root group, and is completed only once", () => {
  const layer = shape({ paths: [path("a")], fill: { on: false } as never });
  expect(listed(layer)).toEqual(["root"]);
  const { fill, stroke } = Shape.ensure(layer);
  expect([fill, stroke.cap]).toEqual([{ on: false, color: "#4f8cff", opacity: 100 }, "round"]);
  // Taken after the first completion, so the comparison shows that listing and reading a style
  // write nothing more.
  const before = JSON.stringify(layer.data);
  Shape.groupList(layer);
  Shape.styleAt(layer, 0);
  expect(JSON.stringify(layer.data)).toBe(before);
  // Identity matters here: a second call must return the same object, or edits to an earlier
  // result would be lost.
  expect(Shape.ensure(layer).fill).toBe(fill);
});

test.each([
  [
    ["B", "root", "?", "B"],
    ["a", "A", "B"],
    ["B", "root", "A"],
  ],
  [undefined, ["a", "A", "B"], ["root", "A", "B"]],
  [
    ["B", "A"],
    ["A", "B"],
    ["B", "A"],
  ],
  [
    ["B", "A"],
    ["gone", "A"],
    ["root", "B", "A"],
  ],
])("order %s with paths of %s lists %s", (order, owners, expected) => {
  // In the table "a" stands for a path without an owner. The first row drops the unknown "?" and
  // the repeated B and appends the missing A. In the last row the owner "gone" doesn't exist, so
  // the path goes to the root, which is missing from the order and is put first.
  const paths = owners.map((g, i) => path(`p${i}`, g === "a" ? undefined : g));
  expect(listed(shape({ paths, groups: [group("A"), group("B")], order }))).toEqual(expected);
});

test("groups get free names, stand on top, move by one place and keep their names", () => {
  const layer = shape();
  const second = Shape.addGroup(layer);
  // Number 1 stays reserved for the root group, which is not listed while it has no path.
  expect(names(layer)).toEqual(["Hình 2"]);
  Shape.addPath(layer, square);
  Shape.addGroup(layer, { name: "Hình 4" });
  Shape.addGroup(layer);
  // The automatic name after the given "Hình 4" is "Hình 5", so no name occurs twice.
  expect(names(layer)).toEqual(["Hình 1", "Hình 2", "Hình 4", "Hình 5"]);
  // The root is already at the bottom and "?" is unknown, so neither can move.
  expect([Shape.moveGroup(layer, "root", -1), Shape.moveGroup(layer, "?", 1)]).toEqual([false, false]);
  expect(Shape.moveGroup(layer, second, -1)).toBe(true);
  expect(names(layer)).toEqual(["Hình 2", "Hình 1", "Hình 4", "Hình 5"]);
  // A blank name is ignored, and the next one loses its outer spaces.
  Shape.renameGroup(layer, second, "  ");
  Shape.renameGroup(layer, "root", " Nền ");
  expect(names(layer).slice(0, 2)).toEqual(["Hình 2", "Nền"]);
});

test("a removed group takes its keyframes and expressions along, an empty one is pruned", () => {
  const layer = shape({ groups: [group("A"), group("B")], paths: [path("b", "B")] });
  const own = "shape:g:A:rot";
  Anim.setKey(layer, own, 0, 5);
  Anim.setKey(layer, "shape:g:B:rot", 0, 5);
  layer.expr = { [own]: { on: true } };
  // A has no path and goes with its key and expression, while B keeps its key.
  Shape.pruneGroups(layer);
  expect([listed(layer), Object.keys(layer.expr), layer.keys[own]]).toEqual([["B"], [], undefined]);
  expect(layer.keys["shape:g:B:rot"]).toHaveLength(1);
});

test("new paths are numbered after the largest number in a name", () => {
  // The largest number is 3, from the name "3", so the new path gets 4; "c" has no number and
  // doesn't count.
  const layer = shape({ paths: [path("a", undefined, "Nét 1"), path("b", undefined, "3"), path("c")] });
  expect(Shape.addPath(layer, square, { group: "root" })).toMatchObject({
    name: "Đường dẫn 4",
    closed: true,
  });
  expect(layer.data["paths"]).toHaveLength(4);
});

describe("properties", () => {
  test("are read and written where they are stored; the transform of the root comes with its first value", () => {
    const layer = shape({ groups: [group("A")], paths: [path("a"), path("b", "A")] });
    Anim.setStatic(layer, "shape:posX", 7);
    Anim.setStatic(layer, "shape:g:A:strokeWidth", 9);
    // A write to an unknown group must have no effect, and reading it below gives 0.
    Anim.setStatic(layer, "shape:g:?:scaleX", 9);
    const { tf, groups } = Shape.ensure(layer);
    // Setting posX alone creates the whole transform, with the defaults beside the 7.
    expect([tf, groups![0]!.stroke.width]).toEqual([{ ...Shape.TF_DEF, posX: 7 }, 9]);
    const read = ["scaleX", "g:?:scaleX", "nonsense", "trimEnd"].map((name) =>
      Anim.getStatic(layer, `shape:${name}`),
    );
    expect(read).toEqual([100, 0, 0, 100]);
  });

  test("have a row each, under their group's name", () => {
    const layer = shape({ groups: [group("A")], paths: [path("a"), path("b", "A")] });
    const rows = Anim.listProps(layer).filter(({ prop }) => /^(shape|mask):/.test(prop));
    // Index 5 is the last of the first six rows, the two path rows follow, and index 8 opens the
    // transform of the root group.
    expect(rows.slice(5, 9).map(({ label }) => label)).toEqual([
      "Trim › Độ lệch",
      "a › Đường dẫn",
      "b › Đường dẫn",
      "Hình 1 › Vị trí X",
    ]);
    expect(rows).toHaveLength(6 + 2 + 8 + 11);
    expect(
      rows.every(({ prop, label }) => prop.startsWith("mask") || Anim.propLabel(layer, prop) === label),
    ).toBe(true);
  });
});

describe("places", () => {
  const at = ([a, b, c, d, e, f]: Matrix, x: number, y: number) =>
    [a * x + c * y + e, b * x + d * y + f].map((v) => Math.round(v * 1e6) / 1e6 + 0);

  test("a group turns about its anchor, and what carries it goes before", () => {
    const layer = shape({ paths: [path("a")], tf: { ...Shape.TF_DEF, rot: 90, anchorX: 10 } });
    const matrix = () => Shape.groupMatrix(layer, Shape.groupList(layer)[0]!, 0);
    // The anchor (10, 0) lands on the origin. The point (20, 0) lies 10 to its right, and a turn
    // by 90 degrees takes it to (0, 10).
    expect([at(matrix(), 10, 0), at(matrix(), 20, 0)]).toEqual([
      [0, 0],
      [0, 10],
    ]);
    Shape.groupHook = () => [2, 0, 0, 2, 5, 0];
    // The hook's matrix applies after the group's own: (0, 10) doubles to (0, 20) and shifts to
    // (5, 20). The opposite order would give (5 - 5, 35).
    expect(at(matrix(), 20, 0)).toEqual([5, 20]);
    Shape.groupHook = vi.fn(() => {
      throw new Error("broken");
    });
    // If the hook throws, the group's own matrix still counts.
    expect(at(matrix(), 20, 0)).toEqual([0, 10]);
  });

  test.each([
    [
      { on: true, join: "round" },
      { w: 111, h: 61, cx: 50, cy: 25 },
    ],
    [
      { on: true, join: "miter" },
      { w: 126, h: 76, cx: 50, cy: 25 },
    ],
    [{ on: false }, { w: 102, h: 52, cx: 50, cy: 25 }],
  ])("the box with the stroke %s is %s", (stroke, box) => {
    // The path is 100 by 50. Without a stroke the box is 2 larger in both directions; the round
    // join adds 9 to that and the miter join 24, since its corners reach further.
    expect(Shape.bounds(shape({ paths: [path("a")], stroke: stroke as never }), 0)).toEqual(box);
  });

  test("a scaled group has a wider stroke; hidden groups and empty layers have no place", () => {
    const layer = shape({ paths: [path("a")], tf: { ...Shape.TF_DEF, scaleX: 200, scaleY: 200 } });
    // The path doubles to 200 by 100 and the stroke's share from 9 to 18, but the fixed 2 doesn't
    // grow: 200 + 18 + 2 = 220.
    expect(Shape.bounds(layer, 0)).toEqual({ w: 220, h: 120, cx: 100, cy: 50 });
    Shape.setGroupHidden(layer, "root", true);
    // With nothing to show, the box is one pixel at the origin and not zero in size.
    expect(Shape.bounds(layer, 0)).toEqual({ w: 1, h: 1, cx: 0, cy: 0 });
  });

  test("the stroke of a stretched group is drawn whole", () => {
    const stroke = { on: true, width: 8, join: "round" } as never;
    const layer = shape({ paths: [path("a")], stroke, tf: { ...Shape.TF_DEF, scaleX: 900, scaleY: 100 } });
    const { w, cx = 0, bleed = 0 } = Shape.bounds(layer, 0);
    const left = cx - w / 2 - bleed;
    // Half the stroke is 4, stretched nine times to 36, so the drawn area must begin left of -36.
    expect(left).toBeLessThan((-8 / 2) * 9);
  });

  test("an animated path moves the box", () => {
    const layer = shape({ paths: [path("a")], stroke: { on: false } as never });
    const move = (x: number): FlatPath => flat([{ x, y: 0, ix: 0, iy: 0, ox: 0, oy: 0 }]);
    Anim.setKey(layer, "mask:a:path", 0, move(0));
    Anim.setKey(layer, "mask:a:path", 2, move(100));
    // At second 1, halfway between the keys, the single point stands at 50.
    expect(Shape.bounds(layer, 1).cx).toBe(50);
  });
});

test.each([
  [{ width: 2.36 }, { width: 2.4 }],
  [{ width: 0 }, { width: 6 }],
  [{ width: 1000 }, { width: 500 }],
  [
    { fill: "#ABCDEF", stroke: "#abc" },
    { fill: "#abcdef", stroke: "#ffffff" },
  ],
  ["nonsense", { fillOn: true, fill: "#4f8cff", width: 6 }],
])("the style %s becomes %s", (given, expected) => expect(normStyle(given)).toMatchObject(expected));
