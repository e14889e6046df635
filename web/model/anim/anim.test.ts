/*
 * Checks how properties get their values over time: from the layer itself, from keyframes, from
 * registered accessors and from expressions. It also covers the commands that add or remove keys
 * for selected layers, and the moving of keys to another frame rate. The project is new for each
 * test, but `App.state` and `Anim` are shared, so tests that change playback, automatic keys or
 * expressions set them back themselves.
 */
import { beforeEach, expect, test } from "vitest";
import { App } from "../../core/app";
import type { Keyframe, Layer, PropValue } from "../../core/records";
import type { Interpolation } from "../layer";
import { Project } from "../project/api";
import { clip } from "../test-kit";
import { Anim } from "./api";
import { putOnFrames } from "./moving";

beforeEach(() => Project.newProject());

/**
 * The index of a value is also its time in seconds, so `[0, 100]` means 0 at 0 s and 100 at 1 s.
 */
function keyed(prop: string, values: PropValue[], mode: Interpolation): Layer {
  const layer = clip();
  for (const [t, v] of values.entries()) Anim.setInterp(Anim.setKey(layer, prop, t, v), mode);
  return layer;
}

// `easeIn` follows t², so 0.5 gives 25, and `easeOut` is its mirror image. `ease` follows 3t² -
// 2t³: at 0.25 that is 0.1875 - 0.03125 = 0.15625. Before the first key and after the last, the
// value of that key holds.
test.each<[Interpolation, number, number]>([
  ["linear", 0.5, 50],
  ["easeIn", 0.5, 25],
  ["ease", 0.5, 50],
  ["ease", 0.25, 15.625],
  ["easeOut", 0.5, 75],
  ["hold", 0.99, 0],
  ["hold", 1, 100],
  ["linear", -1, 0],
  ["linear", 9, 100],
])("0 to 100 with %s is at %s s %s", (mode, t, value) => {
  expect(Anim.value(keyed("opacity", [0, 100], mode), "opacity", t)).toBe(value);
});

test("at the time of a key its own segment begins; lists of other lengths hold the left value", () => {
  expect(Anim.value(keyed("rotation", [0, 50, 100], "hold"), "rotation", 1)).toBe(50);
  const path = keyed(
    "mask:1:path",
    [
      [1, 2, 3, 4],
      [5, 6],
    ],
    "linear",
  );
  expect(Anim.value(path, "mask:1:path", 0.9)).toEqual([1, 2, 3, 4]);
  expect(Anim.value(path, "mask:1:path", 1)).toEqual([5, 6]);
  // Lists of equal length are blended number by number.
  expect(
    Anim.value(
      keyed(
        "pos",
        [
          [0, 0],
          [10, 20],
        ],
        "linear",
      ),
      "pos",
      0.5,
    ),
  ).toEqual([5, 10]);
});

test("a key within half a frame is updated, one further away is new; keys put out of order still count", () => {
  const layer = clip();
  const first = Anim.setKey(layer, "rotation", 1, 10);
  // A frame lasts 1/30 s here. The key 0.4 frames away takes over the value 20, while 0.6 frames
  // away a second key is made.
  expect(Anim.setKey(layer, "rotation", 1 + 0.4 / 30, 20)).toBe(first);
  expect(Anim.setKey(layer, "rotation", 1 + 0.6 / 30, 30)).not.toBe(first);
  // Now the first key in the list is the last in time. At 5 s its 20 must win, not the 30 that
  // stands last in the list.
  first.t = 3;
  expect(Anim.value(layer, "rotation", 5)).toBe(20);
});

test("a key set while the film plays stands on a frame", () => {
  const layer = clip();
  Object.assign(App.state, { playing: true, time: 1.01 });
  Anim.setKey(layer, "rotation", 1.01, 5);
  Object.assign(App.state, { playing: false, time: 0 });
  // At 30 frames a second, 1.01 s is frame 30.3, which is rounded to frame 30, at 1 s.
  expect(layer.keys.rotation!.map(({ t }) => t)).toEqual([1]);
});

test("values are copies", () => {
  const given = [1, 2];
  const layer = clip();
  Anim.setKey(layer, "pos", 0, given);
  // Changes the list after it was handed in, and below also the one that was handed out; neither
  // may reach the stored key.
  given[0] = 9;
  (Anim.value(layer, "pos", 0) as number[])[1] = 9;
  expect(Anim.value(layer, "pos", 0)).toEqual([1, 2]);
});

test("a value is keyed only where there are keys or keys are made automatically", () => {
  const layer = clip();
  Anim.setValue(layer, "opacity", 40);
  expect([layer.opacity, Anim.hasKeys(layer, "opacity")]).toEqual([40, false]);
  App.state.autoKey = true;
  Anim.setValue(layer, "opacity", 60, 2);
  App.state.autoKey = false;
  // Automatic keys are off again, but the property already has a key, so this makes another one.
  // At 3 s the value is halfway between 60 and 80, and the layer's own 40 remains untouched.
  Anim.setValue(layer, "opacity", 80, 4);
  expect([layer.opacity, Anim.value(layer, "opacity", 3)]).toEqual([40, 70]);
});

