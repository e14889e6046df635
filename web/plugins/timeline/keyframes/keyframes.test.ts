import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { clip, toast } from "../../../model/test-kit";
import { findKeys } from "../../../panels/timeline/keys/find";
import { pickKeys, removeSelectedKeys } from "../../../shell/commands/targets";
import "../../effects/distort/drawing";
import { layerGrades } from "../../effects/grade/layer";
import "../reveal";
import { copyKeys, duplicateKeys, pasteKeys } from "./clipboard";
import { keysIn, pickIds } from "./pick";

App.Renderer.request = vi.fn();
App.Engine.pause = vi.fn();
App.UI.toast = toast;
Object.assign(App.Color!, layerGrades);

beforeEach(() => {
  Project.newProject();
  toast.mockClear();
});

function keyed(prop: string, keys: [t: number, v: PropValue][]): Layer {
  const layer = clip();
  for (const [t, v] of keys) Anim.setInterp(Anim.setKey(layer, prop, t, v), "easeIn");
  return layer;
}
const keysOf = (layer: Layer, prop = "opacity") =>
  (layer.keys[prop] ?? []).map(({ t, v }) => [Number(t.toFixed(4)), v]);
const select = (...layers: Layer[]) => {
  pickKeys(layers.flatMap(({ keys }) => Object.values(keys).flat()).map(({ id }) => id));
};

test("keyframes of one layer go to every selected layer, at the playhead and with their modes", () => {
  const a = keyed("opacity", [
    [5, 10],
    [6, 20],
  ]);
  const [b, c] = [clip(), clip()];
  select(a);
  copyKeys();
  App.state.time = 2;
  App.setSelection([b.id, c.id]);
  pasteKeys();
  const pasted = [
    [2, 10],
    [3, 20],
  ];
  expect([a, b, c].map((layer) => keysOf(layer))).toEqual([
    [
      [5, 10],
      [6, 20],
    ],
    pasted,
    pasted,
  ]);
  expect([a, b, c].map(({ expanded }) => expanded)).toEqual([false, true, true]);
  expect(b.keys.opacity!.map(Anim.interpOf)).toEqual(["easeIn", "easeIn"]);
  expect(findKeys(App.state.selectedKeys).map(({ layer }) => layer.id)).toEqual([b.id, b.id, c.id, c.id]);
});

test("keyframes of another project go to the selection, and never to layers that only share an id", () => {
  const sources = [keyed("opacity", [[0, 10]]), keyed("opacity", [[0, 20]])];
  const paste = (from: Layer[], selected: (layers: Layer[]) => Layer[]) => {
    select(...from);
    copyKeys();
    Project.newProject();
    const strangers = [clip(), clip()];
    App.setSelection(selected(strangers).map(({ id }) => id));
    pasteKeys();
    return strangers.map((layer) => keysOf(layer).length);
  };
  const layers = App.project.layers;
  expect(paste(sources, () => [])).toEqual([0, 0]);
  expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("hãy chọn lớp đích"), "warn");
  App.project.layers = layers;
  expect(paste(sources.slice(1), ([first]) => [first!])).toEqual([1, 0]);
});

test("keyframes of several layers return to their own; one on the same frame is replaced and keeps its id", () => {
  const [a, b] = [keyed("opacity", [[5, 10]]), keyed("rotation", [[6, 20]])];
  const other = clip();
  select(a, b);
  copyKeys();
  const there = Anim.setKey(a, "opacity", 1.01, 99);
  there.fx = { id: "fx" };
  App.state.time = 1;
  App.setSelection([other.id]);
  pasteKeys();
  expect([keysOf(a), keysOf(b, "rotation"), keysOf(other)]).toEqual([
    [
      [1, 10],
      [5, 10],
    ],
    [
      [2, 20],
      [6, 20],
    ],
    [],
  ]);
  expect(App.state.selectedKeys).toContain(there.id);
  expect(there.fx, "it would go with the effect").toBeUndefined();
});

test.each<[string, PropValue]>([
  ["brightness", 40],
  ["distort", [0.1, 0, 0, 0, 0, 0, 0, 0]],
  ["rotation", 30],
])(
  "keyframes of %s that were cut come back, though the layer shows no such property without them",
  (prop, v) => {
    const layer = keyed(prop, [
      [1, v],
      [2, v],
    ]);
    const other = clip();
    layer.rt.show = { mode: "keyed", props: {} };
    select(layer);
    copyKeys();
    removeSelectedKeys("Cắt keyframe");
    expect(keysOf(layer, prop)).toEqual([]);
    App.setSelection([layer.id, other.id]);
    App.state.time = 3;
    pasteKeys();
    for (const one of [layer, other]) {
      expect(keysOf(one, prop)).toEqual([
        [3, v],
        [4, v],
      ]);
      expect(Anim.listProps(one).map((row) => row.prop)).toContain(prop);
    }
  },
);

test("what fits nowhere leaves no step, and says so", () => {
  select(keyed("volume", [[0, 10]]));
  copyKeys();
  App.setSelection([clip().id]);
  App.Tracks.normalize();
  App.History.clear();
  pasteKeys();
  expect(App.History.undoStack).toEqual([]);
  expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("Không có thuộc tính phù hợp"), "warn");
});

test("copies form the same group one frame later", () => {
  const layer = keyed("opacity", [
    [1, 10],
    [2, 20],
  ]);
  select(layer);
  duplicateKeys();
  expect(keysOf(layer)).toEqual([
    [1, 10],
    [2, 20],
    [2.0333, 10],
    [3.0333, 20],
  ]);
  expect(App.state.selectedKeys).toEqual(layer.keys.opacity!.slice(2).map(({ id }) => id));
});

test("a rectangle picks from one layer, with Shift from all, and reaches a little further than it shows", () => {
  const place = (id: string, layerId: string, x: number) => ({ id, layerId, x, y: 10 });
  const keys = [place("a", "A", 100), place("b", "B", 104), place("c", "B", 205), place("d", "B", 204)];
  const inside = keysIn(keys, { left: 104, right: 200, top: 14, bottom: 20 });
  const picked = (options: object) => pickIds(inside, { adds: false, base: [], ...options });
  expect(picked({})).toEqual(["a"]);
  expect(picked({ anchor: "B" })).toEqual(["b", "d"]);
  expect(picked({ anchor: "C" })).toEqual(["a"]);
  expect(picked({ adds: true, base: ["x", "b"] })).toEqual(["x", "b", "a", "d"]);
});
