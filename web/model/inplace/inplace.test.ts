/*
 * Checks editing in place on three nested compositions: the main one, C1, shows A, and A shows B.
 * `beforeEach` builds them anew, so a test may change clips, times and history freely. The tests
 * enter B or A through `chain` or a part of it, then compare the open composition, the displayed
 * one and the playhead's time in both.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { Engine } from "../../engine/playback/api";
import { Viewer } from "../../panels/viewer/api";
import { History } from "../history/api";
import { Project } from "../project/api";
import { lengthen } from "../project/lengthen";
import { clip } from "../test-kit";
import { Inplace } from "./api";

// `_emit` calls `syncMedia` and `drawOverlay`, so both must exist. Here they do nothing.
Object.assign(Engine, { pause() {}, syncMedia() {} });
Object.assign(Viewer, { resetViews() {}, exportViews() {}, drawOverlay() {} });

const { state, project } = App;
const nest = (compId: string, start: number, srcOffset = 0) =>
  clip({ type: "comp", data: { compId }, start, srcOffset, dur: 20 });
/** Ids of nested compositions. The main composition shows A from second 2 on, and A shows B. */
let a: string;
let b: string;
let chain: string[];

beforeEach(() => {
  vi.restoreAllMocks();
  Project.newProject();
  [a, b] = [Project.createComp({ duration: 10 }), Project.createComp({ duration: 4 })];
  // A time in A is 2 - 0.5 = 1.5 seconds less than in C1, and a time in B is 1.5 + 1 = 2.5 seconds
  // less. The second layer is created inside A, because `resolve` looks for it there.
  chain = [nest(a, 2, 0.5).id, Project.withComp(a, () => nest(b, 1)).id];
  Project.withComp(a, () => clip({ name: "trong A" }));
  Project.withComp(b, () => clip({ name: "trong B" }));
  // Without this, `undo` in a test could reach back into the setup.
  History.clear();
});

/**
 * The last two values are the same moment, first in the edited and then in the displayed
 * composition.
 */
const place = () => [project.openId, Inplace.dispComp().id, state.time, Inplace.hostTime()];
const layerIn = (compId: string) => Project.getCompData(compId)!.layers.at(-1)!;

test("the edited composition has its own time, held within its ends", () => {
  state.time = 5;
  expect(Inplace.enter("C1", chain.slice(0, 1))).toBe(true);
  expect(place()).toEqual([a, "C1", 3.5, 5]);
  expect(Inplace.enter("C1", chain)).toBe(true);
  expect(place()).toEqual([b, "C1", 2.5, 5]);
  Inplace.exit();
  expect(place()).toEqual(["C1", "C1", 5, 5]);
  // Second 1 is before the clip of A, so second 2 is used, which is 0.5 in A. There the clip of B
  // starts only at 1, which is 0 in B.
  state.time = 1;
  Inplace.enter("C1", chain);
  expect(state.time).toBe(0);
  Inplace.exit();
  // Second 9 would be 6.5 in B, which lasts 4 seconds, so the playhead stops at B's last frame.
  state.time = 9;
  Inplace.enter("C1", chain);
  expect(state.time).toBeCloseTo(4 - 1 / 30);
});

test("editing begins at a time at which the nested composition is shown; undo keeps the time that the user chose", () => {
  const host = project.layers.find(({ id }) => id === chain[0])!;
  // The clip is now visible from 2 to 3 and shows seconds 3 to 4 of A. Times outside this range
  // move to its nearest end, as 0 and 8 do below.
  Object.assign(host, { start: 2, srcOffset: 3, dur: 1 });
  const frame = 1 / 30;
  for (const [outside, inside] of [
    [0, 3],
    [2.5, 3.5],
    [8, 4 - frame],
  ] as const) {
    state.time = outside;
    Inplace.enter("C1", [host.id]);
    expect(state.time).toBeCloseTo(inside);
    Inplace.exit();
    // Converting back from 3 would give 2, not 0. The exact result comes from the outer time
    // stored on entering.
    expect(state.time).toBe(outside);
  }
  Inplace.enter("C1", [host.id]);
  App.edit("x", () => clip());
  // Second 9 of A is 8 in C1, where the clip isn't visible. Undo must not move the playhead into
  // the visible range as entering does.
  state.time = 9;
  History.undo();
  expect([project.openId, state.time]).toEqual([a, 9]);
});