test("an accessor serves its properties and lists its rows; an expression has the last word", () => {
  // The values are kept outside the layer, so reading 30 back proves that the accessor was asked.
  const angles: Record<string, PropValue> = {};
  Anim.registerAccessor({
    match: (prop) => prop.startsWith("bone:"),
    get: (_, prop) => angles[prop] ?? 0,
    set: (_, prop, value) => void (angles[prop] = value),
    label: (_, prop) => `Xoay › ${prop.slice(5)}`,
    list: (layer) => (layer.type === "text" ? [{ prop: "bone:a", label: "Xoay › a" }] : []),
  });
  const layer = clip();
  Anim.setValue(layer, "bone:a", 30);
  expect([Anim.value(layer, "bone:a", 0), Anim.propLabel(layer, "bone:a")]).toEqual([30, "Xoay › a"]);
  expect(Anim.listProps(layer).map((row) => row.prop)).toEqual([
    "anchor",
    "pos",
    "scale",
    "rotation",
    "opacity",
    "bone:a",
  ]);
  // Adds the time to the value: 30 at 2 s becomes 32. The expression for opacity is switched off,
  // so its 100 stays.
  Anim.exprEval = (_, __, t, value) => (value as number) + t;
  layer.expr = { "bone:a": { on: true }, opacity: { on: false } };
  expect([Anim.value(layer, "bone:a", 2), Anim.value(layer, "opacity", 2)]).toEqual([32, 100]);
  delete Anim.exprEval;
});

test("sound has a volume row, a frozen frame has none", () => {
  const video = clip({ type: "video" });
  const rows = () => Anim.listProps(video).map((row) => row.label);
  expect(rows()).toContain("Âm lượng");
  video.data.freeze = true;
  expect(rows()).not.toContain("Âm lượng");
});

test("the stopwatch follows the clicked layer for all selected ones and keeps the value at the playhead", () => {
  const [a, b, other] = [clip(), clip({ opacity: 30 }), clip()];
  App.setSelection([a.id, b.id]);
  Anim.toggleStopwatch(a.id, "opacity");
  expect([a, b, other].map((layer) => layer.keys.opacity?.length)).toEqual([1, 1, 0]);
  Anim.setKey(a, "opacity", 2, 0);
  App.state.time = 1;
  Anim.toggleStopwatch(a.id, "opacity");
  // At 1 s the first layer is halfway from 100 to 0, so 50 is written to the layer before its keys
  // go. The second had a single key and keeps its 30.
  expect([a.opacity, b.opacity, Anim.hasKeys(b, "opacity")]).toEqual([50, 30, false]);
  Anim.toggleStopwatch(a.id, "pin:1");
  expect([a, b].map((layer) => layer.keys["pin:1"])).toEqual([undefined, undefined]);
});

test("key here removes where the clicked layer has one, but never the last key", () => {
  const [a, b] = [clip(), clip()];
  App.setSelection([b.id, a.id]);
  for (const t of [0, 1]) Anim.setKey(a, "rotation", t, t);
  Anim.toggleKeyHere(a.id, "rotation");
  // The clicked layer has a key at 0 s, so the command removes. The other selected layer has none
  // and must not be given one.
  expect([a.keys.rotation?.length, b.keys.rotation?.length]).toEqual([1, 0]);
  App.state.time = 1;
  Anim.toggleKeyHere(a.id, "rotation");
  expect(a.keys.rotation?.length).toBe(1);
  Anim.toggleKeyHere(b.id, "rotation");
  // The clicked layer has no key here, so now the command adds. The other one already has a key at
  // this time and doesn't get a second.
  expect([a.keys.rotation?.length, b.keys.rotation?.length]).toEqual([1, 1]);
});

test("at another frame rate an even movement stays even; poses and jumps keep their values", () => {
  const keysOf = (values: [t: number, v: number, interp?: Interpolation][]): Keyframe[] =>
    values.map(([t, v, interp = "linear"], i) => ({ id: `k${i}`, t, v, interp }));
  // `putOnFrames` changes the keys in place. The result lists frame numbers and values rounded to
  // two decimals.
  const put = (keys: Keyframe[], fps: number) => {
    putOnFrames(keys, fps);
    return keys.map(({ t, v }) => [Math.round(t * fps), Math.round(Number(v) * 100) / 100]);
  };
  const moving = keysOf(Array.from({ length: 9 }, (_, i) => [i / 24, 10 * i]));
  // The movement grows by 240 a second, which is 8 per frame at 30. The key at 2/24 s falls on
  // frame 2.5 and goes to 3, so its value must change from 20 to 24, or the movement would jerk.
  expect(put(moving, 30)).toEqual([0, 1, 3, 4, 5, 6, 8, 9, 10].map((frame) => [frame, 8 * frame]));
  const nod = keysOf([
    [0, 0],
    [1 / 24, 30],
    [2 / 24, 0],
    [1, 5],
    [1.01, 7],
    [2, 9],
  ]);
  // The turning point at 30 must not be flattened. The keys at 1 and 1.01 s are both nearest to
  // frame 30, yet both values survive.
  expect(put(nod, 30).map(([, v]) => v)).toEqual([0, 30, 0, 5, 7, 9]);
  // These values rise as evenly as a movement, but held keys jump, so values in between would be
  // wrong.
  const mouth = keysOf([
    [0, 1, "hold"],
    [1 / 24, 2, "hold"],
    [2 / 24, 3, "hold"],
  ]);
  expect(put(mouth, 30).map(([, v]) => v)).toEqual([1, 2, 3]);
});
