import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { Anim } from "../anim/api";
import { clip, events, toast } from "../test-kit";
import { Project } from "./api";

beforeEach(() => {
  Project.newProject();
  App.project._timeStack = {};
  toast.mockClear();
});
afterEach(() => vi.restoreAllMocks());

test("a new project replaces everything that was open", () => {
  clip();
  Project.openComp(Project.createComp());
  App.state.time = 4;
  Project.newProject();
  const { comp, layers, store, nav, nextLayerId, nextCompId } = App.project;
  expect({ ...comp }).toMatchObject({ id: "C1", name: "Bố cục 1", fps: 30, duration: 10, autoFit: true });
  expect({ layers, store, nav, nextLayerId, nextCompId, time: App.state.time }).toEqual({
    layers: [],
    store: {},
    nav: ["C1"],
    nextLayerId: 1,
    nextCompId: 2,
    time: 0,
  });
});

test("ids skip the ones in use; counters rise above them", () => {
  Project.createComp();
  App.project.nextCompId = 2;
  expect([Project.allocCompId(), App.project.nextCompId]).toEqual(["C3", 4]);
  clip({ id: "L5" });
  clip({ id: "L12" });
  App.project.nextLayerId = 3;
  Project.syncIdCounters();
  expect(App.project.nextLayerId).toBe(13);
  expect(["C12", "L0", "abc", "x007"].map(Project.idNum)).toEqual([12, 0, 0, 7]);
});

test("a new composition takes the open one's settings and the next name", () => {
  Project.setComp({ width: 640, fps: 24, autoFit: false });
  Project.createComp({ name: "A", id: "C1" });
  const id = Project.createComp({ duration: 3 });
  expect(App.project.store[id]?.comp).toMatchObject({
    id: "C3",
    name: "Bố cục 3",
    width: 640,
    fps: 24,
    duration: 3,
    autoFit: false,
  });
});

test.each([
  [
    { width: 15.4, fps: 200, duration: 0 },
    { width: 16, fps: 120, duration: 0.1 },
  ],
  [
    { fps: 5, duration: 0 },
    { fps: 5, duration: 0.2 },
  ],
  [
    { height: 720.5, autoFit: 0 as never },
    { height: 721, autoFit: false },
  ],
  [
    { width: Number.NaN, duration: Number.NaN },
    { width: 16, duration: 0.1 },
  ],
])("settings %o are pulled to %o", (patch, result) => {
  Project.setComp(patch);
  expect(App.project.comp).toMatchObject(result);
});

test("at another frame rate clips and keyframes stand on its frames, without gaps, as after opening the file", () => {
  const cuts = [0, 1.1, 1.9, 2.5];
  const row = cuts.slice(1).map((end, i) => clip({ row: "R1", start: cuts[i]!, dur: end - cuts[i]! }));
  Anim.setKey(row[1]!, "opacity", 1.5 + 1 / 30, 0);
  Project.setComp({ fps: 24 });
  const frames = () => row.map((layer) => [layer.start, Project.layerEnd(layer)].map((t) => t * 24));
  const [a, b, end] = [26, 46, 60].map((frame) => expect.closeTo(frame, 6));
  expect(frames()).toEqual([
    [0, a],
    [a, b],
    [b, end],
  ]);
  expect(row[1]!.keys.opacity![0]!.t * 24).toBeCloseTo(37);
  const before = frames();
  Project.snapAllTiming();
  expect(frames()).toEqual(before);
});

test("of keyframes that come onto one frame, the one stays whose value was on show there", () => {
  const layer = clip({ start: 0, dur: 4 });
  for (const [frame, value] of [
    [0, 0],
    [10, 10],
    [11, 11],
    [12, 12],
    [14, 14],
    [16, 16],
  ] as const)
    Anim.setKey(layer, "opacity", frame / 30, value);
  for (const key of layer.keys.opacity!) key.interp = "hold";
  Project.setComp({ fps: 10 });
  // At 10 frames a second, the keyframes 11 and 12 both move to old frame 12, where the value of 12 is visible. The
  // keyframes 14 and 16 both move to old frame 15, where the value of 14 is still visible.
  expect(layer.keys.opacity!.map(({ t, v }) => [Math.round(t * 10), v])).toEqual([
    [0, 0],
    [3, 10],
    [4, 12],
    [5, 14],
  ]);
});

test("opening and going back keep playheads, path and the selected host", () => {
  const child = Project.createComp();
  const host = clip({ type: "comp", start: 4, srcOffset: 1, data: { compId: child } });
  App.state.time = 6;
  const seen = events();
  Project.openComp(child, { fromLayer: host });
  expect(seen).toEqual([
    "drag:interrupt",
    "comp:changed",
    "selection:changed",
    "project:changed",
    "nav:changed",
    "time:changed",
  ]);
  expect([App.state.time, App.project.nav]).toEqual([3, ["C1", child]]);
  expect(Project.closeComp()).toBe(true);
  expect([App.state.time, App.state.selection, App.project.nav]).toEqual([6, [host.id], ["C1"]]);
  expect(Project.closeComp()).toBe(false);
  const between = Project.createComp();
  Project.openComp(between);
  Project.openComp(child);
  Project.removeComp(between);
  expect([Project.closeComp(), App.project.nav]).toEqual([true, ["C1"]]);
});

