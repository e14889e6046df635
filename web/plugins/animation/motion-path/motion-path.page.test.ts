/*
 * Tests following, detaching, copying and pasting of paths on a real project, with the imports
 * above all registering the layers and plugins involved. Each test starts from an empty project,
 * builds a path with `way` and a moving layer with `runner`, and compares what `seen` reports at
 * several times. Expected places are thus composition pixels after parents and modifiers, not
 * stored values.
 */
import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../panels/viewer";
import "../../rig/skeleton";
import "../../shapes/masks";
import "../../shapes/shape-layer";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { commands } from "../../../core/registry";
import { rect } from "../../../model/path/bezier";
import { UI } from "../../../ui/api";
import { Motion, PROGRESS } from "../motion-path-api";

const { Project, Renderer, History, Anim } = App;
const toast = vi.fn();
// Messages of copying and pasting end in this stub instead of the real interface.
UI.toast = toast;

/** Adds a shape layer with one path. Returns the layer and a reference to the path. */
function way(path: number[], closed = false): { layer: Layer; src: { layerId: string; pathId: string } } {
  // Lasts from 0 to 10 s, so the path exists during the whole life of a `runner`, which is 1 to 5
  // s. The position [0, 0] lets the tests read path coordinates as composition coordinates.
  const layer = Project.addLayer("shape", { select: false, start: 0, dur: 10 });
  Object.assign(layer, { pos: [0, 0] });
  const { id } = App.Shape!.addPath(layer, path, { closed });
  return { layer, src: { layerId: layer.id, pathId: id } };
}
/**
 * A vertex takes six numbers. With the last four at zero, the sides are straight and their lengths
 * easy to reckon.
 */
const flat = (...points: [number, number][]) => points.flatMap(([x, y]) => [x, y, 0, 0, 0, 0]);
const runner = (fields: Partial<Layer> = {}): Layer =>
  Object.assign(Project.addLayer("solid", { select: false, start: 1, dur: 4 }), fields);

/** Returns the position of a layer in the composition, and its rotation. */
function seen(layer: Layer, t: number): number[] {
  const { x, y } = Renderer.anchorWorld(layer, t);
  // Adding 0 turns -0, which `Math.round` gives for small negative values, into 0. `toEqual` tells
  // the two apart.
  return [x, y, Renderer.layerState(layer, t).rot].map((value) => Math.round(value) + 0);
}

beforeEach(() => {
  Project.newProject();
  toast.mockClear();
});

test("a layer runs along the path from its start to its end, evenly by length", () => {
  const { src } = way(flat([100, 100], [100, 200], [400, 200]));
  const layer = runner();
  expect(Motion.attach([layer], src)).toBe(1);
  expect(layer.keys[PROGRESS]!.map(({ t, v }) => [t, v])).toEqual([
    [1, 0],
    [5, 100],
  ]);
  // With linear keys the 400 px (100 down, 300 across) take 4 s, so 100 px a second: the corner is
  // reached at 2 s and (200, 200) at 3 s.
  Anim.setInterp(layer.keys[PROGRESS]![0]!, "linear");
  Anim.setInterp(layer.keys[PROGRESS]![1]!, "linear");
  expect([1, 2, 3, 5].map((t) => seen(layer, t).slice(0, 2))).toEqual([
    [100, 100],
    [100, 200],
    [200, 200],
    [400, 200],
  ]);
  layer.motion!.orient = true;
  // At 1.5 s the layer is still on the leg that leads down, at 4 s on the one that leads right.
  expect([seen(layer, 1.5)[2], seen(layer, 4)[2]]).toEqual([90, 0]);
});

test("parents on both sides count, and the path's own animation", () => {
  const { layer: source, src } = way(flat([0, 0], [100, 0]));
  const [carrier, parent] = [runner({ pos: [50, 60], rotation: 90 }), runner({ scale: [200, -50] })];
  Project.setParent(source, carrier, false);
  const layer = runner();
  Project.setParent(layer, parent, false);
  // Without keys the progress is read from `motion.progress`, which the next line sets.
  Motion.attach([layer], src, { keyframes: false });
  Object.assign(layer.motion!, { progress: 50, orient: true });
  // The middle of the path, (50, 0), becomes (0, 50) by the carrier's rotation and (50, 110) by
  // its position. The layer's own scaled parent must not change this.
  expect(seen(layer, 2).slice(0, 2)).toEqual([50, 110]);
  Anim.setKey(source, `mask:${src.pathId}:path`, 0, flat([0, 0], [200, 0]));
  // The path is now 200 long, so its middle moves from 50 to 100 below the carrier.
  expect(seen(layer, 2).slice(0, 2)).toEqual([50, 160]);
  layer.motion!.offset = [10, 0];
  // The offset counts in the parent's space: 10 at a scale of 200 % shifts the layer by 20 px,
  // from 50 to 70.
  expect(seen(layer, 2)[0]).toBe(70);
});

