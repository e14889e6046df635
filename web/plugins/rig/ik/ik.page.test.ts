import "../../../model";
import "../../../engine";
import "../../../layers";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { pointAt } from "../../../core/geometry";
import type { Layer } from "../../../core/records";
import { pieceAt } from "../../../model/pieces";
import { replaceLayers } from "../../../model/project/carriers";
import { UI } from "../../../ui/api";
import { IK } from "../ik-api";

UI.toast = vi.fn();
const { Anim, Project, Renderer, History, Tracks } = App;

function add(fields: Partial<Layer>): Layer {
  const layer = Object.assign(Project.makeBase(fields.type ?? "null"), fields);
  Project.ensureRt(layer);
  App.project.layers.push(layer);
  return layer;
}

/** Adds an arm: a shoulder at (100, 100), a slightly bent elbow, and a hand at the end. */
function arm(upper: Partial<Layer> = {}) {
  const a = add({ pos: [100, 100], rotation: 10, ...upper });
  const b = add({ pos: [50, 0], rotation: 20, parent: a.id });
  const c = add({ pos: [40, 0], parent: b.id });
  return { a, b, c };
}

const hand = (c: Layer, t = 0) => Renderer.anchorWorld(c, t);
const near = (p: { x: number; y: number }, x: number, y: number) =>
  expect(Math.hypot(p.x - x, p.y - y)).toBeLessThan(0.01);

beforeEach(() => {
  App.state.time = 0;
  Project.newProject();
});

test.each<[string, Partial<Layer>]>([
  ["as it is", {}],
  ["mirrored and scaled", { flipH: true, scale: [80, 80] }],
  ["squeezed to the other side", { scale: [100, -100] }],
  ["on a drawing that has grown", { childShift: [15, -10] }],
])("an arm %s reaches its target without writing keys", (_, upper) => {
  const { a, b, c } = arm({ ...upper, rotation: 10 });
  const before = hand(c);
  const { target } = IK.create({ layers: [c] })!;
  near(hand(c), before.x, before.y);
  const goal = [130, 140] as const;
  target.pos = [...goal];
  near(hand(c), ...goal);
  expect([a.rotation, b.rotation, Anim.sorted(a, "rotation"), Anim.sorted(b, "rotation")]).toEqual([
    10,
    20,
    [],
    [],
  ]);

  IK.bake(b);
  IK.setOn(b, false);
  near(hand(c), ...goal);
  expect(Anim.sorted(a, "rotation")).toHaveLength(1);
});

test("a chain in a nested composition bends there, at that composition's time", () => {
  const { c } = arm();
  const { target } = IK.create({ layers: [c] })!;
  Anim.setKey(target, "pos", 1, [120, 150]);
  const { comp, layers } = App.project;
  Project.openComp(Project.createComp({ name: "Ngoài" }));
  Renderer.within({ cur: { comp, layers } }, () => near(hand(c, 1), 120, 150));
});

test.each([false, true])(
  "an arm cut onto new rows (%s) reaches on both sides, also without its first part",
  (newRow) => {
    const { a, b, c } = arm();
    App.edit("Nối", () => {
      Tracks.normalize();
      Tracks.setRowParent(b.row!, a, false);
      Tracks.setRowParent(c.row!, b, false);
    });
    IK.create({ layers: [c] })!.target.pos = [130, 140];
    for (const part of [b, a, c]) App.edit("Cắt", () => Project.split(part, 2, { newRow }));
    const later = App.project.layers.find((layer) => layer.pieceOf === c.pieceOf && layer !== c)!;
    near(hand(c, 1), 130, 140);
    near(hand(later, 3), 130, 140);
    App.edit("Xóa", () => Project.removeLayers([a.id, b.id, c.id]));
    near(hand(later, 3), 130, 140);
  },
);

test.each(["a", "b", "c", "abc"])(
  "an arm that was cut before (%s) gets, changes and loses inverse kinematics on both sides of the cut",
  (cut) => {
    const parts = arm();
    for (const [name, part] of Object.entries(parts))
      if (cut.includes(name)) App.edit("Cắt", () => Project.split(part, 2));
    const hands = () => [1, 3].map((t) => hand(pieceAt(parts.c, t), t));
    for (const t of [1, 3]) {
      App.state.time = t;
      const free = hands();
      const { target } = IK.create({ layers: Object.values(parts) })!;
      expect([target.start, target.dur]).toEqual([0, 5]);
      target.pos = [130, 140];
      for (const place of hands()) near(place, 130, 140);
      IK.setOn(parts.b, false);
      expect(hands()).toEqual(free);
      IK.setOn(parts.b, true);
      IK.bake(parts.b);
      IK.remove(parts.b);
      near(hands()[t === 1 ? 0 : 1]!, 130, 140);
    }
  },
);

