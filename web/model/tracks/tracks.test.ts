import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { Project } from "../project/api";
import { clip, order } from "../test-kit";
import { Tracks } from "./api";

beforeEach(() => Project.newProject());
afterEach(() => vi.restoreAllMocks());

type Spec = [name: string, row: string, start?: number, dur?: number, type?: string];

function clips(...specs: Spec[]): Layer[] {
  return specs.map(([name, row, start = 0, dur = 1, type = "text"]) => clip({ name, row, start, dur, type }));
}

test.each<[string, Spec[], string]>([
  [
    "touching clips and tiny overlaps share a row",
    [
      ["a", "R1", 0, 4],
      ["b", "R1", 4, 4],
      ["c", "R1", 7.99995],
    ],
    "a:R1 b:R1 c:R1",
  ],
  [
    "each overlapping clip gets its own row above",
    [
      ["0", "R1", 0, 5],
      ["1", "R1", 1, 5],
      ["2", "R1", 2, 5],
    ],
    "1:R2 2:R3 0:R1",
  ],
  [
    "pictures and drawings share a row, others leave it",
    [
      ["i", "R1", 0, 1, "image"],
      ["d", "R1", 1, 1, "drawing"],
      ["v", "R1", 2, 1, "video"],
      ["w", "R1", 3, 1, "video"],
    ],
    "i:R1 d:R1 v:R2 w:R3",
  ],
  [
    "clips of a row stand together by time",
    [
      ["b", "R1", 2],
      ["x", "R2"],
      ["a", "R1"],
    ],
    "a:R1 b:R1 x:R2",
  ],
  [
    "clips without a row get one",
    [
      ["a", ""],
      ["b", "R7"],
      ["c", ""],
    ],
    "a:R8 b:R7 c:R9",
  ],
])("%s", (_, specs, result) => {
  clips(...specs);
  expect(Tracks.normalize()).toBe(
    !specs.every(([name, row], i) => result.split(" ")[i] === `${name}:${row}`),
  );
  expect(order()).toBe(result);
  const text = JSON.stringify([App.project.comp, App.project.layers]);
  expect(Tracks.normalize()).toBe(false);
  expect(JSON.stringify([App.project.comp, App.project.layers])).toBe(text);
});

test("the rules write nothing into a new project, and the soft ones leave stacking and rows", () => {
  const text = JSON.stringify(App.project.comp);
  Tracks.normalize();
  expect(JSON.stringify(App.project.comp)).toBe(text);
  clips(["a", "R1", 0, 5], ["x", "R2"], ["v", "R1", 1, 5, "video"]);
  Tracks.normalize(undefined, undefined, { soft: true });
  expect(order()).toBe("a:R1 x:R2 v:R1");
});

test("more overlaps than one pass takes are finished by the next", () => {
  clips(...[...Array(502)].map((_, i): Spec => [`${i}`, "R1", i / 1000, 5]));
  Tracks.normalize();
  expect(Tracks.rows()).toHaveLength(501);
  Tracks.normalize();
  expect(Tracks.rows()).toHaveLength(502);
});

test("a clip that joins a lower row brings it up; settings of empty rows go", () => {
  const [x] = clips(["X", "R5", 3], ["P", "R2"], ["A", "R1"]);
  Tracks.setRowName("R5", "Tên");
  Tracks.moveToRow([x!], "R1");
  expect([order(), App.project.comp.rows]).toEqual(["A:R1 X:R1 P:R2", undefined]);
});

test("rows move as blocks and new rows go above the named one", () => {
  const [a, , c] = clips(["a", "R1"], ["b", "R2"], ["c", "R3"], ["d", "R3", 2]);
  Tracks.normalize();
  Tracks.moveRowTo("R3", 0);
  Tracks.moveRowBy("R1", 9);
  expect(order()).toBe("c:R3 d:R3 b:R2 a:R1");
  expect(Tracks.moveToNewRow([a!, c!], "R2")).toBe("R4");
  expect(order()).toBe("d:R3 a:R5 c:R4 b:R2");
});

test.each([
  [-1, "a"],
  [1, "a"],
  [3, "a"],
  [6, "b"],
  [10, "b"],
])("at %s s the row stands for clip %s", (t, name) => {
  clips(["a", "R1", 0, 2], ["b", "R1", 5, 2]);
  expect([Tracks.activeClip("R1", t)?.name, Tracks.activeClip("R9", t)]).toEqual([name, null]);
});