test.each([
  { scale: [200, 200], rotation: 40 },
  { scale: [-50, 50], rotation: 15 },
])("a follower stays on its way when it gets a parent with %o", (look) => {
  const { src } = way(flat([0, 0], [100, 60], [300, 0]));
  const layer = runner({ rotation: 12 });
  Motion.attach([layer], src);
  Object.assign(layer.motion!, { orient: true, rotOffset: 30, offset: [10, -20] });
  const course = () =>
    [1, 2.2, 3, 4.5].map((t) =>
      Renderer.worldMatrix(layer, t).map((value) => Math.round(value * 1000) / 1000),
    );
  const before = course();
  App.state.time = 2;
  Project.setParent(layer, runner(look as Partial<Layer>));
  // Compares whole matrices, so that rotation and scale are covered as well as the place.
  expect(course()).toEqual(before);
  Project.setParent(layer, null);
  expect(course()).toEqual(before);
  // `App.state` is shared by the tests, so the time is set back by hand.
  App.state.time = 0;
});

// Without a loop the progress is clamped to the ends. With a loop only the part after the whole
// number counts: 1.5 gives 0.5, -0.25 gives 0.75, and exactly 100 % is the start again.
test.each([
  [150, false, 100],
  [150, true, 50],
  [100, true, 0],
  [-25, true, 75],
  [-25, false, 0],
])("progress %s %% with loop %s lies at %s", (progress, loop, expected) => {
  const { src } = way(flat([0, 0], [100, 0]));
  const layer = runner();
  Motion.attach([layer], src, { keyframes: false });
  Object.assign(layer.motion!, { progress, loop });
  expect(seen(layer, 2)[0]).toBe(expected);
});

test("layers that follow each other's masks come to an end; without its path a layer keeps its place", () => {
  const [a, b] = [runner({ pos: [10, 20] }), runner({ pos: [30, 40] })];
  const [own, other] = [a, b].map((layer) => App.Masks!.add(layer, rect(0, 0, 50, 50)));
  Motion.attach([a], { layerId: b.id, pathId: other!.id });
  Motion.attach([b], { layerId: a.id, pathId: own!.id });
  // Each layer needs the other's place first. The depth limit in the state modifier ends this
  // circle, and the result must still be finite numbers.
  expect(seen(a, 2).every(Number.isFinite)).toBe(true);
  App.Masks!.remove(b, other!.id);
  // Without the path `evalAt` returns null, and the modifier leaves the layer's own position
  // untouched.
  expect(seen(a, 2).slice(0, 2)).toEqual([10, 20]);
});

test("with a damaged record a layer still runs along its path", () => {
  const { src } = way(flat([100, 100], [100, 200]));
  const layer = runner();
  Motion.attach([layer], src);
  Object.assign(layer.motion!, { offset: true, rotOffset: "x", orient: true });
  // A second layer whose whole `motion` is a string must not stop the project from loading.
  runner({ motion: "x" as never });
  Project.loadJSON(JSON.parse(JSON.stringify(Project.toJSON())));
  // 90 is the bare direction of the path, so the unusable `rotOffset` adds nothing.
  expect(seen(App.getLayer(layer.id)!, 5)).toEqual([100, 200, 90]);
});

