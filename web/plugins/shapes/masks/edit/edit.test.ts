import { expect, test } from "vitest";
import { corner, ellipse, flat, rect, verts } from "../../../../model/path/bezier";
import { hitPath } from "./hit";
import { draggedPath } from "./pull";

const square = rect(0, 0, 100, 100);
const smooth = flat([{ x: 0, y: 0, ix: -20, iy: 0, ox: 10, oy: 0 }, corner(100, 0)]);

test.each<[string, number[], boolean, number[], [number, number], object | null]>([
  ["a vertex", square, true, [], [104, 4], { type: "vert", i: 1 }],
  [
    "the lower of two vertices",
    flat([corner(0, 0), corner(5, 0)]),
    false,
    [],
    [4, 0],
    { type: "vert", i: 0 },
  ],
  ["a handle before a vertex", smooth, false, [0], [6, 0], { type: "out", i: 0 }],
  ["no handle of a vertex that is not selected", smooth, false, [], [-20, 0], null],
  ["a long segment between any two points", square, true, [], [43, 3], { type: "seg", i: 0 }],
  ["the closing segment", square, true, [], [0, 50], { type: "seg", i: 3, u: 0.5 }],
  ["no closing segment of an open path", square, false, [], [0, 50], null],
  ["nothing 7 pixels away", square, true, [], [50, 7], null],
])("the pointer finds %s", (_, path, closed, sel, [x, y], hit) => {
  const found = hitPath(path, closed, sel, x, y);
  if (hit) expect(found).toMatchObject(hit);
  else expect(found).toBeNull();
});

const places = (path: number[]) => verts(path).map(({ x, y }) => [x, y]);

test.each<[string, "vert" | "seg", number, number[], number[]]>([
  ["every selected vertex", "vert", 1, [1, 2], [1, 2]],
  ["a vertex outside the selection alone", "vert", 0, [1, 2], [0]],
  ["both ends of the last segment", "seg", 3, [1], [3, 0]],
])("a drag moves %s", (_, type, i, sel, moved) => {
  const expected = places(square).map(([x, y], k) => (moved.includes(k) ? [x! + 5, y! - 3] : [x, y]));
  expect(places(draggedPath(square, { type, i, u: 0 }, sel, 5, -3, false))).toEqual(expected);
});

test.each([
  ["the other one swings along with its own length", smooth, false, [0, -20, 0, 10]],
  ["with Shift both are as long", smooth, true, [0, -10, 0, 10]],
  ["a corner's other handle stays", flat([{ ...corner(0, 0), ox: 10 }, corner(9, 9)]), false, [0, 0, 0, 10]],
  [
    "with Shift a corner becomes smooth",
    flat([{ ...corner(0, 0), ox: 10 }, corner(9, 9)]),
    true,
    [0, -10, 0, 10],
  ],
])("pulling a handle: %s", (_, path, mirror, handles) => {
  const result = draggedPath(path, { type: "out", i: 0, u: 0 }, [0], -10, 10, mirror);
  expect(result.slice(2, 6).map((v) => v + 0)).toEqual(handles);
});

test("a handle pulled onto its vertex leaves none behind", () => {
  const [top] = verts(ellipse(0, 0, 10, 10));
  const result = draggedPath(
    ellipse(0, 0, 10, 10),
    { type: "out", i: 0, u: 0 },
    [0],
    -top!.ox,
    -top!.oy,
    false,
  );
  expect(result.slice(2, 6).map((v) => v + 0)).toEqual([0, 0, 0, 0]);
});
