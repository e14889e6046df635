import { UI } from "../ui/api";
import "../model";
import "../engine";
import ".";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../core/app";
import type { LayerState } from "../core/defs";
import type { Layer, Matrix } from "../core/records";
import { keepInPlace } from "../model/project/hanging";
import { leaveCarriers } from "../model/project/leaving";

const { Anim, Project, Renderer } = App;

/** Adds a layer below the existing ones of the open composition. */
function add(fields: Partial<Layer> = {}): Layer {
  const layer = Object.assign(Project.makeBase("null"), { pos: [0, 0] }, fields);
  Project.ensureRt(layer);
  App.project.layers.push(layer);
  return layer;
}

const square = (x: number, color: string, fields: Partial<Layer> = {}) =>
  add({ type: "solid", data: { color, w: 10, h: 10 }, pos: [x, 20], dur: 2, ...fields });

const world = (layer: Layer, t = App.state.time) => Renderer.worldMatrix(layer, t);
const placed = ({ pos, scale, rotation }: Layer) => [...pos, ...scale, rotation].map((v) => Math.round(v));

function expectSame(a: Matrix, b: Matrix): void {
  for (const [i, value] of a.entries()) expect(value).toBeCloseTo(b[i]!, 4);
}

beforeEach(() => {
  Object.assign(UI, { toast: vi.fn() });
  Project.newProject();
  Project.setComp({ width: 60, height: 40 });
});

test.each<[Partial<Layer>, number[]]>([
  [{ rotation: 90 }, [-200, 400, 100, 100, -90]],
  [{ scale: [200, 200] }, [-200, -100, 50, 50, 0]],
])("a layer that gets a parent with %o stays in place", (look, expected) => {
  const parent = add({ pos: [500, 300], ...look });
  const child = add({ pos: [100, 100] });
  expect(Project.setParent(child, parent)).toBe(true);
  expect(placed(child)).toEqual(expected);
  expect(Project.childrenOf(parent)).toEqual([child]);
  Project.setParent(child, null);
  expect(placed(child)).toEqual([100, 100, 100, 100, 0]);
});

test.each<Partial<Layer>>([
  {},
  { pos: [7, -5], rotation: 75, scale: [50, 50] },
  { pos: [50, 9], rotation: 20, scale: [-40, 40] },
])("a mirrored layer fits the frame under a parent with %o", (look) => {
  const parent = add(look);
  const child = square(3, "red", { parent: parent.id, anchor: [4, 2], flipH: true, rotation: 10 });
  Project.fit(child, "fit");
  const corners = Renderer.corners(child, 0).map(({ x, y }) => `${x.toFixed()},${Math.abs(y).toFixed()}`);
  expect(corners.sort()).toEqual(["10,0", "10,40", "50,0", "50,40"]);
});

test("nothing moves with any mirror, turn and anchor", () => {
  for (let i = 0; i < 64; i++) {
    const [flipH, flipV, left, down, turned] = [1, 2, 4, 8, 16].map((bit) => (i & bit) > 0) as boolean[];
    const even = i & 32 ? -50 : 50;
    const parent = add({ pos: [30, 40], rotation: 75, scale: [even, even], anchor: [3, 4], flipH: turned });
    const child = add({
      pos: [7, 9],
      rotation: turned ? 700 : -20,
      scale: [left ? -30 : 30, down ? -80 : 80],
      anchor: [5, 6],
      flipH,
      flipV,
    });
    const before = world(child);
    Project.setParent(child, parent);
    expectSame(world(child), before);
    expect(child.scale[0]! < 0).toBe(left);
    expect(Math.abs(child.rotation - (turned ? 700 : -20))).toBeLessThanOrEqual(180);
  }
});

test("only what changes is written, and no keyframe is added", () => {
  const parent = add({ pos: [5, 0] });
  const child = add({ rotation: 720 });
  Anim.setKey(child, "pos", 0, [1, 1]);
  Anim.setKey(child, "scale", 0, [100, 100]);
  App.state.time = 2;
  Project.setParent(child, parent);
  expect(child.rotation).toBe(720);
  expect(child.keys).toMatchObject({ pos: [{ t: 0, v: [-4, 1] }], scale: [{ v: [100, 100] }], rotation: [] });
  Project.setParent(child, null, false);
  expect([child.parent, Anim.valueRaw(child, "pos", 2)]).toEqual([null, [-4, 1]]);
});

