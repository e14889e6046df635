import { beforeEach, expect, test } from "vitest";
import { App } from "../../../core/app";
import type { Layer, PropValue } from "../../../core/records";
import { clip } from "../../../model/test-kit";
import "../../../engine/renderer";
import { Renderer } from "../../../engine/renderer/api";
import { Anim } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { errorOf } from "./errors";
import { finalValue } from "./evaluate";

App.Renderer = Renderer;
Anim.exprEval = finalValue;

beforeEach(() => Project.newProject());

const give = (layer: Layer, prop: string, text: string): Layer => {
  layer.expr = { ...layer.expr, [prop]: { on: true, text } };
  return layer;
};

/** Returns the value of the expression, or its error message if it fails. */
function resultOf(layer: Layer, prop: string, text: string, t = 0): PropValue | string | undefined {
  const value = Anim.value(give(layer, prop, text), prop, t);
  return errorOf(layer.id, prop) ?? value;
}

function keyed(prop: string, ...keys: [number, PropValue][]): Layer {
  const layer = clip();
  for (const [t, v] of keys) Anim.setInterp(Anim.setKey(layer, prop, t, v), "linear");
  return layer;
}

test.each<[string, PropValue | string]>([
  ["value", 30],
  ["  ", 30],
  ["'45'", 45],
  ["null", 0],
  ["true", 1],
  ["a = 1; b = 2; a + b", 3],
  ["[1]", "TypeError: Kết quả phải là 1 số (không phải mảng)"],
  ["0 / 0", "TypeError: Kết quả không phải số hữu hạn"],
  ["if (value > 3) 5", "TypeError: Kết quả không phải số hữu hạn"],
  ["typeof foo", 'ReferenceError: "foo" không tồn tại trong biểu thức'],
  ["while (true) {}", "Error: Biểu thức chạy quá lâu, có thể lặp mãi không dừng"],
])("a number: %s gives %s", (text, result) => {
  const layer = clip({ rotation: 30 });
  expect(resultOf(layer, "rotation", text)).toBe(result);
  if (typeof result === "string") expect(Anim.value(layer, "rotation", 0)).toBe(30);
});

test.each<[string, PropValue | string]>([
  ["value", [3, 4]],
  ["value[0] = 9; value", [9, 4]],
  ["[1, 2, 3]", [1, 2]],
  ["({ length: 2, 0: 5, 1: '6' })", [5, 6]],
  ["5", "TypeError: Kết quả phải là mảng 2 số, ví dụ [x, y]"],
  ["'ab'", "TypeError: Kết quả phải là mảng 2 số, ví dụ [x, y]"],
  ["[1]", "TypeError: Phần tử 1 của kết quả không phải số hữu hạn"],
  ["add([1, 2], [10])", [11, 2]],
  ["div([4, 2], 0)", [0, 0]],
  ["normalize([0, 0])", [0, 0]],
  ["[length([3, 4]), length([1, 1], [4, 5])]", [5, 5]],
  ["clamp([5, -5], 0, [3, 3])", [3, 0]],
  ["[dot([1, 2], [3, 4, 5]), PI - Math.PI]", [11, 0]],
  ["[linear(3, 0, 2, 0, 100), ease(0.5, 0, 100)]", [100, 50]],
  ["[easeIn(0.5, 0, 100), easeOut(0.5, 0, 100)]", [12.5, 87.5]],
  ["[posterizeTime(2), time]", [1, 1]],
  ["[timeToFrames(), framesToTime(15)]", [39, 0.5]],
  ["key(0)", "Error: Không có keyframe số 0"],
  ["nearestKey(1)", "Error: Không có keyframe"],
  ["thisComp.layer(99)", "Error: Không có lớp số 99"],
  ["thisComp.layer('X')", 'Error: Không tìm thấy lớp "X"'],
  ["comp('X')", 'Error: Không tìm thấy bố cục "X"'],
  ["amplitude()", "Error: Không có lớp biên độ trong bố cục"],
])("a pair: %s gives %s", (text, result) => {
  expect(resultOf(clip({ pos: [3, 4] }), "pos", text, 1.3)).toEqual(result);
});

