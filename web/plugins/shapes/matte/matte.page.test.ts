/*
 * Checks track mattes through the public `Matte` functions against a real project, with parts of
 * the UI mocked. The tests fill rows with clips, change them through `Matte` or `App.edit`, and
 * compare the compact text of `shown()`, which reveals both the links and the hidden sources. Many
 * then undo, to prove that a link and the visibility of its source change in the same step. The
 * imports without names must run first, because `App` is read for its namespaces right below them.
 */
import "../../../model";
import "../../../engine";
import "../../../layers";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { UI } from "../../../ui/api";
import { Matte } from "../matte-api";

const { Project, History, Tracks } = App;
UI.toast = vi.fn();
Object.assign(UI, { collapse: { set: vi.fn() } });

/**
 * Pushes the layer directly, outside `App.edit`, so the setup adds no undo step and `steps()`
 * lists only what a test does itself. By default a clip covers 0 to 2 seconds.
 */
function add(name: string, row: string, start = 0, dur = 2): Layer {
  const layer = Object.assign(Project.makeBase("solid"), { name, row, start, dur });
  Project.ensureRt(layer);
  App.project.layers.push(layer);
  return layer;
}

const steps = () => History.undoStack.map((step) => step.label);
/** Returns each layer's name with the name of its matte source. Hidden layers are in brackets. */
const shown = () =>
  App.project.layers
    .map((layer) => {
      // The source is looked up by id, so a link to a deleted layer would print like no link at
      // all.
      const source = Matte.srcOf(layer)?.name;
      const text = layer.name + (source ? `<${source}` : "");
      return layer.visible ? text : `(${text})`;
    })
    .join(" ");

beforeEach(() => Project.newProject());

test("a clip of the row below cuts out the whole row, until one of its clips is released", () => {
  const [a1] = [add("a1", "R1"), add("a2", "R1", 2), add("b1", "R2"), add("b2", "R2", 2), add("c", "R3")];
  expect(Matte.quick([a1])).toBe(1);
  expect(shown()).toBe("a1<b1 a2<b2 (b1) (b2) c");
  // a3 starts at 4, exactly where b2 ends. Although the two share no time, the new clip gets b2 as
  // its matte by the end of the edit.
  App.edit("Thêm", () => void add("a3", "R1", 4));
  expect(shown()).toContain("a3<b2");

  // Setting the mode through a1 must reach both the record of row R1 and a2, the second layer in
  // the list.
  expect(Matte.setProp([a1], "mode", "luma")).toBe(1);
  expect([Tracks.meta("R1")?.matte?.mode, App.project.layers[1]!.matte?.mode]).toEqual(["luma", "luma"]);
  // The result counts the one clip passed in, yet the release clears the whole row and shows b1
  // and b2 again.
  expect(Matte.release([App.project.layers[1]!])).toBe(1);
  expect(shown()).toBe("a1 a2 a3 b1 b2 c");
  History.undo();
  expect(shown()).toBe("a1<b1 a2<b2 a3<b2 (b1) (b2) c");
});

test("another source takes over, and one that still serves somebody stays hidden", () => {
  const [a, b, c, d] = [add("a", "R1"), add("b", "R2"), add("c", "R3"), add("d", "R4")];
  expect(Matte.set([a!, b!], c!)).toBe(2);
  // b still uses c, so c has to stay hidden when a switches to d. Releasing b then frees it.
  Matte.set([a!], d!);
  expect(shown()).toBe("a<d b<c (c) (d)");
  Matte.release([b!]);
  expect(shown()).toBe("a<d b c (d)");
  // At this point a is cut by d. Making a the matte of d would close the loop a, d, a, so it is
  // refused and `set` returns 0. For b, the chain a, d ends without meeting b, which is allowed.
  expect([Matte.can(a!, a!), Matte.can(d!, a!), Matte.set([d!], a!), Matte.can(b!, a!)]).toEqual([
    false,
    false,
    0,
    true,
  ]);
});

test.each([
  [
    "the larger overlap",
    [
      [0, 0.8],
      [0.8, 3],
    ],
    "1",
  ],
  [
    "the earlier of two alike",
    [
      [0, 1],
      [1, 1],
    ],
    "0",
  ],
  ["across a short gap", [[2.5, 1]], "0"],
  ["not across a long one", [[3, 1]], undefined],
])("the clip below is %s", (_, clips, expected) => {
  const layer = add("a", "R1");
  clips.forEach(([start, dur], i) => void add(String(i), "R2", start, dur));
  // The layer covers 0 to 2. A clip from 0.8 to 3.8 shares 1.2 seconds and beats one that shares
  // 0.8. Of equal overlaps the first stays, as a later clip must be strictly better. A start at
  // 2.5 gives −0.5, which is within the gap limit, but a start at 3 gives −1, which is no longer
  // above it.
  expect(Matte.below(layer)?.name).toBe(expected);
});