test("loops and layers of other compositions are refused; a flat parent leaves the transform alone", () => {
  const [a, b, c] = [add(), add(), add({ pos: [8, 8] })];
  Project.setParent(b, a);
  Project.setParent(c, b);
  expect([Project.setParent(a, c), Project.setParent(a, a), a.parent]).toEqual([false, false, undefined]);
  const inner = Project.createComp();
  const stranger = Project.withComp(inner, add);
  expect([Project.canParent(a, stranger), Project.canParent(a, null)]).toEqual([false, true]);
  const flat = add({ scale: [0, 0] });
  Project.setParent(c, flat);
  expect([c.parent, c.pos]).toEqual([flat.id, [8, 8]]);
});

const TIMES = [0, 0.4, 1, 1.7, 2, 3];
const course = (layer: Layer) => TIMES.map((t) => world(layer, t));

function expectSameCourse(layer: Layer, before: readonly Matrix[]): void {
  for (const [i, matrix] of course(layer).entries()) expectSame(matrix, before[i]!);
}

/** Adds keyframes for several properties. No two keyframes have the same time. */
function animate(layer: Layer): void {
  const values = {
    pos: [
      [10, 20],
      [40, 5],
    ],
    rotation: [20, 400],
    scale: [
      [80, 120],
      [-30, 50],
    ],
  };
  for (const [i, [prop, [from, to]]] of Object.entries(values).entries()) {
    Anim.setKey(layer, prop, i / 5, from!);
    Anim.setInterp(Anim.setKey(layer, prop, 2 - i / 5, to!), "easeOut");
  }
}

describe("an animated layer goes on moving as before", () => {
  test.each<[string, Partial<Layer>]>([
    ["scaled and turned", { rotation: 75, scale: [50, 50], pos: [30, 40], anchor: [3, 4] }],
    ["mirrored", { rotation: 20, flipH: true }],
    ["turned upside down", { rotation: 20, scale: [200, -200] }],
  ])("when it gets and loses a parent that is %s", (_, look) => {
    const parent = add(look);
    const child = add({ anchor: [5, 6], flipV: true });
    animate(child);
    const before = course(child);
    App.state.time = 1;
    Project.setParent(child, parent);
    expectSameCourse(child, before);
    App.state.time = 3;
    Project.setParent(child, null);
    expectSameCourse(child, before);
  });

  test("when it is just about to pop in itself", () => {
    const child = add({ anchor: [5, 6] });
    Anim.setKey(child, "scale", 0, [0, 0]);
    Anim.setKey(child, "scale", 1, [100, 100]);
    const before = course(child);
    Project.setParent(child, add({ scale: [50, 50], rotation: 40, pos: [7, 8] }));
    expectSameCourse(child, before);
  });

  test("when its parent only comes into being: it counts from when there is one", () => {
    const parent = add({ pos: [100, 50] });
    Anim.setKey(parent, "scale", 0, [0, 0]);
    Anim.setKey(parent, "scale", 0.4, [100, 100]);
    const child = add({ pos: [10, 10] });
    const before = world(child, 1);
    Project.setParent(child, parent);
    expectSame(world(child, 1), before);
    expect(world(child, 0)[0]).toBe(0);
  });
});

test("a layer off a parent that has turned doesn't turn on to where changes are keyed by themselves", () => {
  const parent = add({ dur: 9 });
  Anim.setKey(parent, "rotation", 0, 0);
  Anim.setKey(parent, "rotation", 1, 700);
  const child = add({ dur: 9, parent: parent.id, pos: [10, 20] });
  const before = course(child);
  Object.assign(App.state, { time: 4, autoKey: true });
  leaveCarriers([child]);
  App.state.autoKey = false;
  const away = course(child).flatMap((matrix, i) =>
    matrix.map((value, k) => Math.abs(value - before[i]![k]!)),
  );
  expect(Math.max(...away)).toBeLessThan(0.2);
});

test("pre-composing one piece of a cut parent leaves its children on the other, and they don't move twice", () => {
  const [parent, other] = [0, 1].map(() => add({ dur: 2, row: "above", pieceOf: "cut" })) as [Layer, Layer];
  Object.assign(other, { start: 2 });
  for (const piece of [parent, other]) {
    Anim.setKey(piece, "pos", 0, [0, 0]);
    Anim.setKey(piece, "pos", 3, [60, 30]);
  }
  const child = add({ dur: 4, pos: [10, 20], row: "below" });
  App.Tracks.normalize();
  App.Tracks.setRowParent(child.row!, parent);
  const before = course(child);
  Project.precompose([parent]);
  expectSameCourse(child, before);
  expect(child.parent).toBe(other.id);
});