test("at another frame rate the picture on show is edited, and the playhead stays where it stood", () => {
  Project.withComp(a, () => Object.assign(project.comp, { fps: 12 }));
  const host = project.layers.find(({ id }) => id === chain[0])!;
  // The clip starts in the middle of frame 8 of the nested composition.
  Object.assign(host, { start: 2, srcOffset: 8.4 / 12 });
  // Frame 61 of C1 is 1/30 second after the clip's start, so A is at frame 8.4 + 0.4 = 8.8, and
  // frame 8 is on show. Frame 62 gives 9.2, so frame 9.
  for (const [frame, child] of [
    [60, 8],
    [61, 8],
    [62, 9],
    [64, 10],
  ] as const) {
    state.time = frame / 30;
    Inplace.enter("C1", [host.id]);
    expect(Math.round(state.time * 12 * 1000) / 1000).toBe(child);
    // Frame 8 of A begins 0.4 / 12 second before the clip does, so a plain conversion would give
    // about 1.967.
    expect(Inplace.hostTime()).toBeGreaterThanOrEqual(2);
    Inplace.exit();
    expect(state.time).toBe(frame / 30);
  }
  Inplace.enter("C1", [host.id]);
  // The playhead has moved, so the stored time no longer applies. Frame 11 of A converts to frame
  // 66.5 of C1, which is rounded up to 67.
  state.time = 11 / 12;
  Inplace.exit();
  expect(state.time).toBeCloseTo(67 / 30, 9);
});

test("a way that does not lead to a composition is refused, and the same one again changes nothing", () => {
  const loop = Project.withComp(b, () => nest("C1", 0)).id;
  // In turn: an unknown layer, a layer of A instead of C1, a path that leads back to C1, and an
  // empty path.
  const refused = [["L99"], [layerIn(a).id], [...chain, loop], []];
  expect(refused.map((one) => Inplace.enter("C1", one))).toEqual([false, false, false, false]);
  // The path from A to B exists, but the viewer shows C1.
  expect(Inplace.enter(a, chain.slice(1))).toBe(false);
  const emit = vi.spyOn(App, "emit");
  Inplace.enter("C1", chain);
  const calls = emit.mock.calls.length;
  // The array is evaluated from left to right, so the events are counted after the repeated call.
  expect([Inplace.enter("C1", chain), emit.mock.calls.length]).toEqual([true, calls]);
});

test("entering and leaving leaves no trace in the document", () => {
  // `savedAt` is blanked because it may differ between two calls.
  const before = [Project.snapshot(), { ...Project.toJSON(), savedAt: "" }] as const;
  Inplace.enter("C1", chain);
  const inside = Project.snapshot();
  expect(inside.equals(before[0])).toBe(true);
  expect({ ...Project.toJSON(), savedAt: "" }).toEqual(before[1]);
  Inplace.exit();
  expect([Project.snapshot().equals(inside), state.dirty]).toEqual([true, false]);
});

test("undo goes on in the same composition, or ends when its layer is gone", () => {
  const added = App.edit("Thêm", () => nest(b, 0));
  Inplace.enter("C1", chain);
  const { id } = layerIn(b);
  App.setSelection([id]);
  App.edit("Dời", () => (App.getLayer(id)!.pos[0] = 77));
  History.undo();
  // The playhead was at 0, before the clip of A, so B opened at its start, which is 2.5 in C1.
  expect([...place(), state.selection]).toEqual([b, "C1", 0, 3 - 0.5, [id]]);
  expect(App.getLayer(id)!.pos[0]).not.toBe(77);
  History.redo();
  expect([project.openId, App.getLayer(id)!.pos[0]]).toEqual([b, 77]);
  Inplace.enter("C1", [added.id]);
  // The first undo takes back the move to 77, the second the added layer through which B is being
  // edited. The path then no longer resolves, so C1 stays open.
  History.undo();
  History.undo();
  expect([project.openId, Inplace.st]).toEqual(["C1", null]);
});