test("detaching takes keys and expression of the progress away, and one undo brings everything back", () => {
  const { src, layer: source } = way(flat([0, 0], [100, 0]));
  const layer = runner();
  // The only target is the path's own layer, which is left out.
  expect(Motion.attach([source], src)).toBe(0);
  Motion.attach([layer, source], src);
  layer.expr = { [PROGRESS]: { on: true, text: "50" } };
  expect(Motion.detach([layer, source])).toBe(1);
  expect([layer.motion, layer.keys[PROGRESS], layer.expr[PROGRESS]]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  History.undo();
  // Fetched again by its id, because the state after an undo is read from the project, not from
  // the object held before.
  const back = App.getLayer(layer.id)!;
  expect([back.motion?.on, back.keys[PROGRESS]?.length]).toEqual([true, 2]);
});

test("a layer stays on its way when it or its path is cut or goes into a composition of its own", () => {
  const { layer: source, src } = way(flat([0, 0], [400, 200]));
  const layer = runner();
  Motion.attach([layer], src);
  const before = [1.5, 3, 4.5].map((t) => seen(layer, t));
  const after = (one: Layer) => [1.5, 3, 4.5].map((t) => seen(one, t));
  // The cut at 2 s lies between the sampled times 1.5 and 3, so both pieces of the source have to
  // lead the layer.
  App.edit("Cắt", () => Project.split(source, 2));
  expect(after(layer)).toEqual(before);
  const host = App.edit("Gộp", () => Project.precompose([layer]))!;
  const nested = Project.getCompData(host.data.compId)!;
  const inside = Project.withComp(nested.comp.id, () =>
    [1.5, 3, 4.5].map((t) => seen(App.getLayer(layer.id)!, t - host.start)),
  );
  expect(inside).toEqual(before);
  History.undo();
  App.edit("Gộp", () => Project.precompose([App.getLayer(source.id)!]));
  // Now the path lies in another composition than its follower.
  expect(after(App.getLayer(layer.id)!)).toEqual(before);
});

test.each(["the layer", "the path and its skeleton"])(
  "a path on a bone still leads %s after pre-composing",
  (which) => {
    const { layer: source, src } = way(flat([0, 0], [400, 200]));
    const skeleton = App.Skeleton!.create("front")!;
    App.Skeleton!.attachRigid(source, skeleton, "shinL");
    // The skeleton moves the path itself, so a lost link to the bone would show as other places.
    Anim.setKey(skeleton, "pos", 1, [0, 0]);
    Anim.setKey(skeleton, "pos", 5, [80, 40]);
    // Starting at 0 makes times inside and outside the new composition equal, so `places` needs no
    // shift.
    const layer = runner({ start: 0, dur: 10 });
    Motion.attach([layer], src);
    const places = () => [1.5, 3, 4.5].map((t) => seen(App.getLayer(layer.id)!, t));
    const before = places();
    const isLayer = which === "the layer";
    const host = App.edit("Gộp", () => Project.precompose(isLayer ? [layer] : [source, skeleton]))!;
    expect(isLayer ? Project.withComp(host.data.compId!, places) : places()).toEqual(before);
  },
);

test("a copied path becomes keys on the same way, also after the path is gone; turns go on past a whole round", () => {
  const { layer: source, src } = way(rect(0, 0, 100, 100), true);
  App.setSelection([source.id]);
  expect(Motion.copyPath()).toBe(true);
  // Moved after copying: pasting has to use the path's present place, hence 500 below.
  source.pos = [500, 0];
  const parent = runner({ pos: [0, 300] });
  const layer = runner();
  Project.setParent(layer, parent, false);
  App.state.time = 1;
  // The outline is 400 px long, and one key per 8 px gives 50 steps, so 51 keys.
  expect(Motion.pastePath(layer, { orient: true })).toBe(51);
  expect([seen(layer, 1).slice(0, 2), seen(layer, 3).slice(0, 2)]).toEqual([
    [500, 0],
    [500, 0],
  ]);
  const turns = layer.keys.rotation!.map(({ v }) => v as number);
  // The direction after 180 degrees must go on to 270 rather than fall to -90. The small tolerance
  // allows for rounding.
  expect(turns.every((v, i) => !i || v >= turns[i - 1]! - 1e-6)).toBe(true);
  Project.removeLayers([source.id]);
  // The keys from the first paste begin at 1 s. This one extends their span to 6 s, which the
  // second paste takes over, now with the shape saved at copying.
  Anim.setKey(layer, "pos", 6, [0, 0]);
  expect(Motion.pastePath(layer)).toBe(51);
  expect([layer.keys.pos![0]!.t, layer.keys.pos!.at(-1)!.t, src.pathId.length > 0]).toEqual([1, 6, true]);
  App.state.time = 0;
});

test("a pasted path is run along evenly, whatever its length", () => {
  const { layer: source } = way(flat([0, 0], [600, 0]));
  App.setSelection([source.id]);
  Motion.copyPath();
  const layer = runner();
  App.state.time = 1;
  Motion.pastePath(layer);
  const steps = Array.from(
    { length: 60 },
    (_, i) => seen(layer, 1 + (i + 1) / 30)[0]! - seen(layer, 1 + i / 30)[0]!,
  );
  // 76 keys fall on the 60 frames of 2 s, so their times get rounded unevenly. The speed must
  // still be 600 / 60 = 10 px a frame.
  expect(new Set(steps)).toEqual(new Set([10]));
  App.state.time = 0;
});

test("the cut key takes the mask that was picked, and the layer when its mask is merely on offer", () => {
  const layer = runner();
  const mask = App.Masks!.add(layer, rect(0, 0, 50, 50));
  const cutsMask = () => Boolean(commands.get("path.cut")!.when!());
  App.setSelection([layer.id]);
  // The mask counts as active although nobody has picked it, and that alone must not let the cut
  // command take it.
  expect([App.Masks!.getActive(layer), cutsMask()]).toEqual([mask, false]);
  App.Masks!.setActive(layer.id, mask.id);
  expect(cutsMask()).toBe(true);
  App.setSelection([layer.id, runner().id]);
  expect(cutsMask()).toBe(false);
});