test("a short clip keeps its length when it becomes a composition, which lasts longer", () => {
  const short = clip({ start: 9.8, dur: 0.2 });
  const host = Project.precompose([short])!;
  expect([host.start, host.dur]).toEqual([9.8, expect.closeTo(0.2)]);
  expect(Project.getCompData(host.data.compId as string)!.comp.duration).toBe(0.5);
});

test.each([
  [{ time: 99 }, 299 / 30],
  [{ time: 1.01 }, 1],
  [{}, 0],
])("a composition opened with %o starts at %s", (options, time) => {
  App.state.time = 2;
  Project.openComp(Project.createComp(), options);
  expect(App.state.time).toBeCloseTo(time);
});

test("opening another composition leaves the order of the table", () => {
  const ids = ["C1", Project.createComp(), Project.createComp()];
  Project.openComp(ids[1]!);
  expect([...App.project.comps.keys()]).toEqual(ids);
  expect(Object.keys(App.project.store)).toEqual([ids[0], ids[2]]);
  expect(Project.allComps().map((data) => data.id)).toEqual([ids[1], ids[0], ids[2]]);
});

test("work inside another composition is silent and always switches back", () => {
  const [a, b] = [Project.createComp(), Project.createComp()];
  const seen = events();
  const inner = Project.withComp(
    a,
    () => Project.withComp(b, () => App.project.comp.id) + App.project.comp.id,
  );
  expect(inner).toBe(b + a);
  const fail = () => {
    throw new Error("x");
  };
  expect(() => Project.withComp(a, fail)).toThrow("x");
  expect(() => Project.withComp("C99", () => {})).toThrow("C99");
  expect([App.project.comp.id, seen]).toEqual(["C1", []]);
});

test("a composition in use is kept, wherever the layer is", () => {
  const [used, holder, free] = [Project.createComp(), Project.createComp(), Project.createComp()];
  App.registerLayerType({ id: "switch", hostsComp: true });
  Project.withComp(holder, () => clip({ type: "switch", data: { compId: used } }));
  expect([used, "C1", "C99"].map((id) => Project.removeComp(id))).toEqual([false, false, false]);
  expect(toast.mock.calls).toEqual([["Bố cục đang được dùng trong một lớp, hãy xóa lớp đó trước.", "error"]]);
  expect(Project.removeComp(free)).toBe(true);
});

test("if only the hidden part of a cut clip needs a composition, the user is told which clip this is", () => {
  const [used, scene] = [Project.createComp(), Project.createComp()];
  Project.withComp(scene, () => {
    clip({ dur: 10 });
    clip({ type: "comp", start: 5, dur: 4, data: { compId: used } });
  });
  const first = clip({ type: "comp", name: "Cảnh", dur: 10, data: { compId: scene } });
  const second = App.edit("Cắt", () => Project.split(first, 4))!;
  const remove = () => [App.edit("Xóa", () => Project.removeComp(used)), toast.mock.lastCall?.[0]];
  expect(remove()).toEqual([false, "Bố cục đang được dùng trong một lớp, hãy xóa lớp đó trước."]);
  const { comp, layers } = Project.getCompData(second.data.compId)!;
  const user = layers.find(({ data }) => data.compId === used)!;
  App.edit("Xóa", () => Project.withComp(comp.id, () => Project.removeLayers([user.id])));
  expect(remove()).toEqual([false, 'Phần ẩn của clip đã cắt "Cảnh" vẫn cần bố cục này.']);
  App.edit("Xóa", () => Project.removeLayers([first.id, second.id]));
  expect(remove()).toEqual([
    false,
    `Phần ẩn của bố cục đã cắt "${Project.getCompData(scene)!.comp.name}" vẫn cần bố cục này.`,
  ]);
  App.edit("Xóa", () => [scene, comp.id].map(Project.removeComp));
  expect(remove()[0]).toBe(true);
});

test("containment is found through nested compositions; very deep nesting counts as a loop", () => {
  const ids = [...Array(12)].map(() => Project.createComp());
  const hosts = ids.slice(1).map((id, i) =>
    Project.withComp(ids[i]!, () => {
      clip({ type: "comp", data: { compId: id } });
      return clip({ type: "comp", data: { compId: id } });
    }),
  );
  expect(Project.compUses(ids[6]!, ids[9]!)).toBe(true);
  expect(Project.compUses(ids[6]!, "C1")).toBe(false);
  expect(Project.compUses(ids[0]!, "C1")).toBe(true);
  const path = Project.compPath(ids[2]!, ids[4]!);
  expect(path?.map((layer) => layer.data.compId)).toEqual([ids[3], ids[4]]);
  expect(Project.compPath(ids[4]!, ids[2]!)).toBeNull();
  expect(Project.compIdOf(hosts[3])).toBe(ids[3]);
});

test("a composition from a file without automatic duration keeps it off", () => {
  expect(Project.adoptComp({ name: "Cũ", custom: 1 } as never)).toMatchObject({
    name: "Cũ",
    custom: 1,
    fps: 30,
    autoFit: false,
  });
  expect(Project.adoptComp({ autoFit: 1 as never }).autoFit).toBe(true);
});