test.each<[string, number, number]>([
  ['loopOut("cycle")', 1.25, 25],
  ['loopOut("pingpong")', 1.25, 75],
  ['loopOut("offset")', 1.25, 125],
  ['loopOut("continue")', 1.25, 125],
  ["loopOut()", 2, 0],
  ["loopOut()", 0.5, 50],
  ['loopIn("cycle")', -0.25, 75],
  ['loopIn("offset")', -0.25, -25],
  ['loopIn("pingpong")', -0.25, 25],
  ['loopIn("continue")', -0.25, -25],
  ["loopIn()", 0.5, 50],
  ["key(2).value + key(2).time + key(2).index", 0, 103],
  ["nearestKey(0.5).index", 0, 1],
  ["thisProperty.valueAtTime(0.3) + thisProperty.numKeys", 0, 32],
])("keyframes 0 at 0 s and 100 at 1 s: %s at %s s is %s", (text, t, value) => {
  expect(resultOf(keyed("rotation", [0, 0], [1, 100]), "rotation", text, t)).toBeCloseTo(value);
});

test("a loop may take the last or the first segments alone; a single keyframe is no loop", () => {
  const layer = () => keyed("rotation", [0, 0], [1, 100], [2, 40]);
  expect(resultOf(layer(), "rotation", 'loopOut("cycle", 1)', 2.5)).toBeCloseTo(70);
  expect(resultOf(layer(), "rotation", 'loopIn("cycle", 1)', -0.5)).toBeCloseTo(50);
  expect(resultOf(keyed("rotation", [0, 5]), "rotation", "loopOut()", 9)).toBe(5);
});

test("random numbers belong to a frame, wiggling and noise to the time", () => {
  const layer = clip({ rotation: 0, pos: [100, 100] });
  const at = (text: string, frame: number) => resultOf(layer, "rotation", text, frame / 30);
  expect(at("random()", 10)).toBe(at("random()", 10));
  expect(at("random()", 10)).not.toBe(at("random()", 11));
  expect(at("Math.random()", 10)).toBe(at("Math.random()", 10));
  expect(at("seedRandom(1, true); random(5, 9)", 10)).toBe(at("seedRandom(1, true); random(5, 9)", 11));
  expect(at("random(); random(); noise(1.5)", 10)).toBe(at("noise(1.5)", 400));
  expect(at("random(); wiggle(2, 30)", 10)).toBe(at("wiggle(2, 30)", 10));
  expect(at("r = random([4, 4]); r[0] - r[1]", 10)).toBe(0);
  expect(at("r = random([0, 0], [4, 4]); r[0] === r[1] ? 1 : 0", 10)).toBe(0);
  const places = Array.from(
    { length: 200 },
    (_, i) => resultOf(layer, "pos", "wiggle(2, 30)", i / 7) as number[],
  );
  const drifts = places.flat().map((one) => Math.abs(one - 100));
  expect(Math.max(...drifts)).toBeLessThanOrEqual(30);
  expect(Math.max(...drifts)).toBeGreaterThan(10);
});

test("a wiggling clip moves on as before when it is cut, also inside a composition that is cut", () => {
  const inner = Project.createComp({ duration: 10 });
  const make = () => give(Project.addLayer("solid", { start: 0, dur: 10 }), "rotation", "wiggle(2, 30)");
  const outer = make();
  Project.withComp(inner, make);
  const host = Project.addLayer("comp", { compId: inner, start: 0, dur: 10 });
  Project.addLayer("comp", { compId: inner, start: 0, dur: 10 });
  const nested = (one: Layer) => Project.getCompData(one.data.compId)!.layers[0]!;
  const at = (layer: Layer, t: number) => Anim.value(layer, "rotation", t);
  const before = [at(outer, 7), at(nested(host), 2), at(nested(host), 7)];
  const late = Project.split(outer, 4)!;
  const rest = Project.split(host, 4)!;
  expect([at(late, 7), at(nested(host), 2), at(nested(rest), 7)]).toEqual(before);
  expect(at(Project.split(late, 6)!, 7)).toBe(before[0]);
  expect(at(Project.duplicate(late), 7)).not.toBe(before[0]);
});