test("music between two pictures is no clip below", () => {
  const layer = add("a", "R1");
  Object.assign(add("Nhạc", "R2"), { type: "audio" });
  add("b", "R3");
  expect(Matte.below(layer)?.name).toBe("b");
});

test.each(["audio", "null"])(
  "a layer of type %s hides nothing when it is given a clipping mask by mistake",
  (type) => {
    const layer = Object.assign(add("a", "R1"), { type });
    add("b", "R2");
    expect(Matte.quick([layer])).toBe(0);
    expect(shown()).toBe("a b");
  },
);

test("a part of a cut clip can be the matte of another part only if both are shown together", () => {
  const first = add("a", "R1", 0, 4);
  const second = App.edit("Cắt", () => Project.split(first, 2, { newRow: true }))!;
  // `second` starts at 2, where the piece of the cut clip on show is `second` itself, so it would
  // be its own matte. Starting at 1, it overlaps `first`, which can then serve.
  expect(Matte.quick([second])).toBe(0);
  App.edit("Dời", () => Object.assign(second, { start: 1 }));
  expect(Matte.quick([second])).toBe(1);
  App.edit("Dời", () => Object.assign(second, { start: 2 }));
  // Moving the clip back doesn't break a link that already exists.
  expect([second.matte?.src, first.visible]).toEqual([first.id, false]);
});

test("a part of a cut matte that is moved to another row stays hidden until the matte isn't used any more", () => {
  const [user, matte] = [add("a", "R1", 0, 4), add("b", "R2", 0, 4)];
  Matte.set([user], matte);
  const second = App.edit("Cắt", () => Project.split(matte, 2))!;
  // Starting at 1, the second piece would overlap the first one, which ends at 2, so it lands on
  // another row. It must still count as part of the matte there.
  App.edit("Dời", () => Object.assign(second, { start: 1 }));
  expect([second.row !== matte.row, second.visible]).toEqual([true, false]);
  Matte.release([user]);
  expect([matte.visible, second.visible]).toEqual([true, true]);
});

test("a source that is deleted leaves its targets whole, in the same step", () => {
  const [a, b] = [add("a", "R1"), add("b", "R2")];
  Matte.set([a!], b!);
  App.edit("Xóa lớp", () => Project.removeLayers([b!.id]));
  // The two labels prove that clearing the link adds no undo step of its own.
  expect([shown(), a!.matte, steps()]).toEqual(["a", undefined, ["Đặt khuôn (Track Matte)", "Xóa lớp"]]);
  History.undo();
  expect(shown()).toBe("a<b (b)");
});

test("older files tell with the target whether its source is hidden", () => {
  const layers = [add("a", "R1"), add("b", "R2"), add("c", "R3"), add("d", "R4")];
  const [a, b, c, d] = layers;
  // `hide` is the old field. Migration moves its meaning to the visibility of the source and
  // removes it from the target, so b gets hidden and d doesn't.
  Object.assign(a!, { matte: { src: b!.id, mode: "alpha", hide: true } });
  Object.assign(c!, { matte: { src: d!.id, mode: "alpha", hide: false } });
  expect([Matte.migrate(), shown()]).toEqual([1, "a<b (b) c<d d"]);
  expect(a!.matte).toEqual({ src: b!.id, mode: "alpha" });
});

test.each<[string, (target: Layer, source: Layer) => void, string]>([
  ["its last user was deleted", (target) => Project.removeLayers([target.id]), "b"],
  ["its last user was pre-composed", (target) => void Project.precompose([target], "P"), "P b"],
  ["it was pre-composed itself", (_, source) => void Project.precompose([source], "P"), "a P"],
  ["both were pre-composed: it still serves there", (...both) => void Project.precompose(both, "P"), "P"],
])("a matte is shown again after %s", (name, change, outside) => {
  const [target, source] = [add("a", "R1"), add("b", "R2")];
  Matte.set([target], source);
  App.edit("Đổi", () => change(target, source));
  expect(shown()).toBe(outside);
  // `shown()` lists just the open composition, so the source is looked up by id to reach it inside
  // a pre-composition too. It stays hidden only if its user moved there with it.
  expect(App.findLayer(source.id)!.visible).toBe(!name.startsWith("both"));
  History.undo();
  expect(shown()).toBe("a<b (b)");
});

test("a matte is hidden again when its last user was cut out and comes back", () => {
  const [target, source] = [add("a", "R1"), add("b", "R2")];
  Matte.set([target], source);
  // The copy is made before the deletion and therefore still carries the link to b.
  const [copy] = Project.copyLayers([target]);
  App.edit("Cắt", () => Project.removeLayers([target.id]));
  expect(shown()).toBe("b");
  History.undo();
  History.redo();
  App.edit("Dán", () => void App.project.layers.unshift(copy!));
  expect(shown()).toBe("a<b (b)");
  // Once the user has opened the eye of a source in use, a later unrelated edit must not hide it
  // again.
  Matte.setSrcEye([copy!], true);
  App.edit("Đổi", () => void (copy!.opacity = 50));
  expect(shown()).toBe("a<b b");
});
