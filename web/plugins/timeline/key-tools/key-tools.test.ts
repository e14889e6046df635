import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import type { Interpolation } from "../../../model/layer";
import { Project } from "../../../model/project/api";
import { clip } from "../../../model/test-kit";
import { pickKeys } from "../../../shell/commands/targets";
import { KeyTools } from "../key-tools-api";
import { edits, same } from "./edits";
import { search } from "./search";

Object.assign(KeyTools, edits, search);
App.Renderer.request = vi.fn();
App.Engine.pause = vi.fn();
App.Engine.seek = (t) => void (App.state.time = t);

beforeEach(() => Project.newProject());

function keyed(prop: string, keys: [t: number, v: number, mode?: Interpolation][], layer = clip()): Layer {
  for (const [t, v, mode = "linear"] of keys) Anim.setInterp(Anim.setKey(layer, prop, t, v), mode);
  return layer;
}
const keysOf = (layer: Layer) => layer.keys.opacity!.map((key) => [key.t, key.v, Anim.interpOf(key)]);

test("reversed keyframes play the same way backwards", () => {
  const layer = keyed("opacity", [
    [0, 0, "easeIn"],
    [1, 10, "linear"],
    [3, 30, "ease"],
  ]);
  const ids = layer.keys.opacity!.map(({ id }) => id);
  pickKeys(ids);
  const at = (t: number) => Anim.valueRaw(layer, "opacity", t) as number;
  const before = [0, 0.5, 1.5, 2.7, 3].map(at);
  expect(edits.reverse()).toBe(1);
  expect(keysOf(layer)).toEqual([
    [0, 30, "linear"],
    [2, 10, "easeOut"],
    [3, 0, "ease"],
  ]);
  expect(layer.keys.opacity!.map(({ id }) => id)).toEqual(ids);
  for (const [i, t] of [3, 2.5, 1.5, 0.3, 0].entries()) expect(at(t)).toBeCloseTo(before[i]!, 9);
});

test("keyframes that are not selected stay, and the order by time is kept", () => {
  const layer = keyed("opacity", [
    [0, 0],
    [0.5, 5],
    [1, 10],
    [2, 20],
  ]);
  pickKeys([0, 1, 3].map((i) => layer.keys.opacity![i]!.id));
  edits.reverse();
  expect(keysOf(layer).map(([t, v]) => [t, v])).toEqual([
    [0, 20],
    [1, 10],
    [1.5, 5],
    [2, 0],
  ]);
});

test("jumps pass over keyframes within half a frame and stay at the last one", () => {
  keyed("opacity", [[1, 0]]);
  keyed("opacity", [[1.1, 0]]);
  const shown = keyed("rotation", [[4, 0]]);
  App.state.time = 1;
  expect([search.jump(1), App.state.time]).toEqual([1.1, 1.1]);
  expect([search.jump(-1), search.jump(1), search.jump(1)]).toEqual([1, 1.1, 4]);
  expect(search.jump(1)).toBeNull();
  App.setSelection([shown.id]);
  expect([search.jump(-1), App.state.time]).toEqual([null, 4]);
});

test.each<[PropValue, PropValue, boolean]>([
  [100, 100.005, true],
  [0.5, 0.5002, false],
  [[1, 2], [1, 2.00001], true],
  [[1, 2], [1, 2, 3], false],
  [[1], 1, false],
])("%j and %j are the same: %s", (a, b, expected) => expect(same(a, b)).toBe(expected));

test("keyframes are found by side and by value, and their clips unfold", () => {
  const a = keyed("opacity", [
    [0, 5],
    [1, 7],
    [2, 5],
  ]);
  const b = keyed("opacity", [[2, 5]], keyed("rotation", [[3, 5]]));
  App.state.time = 1;
  expect(search.selectSide(-1)).toEqual([a.keys.opacity![0]!.id]);
  expect([a.expanded, b.expanded]).toEqual([true, false]);
  expect(search.selectSame()).toEqual(
    [a.keys.opacity![0], a.keys.opacity![2], b.keys.opacity![0]].map((key) => key!.id),
  );
  expect(search.selectSide(1)).toHaveLength(3);
});

test("a keyframe at the playhead holds what is seen there, on every selected clip, as one step", () => {
  const layers = [
    keyed("opacity", [
      [0, 0],
      [2, 20],
    ]),
    clip({ opacity: 40 }),
  ];
  App.setSelection(layers.map(({ id }) => id));
  App.state.time = 1;
  expect(edits.keyNow(["opacity"], "Keyframe Độ mờ")).toBe(2);
  expect(layers.map((layer) => Anim.keyAt(layer, "opacity", 1)?.v)).toEqual([10, 40]);
  expect(App.History.undoStack.map(({ label }) => label)).toEqual(["Keyframe Độ mờ"]);
});

test("a reversed keyframe that lands on another one replaces it", () => {
  const layer = keyed("opacity", [
    [0, 0],
    [1, 10],
    [2, 20],
    [3, 30],
  ]);
  pickKeys([0, 1, 3].map((i) => layer.keys.opacity![i]!.id));
  edits.reverse();
  expect(keysOf(layer).map(([t, v]) => [t, v])).toEqual([
    [0, 30],
    [2, 10],
    [3, 0],
  ]);
});