test("a clip that was cut behind its parent's movements stays when both part before them", () => {
  const parent = add({ dur: 9 });
  Anim.setKey(parent, "pos", 0, [0, 0]);
  Anim.setKey(parent, "pos", 1, [50, 30]);
  const [first, later] = [0, 1].map(() => add({ dur: 2, parent: parent.id, pieceOf: "cut" })) as [
    Layer,
    Layer,
  ];
  Object.assign(later, { start: 2, dur: 7 });
  const places = () =>
    [world(first, 0.5), world(first, 1.5), world(later, 2), world(later, 5)].map((m) => m.map(Math.round));
  const before = places();
  App.state.time = 0.2;
  leaveCarriers([first, later]);
  expect([places(), later.keys["pos"]]).toEqual([before, []]);
});

test("a layer off its parent keeps the poses that it had there where there is no room for every frame", () => {
  const parent = add({ dur: 60 });
  for (let t = 0; t <= 60; t += 10) Anim.setInterp(Anim.setKey(parent, "pos", t, [t * t, t % 20]), "easeOut");
  const child = add({ dur: 60, pos: [10, 20], parent: parent.id });
  const poses = () => [0, 10, 20, 30, 37.1, 40, 50].map((t) => world(child, t).map(Math.round));
  const before = poses();
  const settle = keepInPlace(child, 37.1, { maxFrames: 20 });
  child.parent = null;
  settle();
  expect(poses()).toEqual(before);
  expect(child.keys["pos"]!.length).toBeLessThan(30);
});

describe("a driven layer stays, however often it gets and loses a parent", () => {
  const expr = { pos: { on: true }, scale: { on: true } };
  const stayed = (fields: Partial<Layer>) => {
    const parent = add({ rotation: 30, scale: [-150, 150], pos: [9, 9] });
    const child = add({ pos: [10, 20], rotation: 15, ...fields });
    const [before, own] = [world(child), placed(child)];
    for (let i = 0; i < 3; i++) {
      Project.setParent(child, parent);
      expectSame(world(child), before);
      Project.setParent(child, null);
      expectSame(world(child), before);
    }
    expect(placed(child)).toEqual(own);
  };

  test("by a sound", () => {
    const loud = (layer: Layer, _: number, state: LayerState) => {
      if (layer.name !== "Miệng") return;
      state.scale[1] *= 1.7;
      state.pos[1] -= 40;
      state.rot += 12;
    };
    App.registerStateModifier(loud, { id: "loud", order: 1 });
    for (const rotation of [15, 10, -100]) stayed({ name: "Miệng", rotation });
    App.reg.stateModifiers.remove("loud");
  });

  test.each<[string, (value: number) => number]>([
    ["adds", (value) => value + 5],
    ["doubles", (value) => value * 2 + 1],
  ])("by an expression that %s", (_, change) => {
    Anim.exprEval = (_layer, _prop, _t, value) =>
      Array.isArray(value) ? value.map(change) : change(value as number);
    stayed({ expr });
    Anim.exprEval = undefined;
  });

  test("and gets no keyframes where only an expression moves it", () => {
    Anim.exprEval = (_layer, _prop, t, value) => (value as number[]).map((one) => one + 30 * t);
    const child = add({ pos: [10, 20], expr, parent: add({ scale: [50, 50], rotation: 30 }).id });
    delete child.expr!["scale"];
    App.state.time = 1;
    const before = world(child);
    leaveCarriers([child]);
    expectSame(world(child), before);
    Anim.exprEval = undefined;
    expect(Object.values(child.keys).flat()).toEqual([]);
  });

  test("or leaves its values alone where something else decides of them", () => {
    Anim.exprEval = () => [7, 8];
    const child = add({ pos: [10, 20], expr: { pos: { on: true } } });
    Project.setParent(child, add({ pos: [100, 0] }));
    Anim.exprEval = undefined;
    expect(child.pos).toEqual([-90, 20]);
  });
});

function picture(t: number): string {
  const canvas = Object.assign(document.createElement("canvas"), { width: 60, height: 40 });
  Renderer.render(canvas.getContext("2d")!, t);
  return canvas.toDataURL();
}

