/*
 * Exercises how layers are created, placed, cut, copied, snapped and removed, by calling `Project`
 * and comparing the resulting state with exact numbers. The tests share the global `App` state:
 * `beforeEach` starts a new project, and the numbers rest on its composition of 1920 × 1080
 * pixels, 10 s and 30 frames per second. `clip` sets up layers directly where `addLayer` with its
 * own rules for place and length isn't the subject. Where rows matter, `Tracks.normalize` runs
 * before the step under test, and `order` then lists names with rows from top to bottom.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { Anim } from "../anim/api";
import { clip, order, toast } from "../test-kit";
import { Tracks } from "../tracks/api";
import { companionKinds, Project } from "./api";

beforeEach(() => {
  Project.newProject();
  toast.mockClear();
});
afterEach(() => vi.restoreAllMocks());

// At 30 frames per second, 2.013 s is frame 60.39 and snaps to 2 s. At 9.6 s only 0.4 s remain,
// less than the minimum of 0.5 s, so the solid keeps its default of 10,000 s unless `within`
// forces it to fit. An explicit `dur` is set after the clipping, so 20 s survive. With `within`, a
// start on the last frame or at the end moves back to 9.5 s.
test.each([
  ["solid", { start: 2.013 }, 2, 8],
  ["solid", { start: 9.6 }, 9.6, 10_000],
  ["solid", { start: 2, dur: 20 }, 2, 20],
  ["image", { start: 8 }, 8, 5],
  ["solid", { start: 9.6, within: true }, 9.6, 0.4],
  ["solid", { start: 10 - 1 / 30, within: true }, 9.5, 0.5],
  ["solid", { start: 10, within: true }, 9.5, 0.5],
])("a new %s with %o starts at %s and lasts %s s", (type, options, start, dur) => {
  const layer = Project.addLayer(type, options);
  expect(layer.start).toBeCloseTo(start);
  expect(layer.dur).toBeCloseTo(dur);
  expect(App.state.selection).toEqual([layer.id]);
});

test("a first layer and a drawing reach to the end of the composition; a background fills it from below", () => {
  // `lastsToEnd` gives this type the remaining room even when other layers exist; the 3 s apply
  // only if less than 0.5 s remain.
  App.registerLayerType({ id: "drawn", lastsToEnd: true, defaultDuration: 3 });
  const length = (type: string, options = {}) => {
    const { start, dur } = Project.addLayer(type, options);
    return [start, dur];
  };
  expect(length("text", { start: 2 })).toEqual([2, 8]);
  // The composition is no longer empty, so the same call now yields the default of 5 s instead of
  // the 8 s that remain.
  expect(length("text", { start: 2 })).toEqual([2, 5]);
  expect([length("drawn", { start: 1 }), length("drawn", { start: 9.8 })]).toEqual([
    [1, 9],
    [9.8, 3],
  ]);
  // With the playhead at 4 s, a start of 0 can only come from the `background` option, not from
  // the default start.
  App.state.time = 4;
  expect(length("text", { background: true })).toEqual([0, 10]);
  expect(App.project.layers.at(-1)!.start).toBe(0);
  // Layers without a given start begin at the playhead, so a time left at 4 s could shift those of
  // later tests.
  App.state.time = 0;
});

// The order grows from "b" to "ab", because the selected b pushes a above it. Then c goes above
// the selected b ("acb"), d to the bottom ("acbd") and e, with nothing selected, to the top.
test("a new layer goes to the top, above the selected row, or to the bottom", () => {
  const names = () => App.project.layers.map((layer) => layer.name).join("");
  for (const name of ["b", "a"]) Project.addLayer("text", { name });
  App.setSelection([App.project.layers[1]!.id]);
  Project.addLayer("text", { name: "c", select: false });
  Project.addLayer("text", { name: "d", aboveRow: "__bottom" });
  App.setSelection([]);
  Project.addLayer("text", { name: "e" });
  expect(names()).toBe("eacbd");
  expect(() => Project.addLayer("nothing")).toThrow("Không có loại lớp: nothing");
});

test("pictures take their place from selected pictures, as music often lies under the film; sounds from any", () => {
  const names = () => App.project.layers.map((layer) => layer.name).join(" ");
  const add = (type: string, name: string) => Project.addLayer(type, { name });
  add("video", "film");
  Project.addLayer("audio", { name: "music", aboveRow: "__bottom" });
  // The music is selected at this point, but a picture ignores selected sounds. Without a selected
  // picture the title goes to the top, not between film and music.
  add("text", "title");
  expect(names()).toBe("title film music");
  const select = (...wanted: string[]) =>
    App.setSelection(App.project.layers.filter(({ name }) => wanted.includes(name)).map(({ id }) => id));
  select("film", "music");
  add("text", "caption");
  select("music");
  // A sound accepts any selected layer as its neighbour, so the voice lands directly above the
  // music.
  add("audio", "voice");
  expect(names()).toBe("title caption film voice music");
});

const item = (kind: string, fields = {}) => ({ id: "m1", name: "M", kind, size: 1, ...fields }) as never;

// Large pictures shrink in proportion (3420 / 5000 = 2736 / 4000 = 0.684), and odd sizes become
// even. A sound leaves the size alone and its 7.2 s are rounded up to 8; an image leaves the
// length at 10 s. A video of 4000 s is cut off at 3600.
test.each([
  [item("image", { width: 5000, height: 4000 }), [3420, 2736, 10]],
  [item("image", { width: 1281, height: 1081 }), [1280, 1080, 10]],
  [item("audio", { duration: 7.2 }), [1920, 1080, 8]],
  [item("video", { width: 640, height: 360, duration: 4000 }), [640, 360, 3600]],
])("the first item sets size and length: %o", (media, expected) => {
  const layer = Project.addMedia(media, 3);
  const { width, height, duration } = App.project.comp;
  expect([width, height, duration]).toEqual(expected);
  // The item was dropped at 3 s, yet as the first one it starts at 0.
  expect([layer?.start, layer?.data.mediaId]).toEqual([0, "m1"]);
});

test("a size that the user has chosen outlives the first item, also in new compositions", () => {
  Project.setComp({ width: 1080, height: 1920, ownSize: true });
  const id = Project.createComp();
  Project.addMedia(item("video", { width: 1920, height: 1080, duration: 7 }));
  // `ownSize` protects only width and height; the length still follows the video.
  expect(App.project.comp).toMatchObject({ width: 1080, height: 1920, duration: 7 });
  expect(Project.getCompData(id)?.comp).toMatchObject({ width: 1080, height: 1920, ownSize: true });
});

test("a dropped item joins the row only when kind, lock and room allow", () => {
  const row = clip({ type: "image", name: "a", dur: 2 });
  Tracks.normalize();
  const drop = (kind: string, time: number) =>
    Project.addMedia(item(kind), time, { row: row.row })?.row === row.row;
  expect([drop("image", 1), drop("video", 5), drop("image", 5)]).toEqual([false, false, true]);
  expect(App.project.layers.at(-1)?.row).toBe(row.row);
  row.locked = true;
  // The image dropped at 5 s lasts 5 s, so the row is free again at 11 s and only the lock can
  // refuse this one.
  expect(drop("image", 11)).toBe(false);
});

test("a larger composition is shrunk to fit; one that holds the open one is refused", () => {
  clip();
  const [big, small] = [[3840, 2160] as const, [1280, 720] as const].map(([width, height]) =>
    Project.createComp({ width, height }),
  );
  // 1920 / 3840 gives 50 percent. The smaller composition below stays at 100, as nothing is
  // enlarged to fill the frame.
  expect(Project.addCompItem({ compId: big! }, 1)?.scale).toEqual([50, 50]);
  expect(Project.addCompItem({ compId: small! }, 1)?.scale).toEqual([100, 100]);
  Project.openComp(big!);
  // C1 already contains the composition that is now open, so adding C1 here would close a loop.
  expect(Project.addCompItem({ compId: "C1" }, 0)).toBeNull();
  expect(toast).toHaveBeenCalledWith("Không thể đặt bố cục vào chính nó (vòng lặp).", "error");
});

test("a copy carries every field and has keyframes of its own", () => {
  const source = clip({ row: "R1", parent: "L9", masks: [{ id: "a" }], rt: { _ok: true } } as never);
  const key = Anim.setKey(source, "pos", 1, [1, 2]);
  const copy = Project._cloneLayer(source);
  expect(copy).toMatchObject({ parent: "L9", masks: [{ id: "a" }], keys: { pos: [{ t: 1, v: [1, 2] }] } });
  // The copy has no row and isn't in the project yet; the caller must insert it.
  expect([copy.row, App.project.layers.includes(copy)]).toEqual([undefined, false]);
  expect(copy.keys.pos?.[0]?.id).toMatch(/^k\d+\w+$/);
  expect(copy.keys.pos?.[0]?.id).not.toBe(key.id);
});

test("a split is exact to the frame and keeps the source running through the cut", () => {
  const first = clip({ name: "a", start: 1, dur: 2, srcOffset: 5, speed: 2, fadeIn: 0.5, fadeOut: 0.5 });
  Anim.setKey(first, "opacity", 2, 50);
  Tracks.normalize();
  // 1.01 s snaps to frame 30, which is the clip's start. A cut there, at the end or outside would
  // leave an empty part, so nothing is split.
  expect([1.01, 1, 3, 7].map((t) => Project.split(first, t))).toEqual([null, null, null, null]);
  const second = Project.split(first, 1.5)!;
  expect(first).toMatchObject({ start: 1, dur: 0.5, srcOffset: 5, fadeIn: 0.5, fadeOut: 0 });
  // The cut lies 0.5 s into the clip, which at speed 2 uses 1 s of the source: 5 + 1 = 6. Each
  // fade stays with the outer edge that it belongs to.
  expect(second).toMatchObject({ start: 1.5, dur: 1.5, srcOffset: 6, fadeIn: 0, fadeOut: 0.5, name: "a" });
  expect([order(), App.state.selection]).toEqual(["a:R1 a:R1", [second.id]]);
  // Both halves received the keyframe at 2 s. Deleting it in one must not change the other, so
  // they may not share the list.
  Anim.removeKey(second, "opacity", second.keys.opacity![0]!.id);
  expect(first.keys.opacity).toHaveLength(1);
  const third = Project.split(second, 2, { newRow: true })!;
  expect([App.project.layers.indexOf(third), third.name]).toEqual([0, "a 1"]);
});

test("splitting, snapping and reading a file keep the time in the source between the composition's frames", () => {
  const first = clip({ start: 0, dur: 3, srcOffset: 0.51, speed: 1.25 });
  const second = Project.split(first, 1 + 1 / 30)!;
  // 0.51 s is 15.3 frames, and the cut adds 31 / 30 × 1.25 s. Rounding either offset to a frame
  // would make the picture jump at the cut.
  expect([first.srcOffset, second.srcOffset]).toEqual([0.51, expect.closeTo(0.51 + (31 / 30) * 1.25, 9)]);
  const { srcOffset } = second;
  Project.snapAllTiming();
  expect([first.srcOffset, second.srcOffset]).toEqual([0.51, srcOffset]);
});

test("a duplicate stands on a new row directly above", () => {
  clip({ name: "x" });
  const source = clip({ name: "a" });
  Tracks.normalize();
  Project.duplicate(source);
  expect(order()).toBe("x:R1 a:R3 a:R2");
});

test("removing a parent frees its children and the selection", () => {
  const parent = clip();
  const child = clip({ parent: parent.id });
  App.setSelection([parent.id, child.id]);
  // The id "L99" belongs to no layer and is ignored.
  Project.removeLayers([parent.id, "L99"]);
  expect([App.project.layers, child.parent, App.state.selection]).toEqual([[child], null, [child.id]]);
});

test("a clip moved out of a shared row gets its own", () => {
  const layers = [0, 5].map((start) => clip({ name: `${start}`, start, row: "R1" }));
  clip({ name: "x", row: "R2" });
  Tracks.normalize();
  // Index 9 is clamped to the last place, 2. The clip at 5 s still uses R1, so the moved one needs
  // a new row.
  Project.moveLayer(layers[0]!.id, 9);
  expect(order()).toBe("5:R1 x:R2 0:R3");
});

test("snapping keeps at least one frame and closes gaps of one frame", () => {
  const tiny = Project.snapLayerTiming(clip({ start: 0.51, dur: 0.001, srcOffset: 1, fadeIn: 0.51 }), 30);
  expect([tiny.start, tiny.dur * 30, tiny.srcOffset * 30, tiny.fadeIn]).toEqual([0.5, 1, 30, 0.5]);
  const f = (frames: number) => frames / 30;
  const row = [
    [0, 100],
    [101, 50],
    [153, 10],
    [162, 20],
  ].map(([start, dur]) => clip({ row: "R1", start: f(start!), dur: f(dur!), srcOffset: 1 }));
  // The gap between frames 100 and 101 closes because the later clip starts earlier, while its end
  // stays at 151. The gap of two frames before 153 remains. The overlap at 162 goes away as the
  // last clip starts at 163.
  Project.snapAdjacentCuts(row, 30);
  const frames = row.map((layer) => [layer.start, Project.layerEnd(layer)].map((t) => Math.round(t * 30)));
  expect(frames).toEqual([
    [0, 100],
    [100, 151],
    [153, 163],
    [163, 182],
  ]);
  // The start moved back by one frame, so the offset in the source does too, from 30 to 29 frames;
  // otherwise the visible content would shift.
  expect(row[1]!.srcOffset * 30).toBeCloseTo(29);
});

test("each composition is snapped to its own frames", () => {
  const fast = Project.createComp({ fps: 60 });
  // These times are whole frames only at 60 per second. Snapping them with the 30 of the open
  // composition would change them.
  const layer = Project.withComp(fast, () => clip({ start: 1 / 60, dur: 1 / 60 }));
  Project.withComp(fast, () => Anim.setKey(layer, "opacity", 3 / 60, 0));
  Project.snapAllTiming();
  expect([layer.start, layer.dur, layer.keys.opacity?.[0]?.t].map((t) => t! * 60)).toEqual([1, 1, 3]);
});

test.each([
  ["fill", 216],
  ["fit", 192],
])("%s scales to %s percent around the content's centre", (mode, k) => {
  const layer = clip({ type: "image", anchor: [100, 50], rotation: 30 });
  for (const prop of ["pos", "scale", "rotation"]) Anim.setKey(layer, prop, 0, 1);
  Project.fit(layer, mode);
  expect(layer).toMatchObject({ scale: [k, k], rotation: 0, pos: [960 + k, 540 + k / 2] });
  expect(["pos", "scale", "rotation"].map((prop) => Anim.hasKeys(layer, prop))).toEqual([false, false, true]);
});

test("a medium that came back reaches the runtime part that undo steps hold", () => {
  const init = vi.fn();
  App.registerLayerType({ id: "photo", init });
  const layer = clip({ type: "photo", data: { mediaId: "m7" } });
  Project.ensureRt(layer);
  Project.ensureRt(layer);
  const { rt } = layer;
  const element = { paused: true, pause: vi.fn(), removeAttribute: vi.fn(), load: vi.fn() };
  rt.video = element as never;
  Project.reinitMedia("m7");
  // The second `ensureRt` did nothing, so the two calls of `init` are the first one and the one
  // after the reset. `rt` must be emptied in place: undo steps hold the same object and would keep
  // the old element if it were replaced.
  expect([init.mock.calls.length, layer.rt === rt, rt.video]).toEqual([2, true, undefined]);
  expect(element.load).toHaveBeenCalled();
});

test("what a layer holds as the original survives new files of the media that it names", () => {
  const init = vi.fn();
  // `serialize` marks a type whose runtime part holds the original, here the canvas. Emptying it
  // would lose content that `init` can't rebuild from the medium.
  App.registerLayerType({ id: "painting", init, serialize: ({ data }) => data });
  const layer = clip({ type: "painting", data: { mediaId: "m8" } });
  Project.ensureRt(layer);
  const canvas = {} as OffscreenCanvas;
  layer.rt.canvas = canvas;
  Project.reinitMedia("m8");
  Project.reinitAllMedia();
  expect([init.mock.calls.length, layer.rt.canvas === canvas]).toEqual([1, true]);
});

test("what belongs together widens a set, also through others and in the order of the layers", () => {
  const [child, skin, bones, other] = ["A", "B", "C", "D"].map((name) => clip({ name }));
  child!.parent = skin!.id;
  const removals = [
    companionKinds.add({ id: "skin", of: (gathered) => (gathered.has(bones!) ? [skin!] : []) }),
    companionKinds.add({
      id: "children",
      // Looks at what was gathered so far, so the child is found only once the other kind has
      // added the skin. The result therefore needs repeated passes, not one look at the given
      // layers.
      of: (gathered, all) => all.filter((layer) => [...gathered].some(({ id }) => id === layer.parent)),
    }),
  ];
  expect(Project.withCompanions([bones!])).toEqual([child, skin, bones]);
  Project.precompose([bones!]);
  // The kinds are registered globally and would widen sets in later tests too.
  for (const remove of removals) remove();
  expect(App.project.layers.map(({ type }) => type)).toEqual(["comp", "text"]);
  expect(App.project.layers[1]).toBe(other);
});