test("room on a row", () => {
  const [, b] = clips(["a", "R1", 0, 2], ["b", "R1", 5, 2]);
  expect([
    Tracks.isFree("R1", 2, 3),
    Tracks.isFree("R1", 2, 3.1),
    Tracks.isFree("R1", 2, 9, [b!.id]),
  ]).toEqual([true, false, true]);
  expect(Tracks.gapAround("R1", 3, 4)).toEqual({ lo: 2, hi: 5 });
  expect(Tracks.gapAround("R1", 5, 7, [b!.id])).toEqual({ lo: 2, hi: Number.POSITIVE_INFINITY });
  const [own, video] = clips(["c", "R2", 3, 1], ["v", "R3", 3, 1, "video"]);
  expect([Tracks.canJoin([own!], "R1"), Tracks.canJoin([video!], "R1")]).toEqual([true, false]);
  b!.locked = true;
  expect(Tracks.canJoin([own!], "R1")).toBe(false);
});

test("a row shows its own name, the one its clips share, or its number", () => {
  clips(["A", "R1"], ["A", "R1", 1], ["x", "R2"], ["A", "R3"], ["B", "R3", 1]);
  const names = () => Tracks.rows().map(Tracks.rowName);
  expect(names()).toEqual(["A", "x", "Hàng 3"]);
  Tracks.setRowName("R3", "Nền");
  expect(names()[2]).toBe("Nền");
  Tracks.setRowName("R3", "");
  expect([names()[2], App.project.comp.rows]).toEqual(["Hàng 3", undefined]);
});

test("a clip is renamed only when it left a row where its name is used, and never after an undo", () => {
  const [, b, c] = clips(["Hình", "R1"], ["Hình 1", "R2"], ["Hình 1", "R2", 1]);
  Tracks.normalize();
  Tracks.moveToRow([c!], "R9");
  expect(App.project.layers.map((layer) => layer.name)).toEqual(["Hình", "Hình 1", "Hình 2"]);
  b!.name = "Hình";
  b!.row = "R8";
  App.emit("project:changed", { restored: true });
  Tracks.normalize();
  expect(b!.name).toBe("Hình");
});

test("a row matte reaches every clip of the row, hides its source and goes with it", () => {
  const [src, a, b] = clips(["m", "R1", 0, 9], ["a", "R2"], ["b", "R2", 4]);
  expect(Tracks.setRowMatte("R2", a!)).toBe(false);
  expect(Tracks.setRowMatte("R2", src!, { mode: "luma" })).toBe(true);
  const late = clips(["c", "R2", 6])[0]!;
  Tracks.normalize();
  expect([a, b, late].map((layer) => layer!.matte)).toEqual(Array(3).fill({ src: src!.id, mode: "luma" }));
  expect([src!.visible, Tracks.rowMatteAt(b!, 0)]).toEqual([false, src]);
  Project.removeLayers([src!.id]);
  Tracks.normalize();
  expect(App.project.comp.rows).toBeUndefined();
});

test("a row parent is given to the clips; loops are refused", () => {
  const asked: unknown[] = [];
  vi.spyOn(Project, "setParent").mockImplementation((child, parent, compensate) => {
    const link = Tracks.metaOf(child)?.parent;
    asked.push([child.name, parent?.name, compensate, App.state.time, link]);
    child.parent = parent?.id ?? null;
    return true;
  });
  const [p, q, a] = clips(["p", "R1", 0, 2], ["q", "R1", 4, 2], ["a", "R2", 0, 9], ["b", "R3"]);
  App.state.time = 5;
  expect(Tracks.setRowParent("R2", p!, false)).toBe(true);
  expect([a!.parent, Tracks.rowParentAt(a!, 1)]).toEqual([q!.id, p]);
  expect([Tracks.setRowParent("R1", a!), Tracks.setRowParent("R1", q!)]).toEqual([false, false]);
  asked.length = 0;
  const late = clips(["c", "R2", 10])[0]!;
  Tracks.normalize();
  // `setParent` measures the new clip at the clip's start time, before the row's stored parent applies to the clip.
  expect([asked, App.state.time, Tracks.metaOf(late)?.parent]).toEqual([
    [["c", "q", true, 10, undefined]],
    5,
    "R1",
  ]);
  Tracks.setRowParent("R2", null);
  expect([a!.parent, App.project.comp.rows]).toEqual([null, undefined]);
});

test("shy rows are hidden when all their clips are shy and hiding is on", () => {
  const [a, b] = clips(["a", "R1"], ["b", "R1", 1], ["c", "R2"]);
  a!.shy = true;
  App.project.comp.shyHide = true;
  expect(Tracks.hiddenRows()).toEqual([]);
  b!.shy = true;
  expect(Tracks.hiddenRows().map((row) => row.id)).toEqual(["R1"]);
});

test.each([
  ["", 0],
  ["#b53838", 1],
  ["#ff0000", 1],
  ["#ffffff", 4],
  ["#fff", 4],
  ["#0000ff", 8],
  ["#000000", 16],
])("colour %s has label %s", (hex, index) => expect(Tracks.labelIndex(hex)).toBe(index));