test("what the timeline shows unfolded survives undo", () => {
  const [host] = project.layers;
  App.edit("Dời", () => (host!.pos[0] = 5));
  // The switch is set outside `App.edit` and after the step that is undone.
  Inplace.toggle(host!);
  History.undo();
  expect(Inplace.isOpen(project.layers[0]!)).toBe(true);
  expect(state.dirty).toBe(true);
});

test("opening a composition ends it; through an edited layer the path leads on from there", () => {
  state.time = 5;
  Inplace.enter("C1", chain.slice(0, 1));
  const host = App.getLayer(chain[1])!;
  Project.openComp(b, { fromLayer: host });
  // The playhead was at 3.5 in A, and the clip of B starts at 1 there.
  expect([project.nav, state.time, Inplace.st]).toEqual([["C1", a, b], 2.5, null]);
  Project.openComp("C1");
  expect(state.time).toBe(5);
  Inplace.enter("C1", chain);
  Project.openComp("C1", { path: ["C1"] });
  expect([place(), state.selection]).toEqual([["C1", "C1", 5, 5], []]);
});

test("a cut clip that is lengthened by an edit inside it brings back what the cut took, in the same step", () => {
  const host = project.layers.find(({ id }) => id === chain[0])!;
  Project.withComp(a, () => clip({ name: "xa", start: 6, dur: 2 }));
  const second = App.edit("Chia", () => Project.split(host, 6))!;
  App.edit("Xóa", () => Project.removeLayers([second.id]));
  const names = () => Project.getCompData(a)!.layers.map(({ name }) => name);
  // "xa" is already missing here: the remaining clip ends at 6, which is 4.5 in A, and "xa" starts
  // at 6 in A.
  const before = names();
  Inplace.enter("C1", [host.id]);
  App.edit("Dài", () => lengthen(a, 9, { host }));
  expect(names()).toEqual([...before, "xa"]);
  History.undo();
  expect(names()).toEqual(before);
});

test("only a load that goes on ends it", () => {
  const document = JSON.parse(JSON.stringify(Project.toJSON()));
  Inplace.enter("C1", chain);
  const { st } = Inplace;
  expect(() => Project.loadJSON({ format: "Khác" } as never)).toThrow();
  const restoreMedia = () => {
    throw new Error("hỏng");
  };
  // The message shows that loading got as far as `restoreMedia`, later than the format error
  // above.
  expect(() => Project.loadJSON(document, { restoreMedia })).toThrow("hỏng");
  expect([Inplace.st, project.openId]).toEqual([st, b]);
  Project.loadJSON(document);
  expect([Inplace.st, project.openId]).toEqual([null, "C1"]);
});

test("the composition on show cannot be removed while another one is edited", () => {
  Project.openComp(a);
  Inplace.enter(a, chain.slice(1));
  // A is no longer nested in C1, so that can't be why its removal is refused.
  Project.withComp("C1", () => Project.removeLayers([chain[0]!]));
  expect(Project.removeComp(a)).toBe(false);
});

test("what works in another composition for a moment puts everything back, also after an error", () => {
  Inplace.enter("C1", chain.slice(0, 1));
  state.time = 3;
  const { st } = Inplace;
  const seen = () => [project.openId, state.time, Inplace.ctxKey(), Inplace.active()];
  // 3 + 1.5 = 4.5 in C1; for the next call, 4.5 - 2.5 = 2 in B.
  expect(Inplace.asHost(seen)).toEqual(["C1", 4.5, "", false]);
  expect(Inplace.inChild("C1", chain, 4.5, seen)).toEqual([b, 2, chain.join(), false]);
  // `seen` returns an array, so undefined means that it wasn't called.
  expect(Inplace.inChild("C1", ["L99"], 0, seen)).toBeUndefined();
  const fail = () => {
    throw new Error("x");
  };
  expect(() => Inplace.inChild("C1", chain, 0, fail)).toThrow("x");
  // `toBe` on the comparison demands the same `st` object, not just an equal one.
  expect([seen(), Inplace.st === st]).toEqual([[a, 3, chain[0], true], true]);
});