test("pre-composed layers show as before, and undo brings them back", () => {
  const times = [0.5, 2.5, 3.5, 4.5];
  const above = square(20, "#ff0000", { start: 0, dur: 5 });
  const parent = square(30, "#00ff00", { start: 2, rotation: 30 });
  const child = square(25, "#0000ff", { start: 3, parent: parent.id, pos: [4, 2] });
  const left = square(35, "#ffffff", { start: 0, dur: 5, parent: parent.id, pos: [-5, 1] });
  left.matte = { src: child.id, mode: "alphaInv" };
  Anim.setKey(parent, "pos", 2, [30, 20]);
  Anim.setKey(parent, "pos", 4, [40, 25]);
  App.state.time = 2.5;
  delete left.matte;
  App.Tracks.normalize();
  const before = times.map(picture);
  const place = world(left);
  const way = times.map((t) => world(left, t));
  left.matte = { src: child.id, mode: "alphaInv" };
  const document = Project.snapshot();

  const host = App.edit("Pre-compose", () => Project.precompose([child, parent]))!;
  expect([host.start, host.dur, host.name, App.state.selection]).toEqual([2, 3, "Pre-comp 2", [host.id]]);
  expect(App.project.layers.map(({ id }) => id)).toEqual([above.id, host.id, left.id]);
  const inner = Project.getCompData(host.data.compId!)!;
  expect(inner.layers.map(({ id, start }) => [id, start])).toEqual([
    [parent.id, 0],
    [child.id, 1],
  ]);
  expect([inner.comp.duration, left.parent, left.matte]).toEqual([3, null, undefined]);
  expectSame(world(left), place);
  expect(picture(2.5)).toBe(before[1]);
  // The remaining layer has lost its parent, but must go on moving as before.
  const away = times.flatMap((t, i) => world(left, t).map((value, k) => Math.abs(value - way[i]![k]!)));
  expect(Math.max(...away)).toBeLessThan(0.2);
  left.visible = false;
  const without = times.map(picture);
  App.History.undo();
  expect(Project.snapshot().equals(document)).toBe(true);
  App.getLayer(left.id)!.visible = false;
  expect(without).toEqual(times.map(picture));
});

test("a short clip keeps its length in a composition of half a second; nothing to move changes nothing", () => {
  const host = Project.precompose([square(20, "#ff0000", { start: 1, dur: 0.2 })], "Tên")!;
  expect(host).toMatchObject({ name: "Tên", start: 1, dur: expect.closeTo(0.2) });
  expect(Project.getCompData(host.data.compId)!.comp.duration).toBe(0.5);
  expect(Project.precompose([])).toBeNull();
  expect(App.project.comps.size).toBe(2);
});

test("rows that are pre-composed keep their names and their links to each other", () => {
  const rows = { R1: { name: "Tay", parent: "R2" }, R2: { name: "Thân" }, R3: { name: "Nền", parent: "R2" } };
  App.project.comp.rows = App.util.clone(rows);
  const [hand, body, back] = ["R1", "R2", "R3"].map((row) => add({ row, name: row }));
  App.Tracks.normalize();
  const host = Project.precompose([hand!, body!])!;
  const inner = Project.getCompData(host.data.compId)!;
  expect(inner.comp.rows).toEqual({ R1: rows.R1, R2: rows.R2 });
  expect([hand!.parent, back!.parent, App.project.comp.rows]).toEqual([
    body!.id,
    null,
    { R3: { name: "Nền" } },
  ]);
});

test("what comes back into a cut scene stays in place, although its parent was deleted there", () => {
  const compId = Project.createComp({ name: "Cảnh" });
  const [child] = Project.withComp(compId, () => {
    const parent = add({ pos: [30, 10], rotation: 90, dur: 10 });
    return [add({ pos: [5, 0], start: 5, dur: 5, parent: parent.id }), add({ dur: 10 })];
  });
  const scene = add({ type: "comp", data: { compId }, dur: 10 });
  const before = Project.withComp(compId, () => world(child!, 5));
  const second = App.edit("Chia", () => Project.split(scene, 4))!;
  App.edit("Xóa", () => Project.withComp(compId, () => Project.removeLayers([App.project.layers[0]!.id])));
  App.edit("Kéo", () => {
    Object.assign(second, { start: 7, srcOffset: 7, dur: 3 });
    scene.dur = 7;
  });
  const back = Project.getCompData(compId)!.layers.find(({ start }) => start === 5)!;
  expect(back.parent).toBeNull();
  Project.withComp(compId, () => expectSame(world(back, 5), before));
});