test("other layers: by place, by name, their final values, their parents and their space", () => {
  const top = clip({ type: "solid", name: "Đầu", rotation: 20, pos: [700, 300] });
  give(top, "rotation", "value + 1");
  const layer = clip({ parent: top.id, rotation: 0, name: "Tay" });
  const at = (text: string) => resultOf(layer, "rotation", text);
  expect(at("thisComp.layer(1).transform.rotation * 2")).toBe(42);
  expect(at("thisComp.layer(1).rotation.toFixed(1).length")).toBe(4);
  expect(at("[...Array(30).keys()][thisComp.layer(1).rotation]")).toBe(21);
  expect(at("thisComp.layer('Đầu').rotation.valueAtTime(3) + thisComp.layer(thisLayer).index")).toBe(23);
  // macOS writes accents as separate characters.
  expect(at(`thisComp.layer('${"Đầu".normalize("NFD")}').rotation`)).toBe(21);
  expect(
    at("parent = thisLayer.parent; parent.name === 'Đầu' && thisLayer.hasParent ? parent.position[0] : 0"),
  ).toBe(700);
  expect(at("thisLayer.parent.position.value[1] + thisComp.numLayers + index")).toBe(304);
  expect(at("thisComp.layer(1).toComp([500, 250])[0]")).toBeCloseTo(700);
  expect(at("thisComp.layer(1).fromComp([700, 300])[1]")).toBeCloseTo(250);
  expect(at("thisComp.layer(1).effect('A')('B') + 1")).toBe(1);
  expect(at("thisLayer.transform.rotation + 5")).toBe(5);
});

test("a layer of another composition is read in its own", () => {
  const other = Project.createComp({ name: "Kia", width: 640 });
  Project.withComp(other, () => give(clip({ name: "Trong" }), "rotation", "thisComp.width"));
  const layer = clip();
  expect(resultOf(layer, "rotation", "comp('Kia').layer('Trong').rotation + comp('Kia').numLayers")).toBe(
    641,
  );
});

test("expressions that wait for one another end: thirteen may, the fourteenth keeps its keyframes", () => {
  const chain = Array.from({ length: 15 }, (_, i) => clip({ rotation: i }));
  for (const [i, layer] of chain.entries())
    give(layer, "rotation", `thisComp.layer(${i + 2}).rotation + 100`);
  expect(Anim.value(chain[0]!, "rotation", 0)).toBe(13 + 1300);
  expect(errorOf(chain[13]!.id, "rotation")).toBe("Chuỗi tham chiếu quá sâu");
  expect(errorOf(chain[0]!.id, "rotation")).toBeNull();
});

test("several readings in each link of a chain don't multiply the work", () => {
  const chain = Array.from({ length: 13 }, () => clip({ rotation: 1 }));
  for (const [i, layer] of chain.slice(0, -1).entries()) {
    const next = `thisComp.layer(${i + 2}).rotation`;
    give(layer, "rotation", `(${next} + ${next} + ${next} + ${next}) / 4 + 1`);
  }
  expect([Anim.value(chain[0]!, "rotation", 0), errorOf(chain[0]!.id, "rotation")]).toEqual([13, null]);
});

test("a value doesn't depend on what was read before it", () => {
  const [, earlier, later] = [clip(), clip({ rotation: 5 }), clip({ rotation: 7 })];
  // Each layer reads the other one half a second earlier. The references end at times before 1 s.
  give(earlier!, "rotation", "time < 1 ? 3 : thisComp.layer(3).transform.rotation.valueAtTime(time - 0.5)");
  give(later!, "rotation", "thisComp.layer(2).transform.rotation.valueAtTime(time - 0.5) + 100");
  const alone = [earlier, later].map((layer) => Anim.value(layer!, "rotation", 1.5));
  const read = (order: string) =>
    resultOf(
      clip(),
      "pos",
      `a = thisComp.layer(${order[0]}).rotation; b = thisComp.layer(${order[1]}).rotation; [a, b]`,
      1.5,
    );
  expect([read("23"), read("32")]).toEqual([alone, alone.toReversed()]);
});

test("a layer that asks for its own place gets the keyframed one, and no error is left", () => {
  const layer = clip({ type: "solid", pos: [10, 20] });
  const seen: (string | null)[] = [];
  const off = App.on("expr:error", ({ msg }) => seen.push(msg));
  expect(resultOf(layer, "pos", "thisLayer.toComp([500, 250])")).toEqual([10, 20]);
  expect(seen).toEqual(["Biểu thức tham chiếu vòng quanh chính nó", null]);
  off();
});

test("an error is told once, and forgotten with the document that had it", () => {
  const layer = give(clip(), "rotation", "foo");
  const seen: unknown[] = [];
  const off = App.on("expr:error", ({ msg }) => seen.push(msg));
  for (let i = 0; i < 3; i++) Anim.value(layer, "rotation", i);
  expect(seen).toHaveLength(1);
  App.emit("project:changed", { restored: true });
  expect(errorOf(layer.id, "rotation")).toBeNull();
  expect(seen).toHaveLength(1);
  off();
});