test("an upper arm is bent only while that piece of its cut forearm is shown which has inverse kinematics", () => {
  const { a, b, c } = arm();
  const later = App.edit("Cắt", () => Project.split(b, 2))!;
  c.parent = later.id;
  const places = () => [1, 3].map((t) => Renderer.worldMatrix(a, t));
  const [unbent] = places();
  IK.create({ layers: [a, later] })!.target.pos = [130, 140];
  // In projects of earlier versions, only some of the pieces have it.
  delete b.ik;
  for (const id of [b.id, later.id]) {
    a.ikLower = id;
    const before = places();
    expect(before[0]).toEqual(unbent);
    expect(before[1]).not.toEqual(unbent);
    App.edit("Đổi tên", () => Object.assign(c, { name: `Tay ${id}` }));
    expect(places()).toEqual(before);
  }
});

test("a target that hangs on its own hand, or is gone, leaves the keyed pose without running in circles", () => {
  const { b, c } = arm();
  const { x, y } = hand(c);
  const { target } = IK.create({ layers: [c] })!;
  target.parent = c.id;
  expect(Number.isFinite(hand(c).x)).toBe(true);
  Project.removeLayers([target.id]);
  near(hand(c), x, y);
  expect([IK.solve(b), IK.redirect(c)]).toEqual([null, c]);
});

test("dragging hand or forearm means the target, while the chain is on and the target free", () => {
  const { a, b, c } = arm();
  const { target } = IK.create({ layers: [a, b, c] })!;
  expect([a, b, c].map(IK.redirect)).toEqual([a, target, target]);
  target.locked = true;
  expect(IK.redirect(c)).toBe(c);
  const steps = History.undoStack.length;
  expect([IK.create({ layers: [c] }), IK.create({ layers: [a] })]).toEqual([null, null]);
  expect(History.undoStack).toHaveLength(steps);
});

/** Returns where the upper arm and the forearm are, whichever composition contains them. */
const pose = (...ids: string[]) =>
  ids.map((id) => {
    const layer = App.findLayer(id)!;
    const cur = Project.getCompData(Project.compIdOf(layer));
    return Renderer.within({ cur }, () => Renderer.worldMatrix(layer, 1)).map((value) => value.toFixed(3));
  });

test.each<[string, (arm: { a: Layer; b: Layer; c: Layer; target: Layer }) => Layer[] | null]>([
  ["its hand", ({ c }) => [c]],
  ["its forearm", ({ b }) => [b]],
  [
    "its forearm, while another piece of the upper arm is shown",
    ({ a, b }) => {
      App.edit("Cắt", () => Project.split(a, 2));
      App.state.time = 3;
      return [b];
    },
  ],
  ["all but the invisible target", ({ a, b, c }) => [a, b, c]],
  ["its target", ({ target }) => [target]],
  ["nothing: its hand is deleted", () => null],
])("an arm keeps its pose when this part is pre-composed: %s", (_, parts) => {
  const { a, b, c } = arm();
  const { target } = IK.create({ layers: [c] })!;
  Anim.setKey(target, "pos", 0, [130, 140]);
  Anim.setKey(target, "pos", 2, [90, 160]);
  const before = pose(a.id, b.id);
  const chosen = parts({ a, b, c, target });
  App.edit("Đổi", () => void (chosen ? Project.precompose(chosen) : Project.removeLayers([c.id])));
  expect(pose(a.id, b.id)).toEqual(before);
  History.undo();
  expect(pose(a.id, b.id)).toEqual(before);
});

test.each([0, 3])(
  "an arm with a cut forearm keeps its pose when its hand is replaced and deleted at %s s",
  (t) => {
    const { a, b, c } = arm();
    IK.create({ layers: [c] })!.target.pos = [130, 140];
    const later = App.edit("Cắt", () => Project.split(b, 2)!);
    App.state.time = t;
    const tips = () => [1, 3].map((time) => pointAt(Renderer.worldMatrix(time < 2 ? b : later, time), 40, 0));
    const make = () => {
      Project.removeLayers([c.id]);
      return Project.addLayer("null", { start: 0, dur: 10 });
    };
    const fist = App.edit("Thay", () => replaceLayers([c], make, t));
    for (const tip of tips()) near(tip, 130, 140);
    near(hand(fist, 1), 130, 140);
    expect(IK.chainOf(b, 1)).toMatchObject({ a, c: fist });
    App.edit("Xóa", () => Project.removeLayers([fist.id]));
    for (const tip of tips()) near(tip, 130, 140);
  },
);
