import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer, MediaItem } from "../../../core/records";
import { clip, events, items, toast } from "../../test-kit";
import { documentSections, documentUpgrades, Project, type ProjectJSON } from "../api";

const init = vi.fn((layer: Layer) => {
  layer.rt.show = { mode: "", props: {} };
});
App.registerLayerType({ id: "film", init });
App.registerLayerType({ id: "canvas", init, serialize: () => ({ png: "data:" }) });

const copy = <T>(value: T): T => JSON.parse(JSON.stringify(value));
const saved = (): ProjectJSON => copy({ ...Project.toJSON(), savedAt: "" });
const document = (more: object = {}): ProjectJSON =>
  copy({ format: "Selvaro", version: 3, comp: { id: "C1" }, layers: [], ...more }) as never;

beforeEach(() => {
  vi.restoreAllMocks();
  init.mockClear();
  toast.mockClear();
  Project.newProject();
});

test("undo brings back the same runtime part, made anew only when its medium has another address", () => {
  items.set("m1", { id: "m1", url: "blob:1" } as MediaItem);
  const film = clip({ type: "film", data: { mediaId: "m1" } });
  const drawing = clip({ type: "canvas", data: { mediaId: "m1" } });
  for (const layer of [film, drawing]) Project.ensureRt(layer);
  const before = Project.snapshot();
  Project.removeLayers([film.id, drawing.id]);
  Project.restore(before);
  expect(App.project.layers.map(({ rt }) => rt)).toEqual([film.rt, drawing.rt]);
  expect(App.project.layers[0]!.rt).toBe(film.rt);
  expect(init).toHaveBeenCalledTimes(2);

  Project.removeLayers([film.id, drawing.id]);
  items.get("m1")!.url = "blob:2";
  Project.restore(before);
  expect(init).toHaveBeenCalledTimes(3);
  expect(init.mock.lastCall?.[0].id).toBe(film.id);
  expect(App.project.layers[1]!.rt).toBe(drawing.rt);
});

test("equal documents have equal snapshots; restoring gives the document, its counters and the selection", () => {
  const layer = clip({ name: "Chữ" });
  const before = Project.snapshot();
  App.setSelection([layer.id]);
  expect(Project.snapshot().equals(before)).toBe(true);
  expect(Project.snapshot().str).toBe(before.str);
  const selected = Project.snapshot();
  const inner = Project.createComp();
  Project.openComp(inner);
  clip();
  const after = Project.snapshot();
  expect(after.equals(before)).toBe(false);
  const next = App.project.nextLayerId;
  App.state.time = 3;
  Project.restore(selected);
  expect([App.project.openId, App.project.nav, App.state.selection, App.state.time]).toEqual([
    "C1",
    ["C1"],
    [layer.id],
    3,
  ]);
  expect(App.project.nextLayerId).toBe(next - 1);
  // The id of an undone composition isn't used again, because a copied layer may still refer to it.
  expect(Project.allocCompId()).not.toBe(inner);
  Project.restore(after);
  expect(Project.snapshot().equals(after)).toBe(true);
  expect(JSON.parse(after.str).comps[1].comp.id).toBe(inner);
});

test("saving and loading gives the same document with everything that other modules keep in it", () => {
  documentSections.add({ id: "brushes", save: () => ["b"], load: vi.fn() });
  clip({ name: "Nền", labelColor: "#b53838", own: { a: [1] } } as never);
  const inner = Project.createComp({ name: "Trong" });
  Project.openComp(inner);
  clip({ type: "canvas", start: 1 });
  App.Tracks.normalizeAll();
  const before = saved();
  expect(Object.keys(before).join()).toBe(
    "format,version,savedAt,comp,media,nextLayerId,nextCompId,rootId,layers,brushes,comps,openPath",
  );
  expect(before.comps![0]!.layers[0]!.data).toEqual({ png: "data:" });
  expect(before.layers[0]).not.toHaveProperty("rt");
  Project.newProject();
  Project.loadJSON(copy(before));
  expect(saved()).toEqual({ ...before, openPath: ["C1"] });
  expect([App.state.dirty, App.History.undoStack, App.project.openId]).toEqual([false, [], "C1"]);
  expect(documentSections.get("brushes")!.load).toHaveBeenLastCalledWith(["b"]);
  documentSections.remove("brushes");
});

test("no new medium or composition gets a number that a layer still names", () => {
  const names = (id: string, type: string, data: object) => ({ type, start: 0, dur: 1, id, data });
  App.Media._n = 0;
  const comps = [
    { comp: { id: "C2" }, layers: [names("L2", "image", { mediaId: "m12" })] },
    { comp: {}, layers: [names("L3", "comp", { compId: "C3" }), names("L4", "comp", { compId: "C9" })] },
  ];
  const media = [{ id: "m2", name: "a", svlComp: "C11" }];
  Project.loadJSON(document({ comps, layers: [names("L1", "video", { mediaId: "m5" })], media }));
  expect([...App.project.comps.keys()]).toEqual(["C1", "C2", "C4"]);
  expect([App.Media._n, Project.allocCompId()]).toEqual([12, "C12"]);
});

test("what older files lack is filled in", () => {
  const bare = { type: "text", start: 0, dur: 1 };
  const layers = [
    { ...bare, id: "L40", volume: "loud" },
    { ...bare, id: "L7", volume: 30, muted: 1, anchor: [5, 6] },
  ];
  const comps = [
    { comp: { id: "C9", autoFit: true } },
    { comp: { id: "C9", name: "Trùng" } },
    { comp: { id: "C1" } },
  ];
  Project.loadJSON(document({ format: "Kivrel", version: 2, rootId: "C4", comp: {}, layers, comps }));
  const [first, second] = App.project.layers;
  expect(first).toMatchObject({ volume: 100, muted: false, anchor: [0, 0], keys: { pos: [], opacity: [] } });
  expect(second).toMatchObject({ volume: 30, muted: true, anchor: [5, 6] });
  expect(App.project).toMatchObject({ rootId: "C4", nav: ["C4"], nextLayerId: 41, nextCompId: 10 });
  expect(App.project.comp.autoFit).toBe(false);
  expect([...App.project.comps.values()].map(({ comp }) => [comp.id, comp.autoFit])).toEqual([
    ["C4", false],
    ["C9", true],
    ["C2", false],
    ["C1", false],
  ]);
});

test("no plain field of a layer has a value that features can't work with", () => {
  const wrong = {
    parent: 5,
    matte: "L1",
    speed: "x",
    childShift: [1],
    row: {},
    flipH: "x",
    labelColor: "url(x)",
  };
  const bare = { type: "text", id: "L1" };
  const odd = {
    name: 5,
    fadeIn: "1",
    fadeOut: null,
    visible: 0,
    locked: "x",
    expanded: [],
    flipV: 1,
    ...wrong,
  };
  Project.loadJSON(document({ layers: [bare, { ...odd, type: "text", id: "L2" }] }));
  const [first, second] = App.project.layers;
  const whole = { name: expect.stringMatching(/./), fadeIn: 0, fadeOut: 0, locked: false, expanded: false };
  expect([first, second]).toMatchObject([
    { ...whole, visible: true },
    { ...whole, visible: false, flipV: true, row: expect.any(String) },
  ]);
  for (const field of Object.keys(wrong)) if (field !== "row") expect(second).not.toHaveProperty(field);
});

test("layers that share an id keep a runtime part each, also after an undo", () => {
  const twin = { type: "canvas", id: "L3", start: 0, dur: 1 };
  Project.loadJSON(document({ layers: [twin, twin], comps: [{ comp: { id: "C2" }, layers: [twin] }] }));
  const parts = () => Project.allLayers().map(({ rt }) => rt);
  expect(Project.allLayers().map(({ id }) => id)).toEqual(["L3", "L4", "L3"]);
  const before = parts();
  expect(new Set(before).size).toBe(3);
  Project.restore(Project.snapshot());
  expect(parts().map((rt) => before.indexOf(rt))).toEqual([0, 1, 2]);
});

test("absurd numbers in a file don't keep new layers, rows and compositions from getting ids of their own", () => {
  const layers = [
    { type: "text", id: "L99999999999999999999", start: 0, dur: 1, row: "R99999999999999999999" },
  ];
  Project.loadJSON(
    document({ layers, nextLayerId: 1e300, nextCompId: 1e21, comp: { id: "C1", nextRow: 1e300 } }),
  );
  const added = [Project.addLayer("text"), Project.addLayer("text")];
  expect(new Set(added.map(({ id }) => id)).size).toBe(2);
  expect(new Set(added.map(({ row }) => row)).size).toBe(2);
  expect(Project.createComp()).not.toBe(Project.createComp());
});

test("layers of unknown types are left out, and the user hears of it", () => {
  const log = vi.spyOn(console, "warn").mockImplementation(() => {});
  const layers = [{ type: "x" }, { type: "text", id: "L1", start: 0, dur: 1 }, { type: "y" }];
  Project.loadJSON(document({ layers }), { quiet: true });
  expect(App.project.layers.map(({ id }) => id)).toEqual(["L1"]);
  expect(log.mock.calls).toEqual([
    ["Bỏ qua lớp loại lạ:", "x"],
    ["Bỏ qua lớp loại lạ:", "y"],
  ]);
  expect(toast.mock.calls).toEqual([[expect.stringContaining("2 lớp"), "warn"]]);
});

test("what a newer version has saved beside the layers is saved again, but not into the next project", () => {
  Project.loadJSON(document({ notes: [1] }));
  expect(saved().notes).toEqual([1]);
  Project.newProject();
  expect(saved()).not.toHaveProperty("notes");
});

test("layers of unknown types return to their places with every save, also after undo", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const fields = {
    start: 0,
    dur: 1,
    row: "R1",
    data: { own: [1] },
    keys: { own: [{ id: "k9", t: 0, v: 1 }] },
  };
  const of = (type: string, id: string, more = {}) => ({ ...fields, type, id, ...more });
  const layers = [
    of("x", "L9"),
    of("text", "L1", { row: "R2" }),
    of("x", "L2"),
    of("y", "L3"),
    of("text", "L4"),
  ];
  const inner = {
    comp: { id: "C2", rows: { R1: { name: "Bóng" } } },
    layers: [of("x", "L5", { data: { compId: "C3" } })],
  };
  Project.loadJSON(document({ layers, comps: [inner, { comp: { id: "C3" } }] }));
  const ids = () =>
    saved()
      .layers.map(({ id }) => id)
      .join();
  expect(ids()).toBe("L9,L1,L2,L3,L4");
  expect(saved().layers[2]).toEqual(layers[2]);
  expect(saved().comps![0]).toMatchObject({ comp: { rows: inner.comp.rows }, layers: inner.layers });
  expect(saved().comp).not.toHaveProperty("aside");
  expect(App.edit("Thêm", () => Project.addLayer("text")).id).toBe("L10");
  expect([Project.removeComp("C3"), Project.removeComp("C1")]).toEqual([false, false]);
  App.History.undo();
  App.edit("Xóa", () => {
    Project.removeLayers(["L1"]);
    Project.removeComp("C2");
  });
  expect([ids(), saved().comps!.length]).toEqual(["L9,L4,L2,L3", 1]);
  App.History.undo();
  expect([ids(), saved().comps![0]!.layers]).toEqual(["L9,L1,L2,L3,L4", inner.layers]);
});

test("undo leaves clips unfolded and shy rows hidden as the user sees them now", () => {
  const [layer, gone] = [clip({ expanded: true }), clip({ expanded: true })];
  App.edit("Xóa", () => Project.removeLayers([gone.id]));
  layer.expanded = false;
  App.project.comp.shyHide = true;
  App.edit("Chỉ mở", () => (layer.expanded = true));
  expect(App.History.undoStack).toHaveLength(1);
  layer.expanded = false;
  App.History.undo();
  expect([App.project.layers.map(({ expanded }) => expanded), App.project.comp.shyHide]).toEqual([
    [false, true],
    true,
  ]);
});

test("the new document is announced once it is complete, missing media last", () => {
  const seen = events();
  const upgrade = vi.fn(() => void seen.push("upgrade"));
  const remove = documentUpgrades.add({ id: "test", run: upgrade });
  documentSections.add({ id: "late", late: true, save: () => undefined, load: () => void seen.push("late") });
  Project.loadJSON(document({ media: [{ id: "m1" }, { id: "m2" }] }));
  remove();
  documentSections.remove("late");
  expect(seen.join(" ")).toBe(
    "drag:interrupt media:released upgrade history:changed dirty:changed comp:changed media:changed nav:changed comps:changed " +
      "selection:changed project:changed late project:loaded",
  );
  expect(App.emit).toHaveBeenLastCalledWith("project:loaded", { missing: 2 });
  expect(toast).toHaveBeenCalledExactlyOnceWith(
    "Dự án cần nhập lại 2 tệp media (cùng tên) để hiện hình. Dùng Tệp > Liên kết lại media...",
    "warn",
  );
});

test("a file that cannot be loaded leaves the open project as it was", () => {
  items.set("m1", { id: "m1", url: "blob:1" } as MediaItem);
  clip();
  App.edit("Thêm", () => clip({ start: 9 }));
  const before = saved();
  const restoreMedia = () => {
    items.clear();
    throw new Error("hỏng");
  };
  const broken = { layers: [{ type: "text", id: "L1", keys: { pos: 5 } }] };
  expect(() => Project.loadJSON(null)).toThrow("Tệp không phải dự án Kivrel (.kivrel / .svl)");
  expect(() => Project.loadJSON(document({ format: "Khác" }))).toThrow("Kivrel");
  expect(() => Project.loadJSON(document(), { restoreMedia })).toThrow("hỏng");
  expect(() => Project.loadJSON(document({ layers: 5 }))).toThrow();
  expect(() => Project.loadJSON(document({ comps: [null] }))).toThrow();
  expect(() => Project.loadJSON(document(broken), { restoreMedia })).toThrow();
  expect(saved()).toEqual(before);
  expect([App.History.undoStack.length, App.state.dirty]).toEqual([1, true]);
});

test("damaged values of a file take their defaults, and the rest of it stays", () => {
  const key = { id: "k1", t: 0, v: 5 };
  const layer = {
    ...clip({ name: "Chữ", rotation: 30 }),
    scale: -1,
    pos: [1, null],
    keys: { rotation: [null, key, { id: "k2" }], opacity: 7 },
    data: "?",
    labelColor: "red;position:fixed",
  };
  const comp = { id: "C1", width: "x", height: 500, fps: 0, duration: null, rows: { R1: null } };
  Project.loadJSON(document({ comp, layers: [layer] }));
  expect(App.project.comp).toMatchObject({ width: 1920, height: 500, fps: 30, duration: 10 });
  expect(App.project.layers[0]).toMatchObject({
    name: "Chữ",
    rotation: 30,
    scale: [100, 100],
    pos: [0, 0],
    keys: { rotation: [key], opacity: [] },
    data: {},
  });
  expect(App.project.layers[0]).not.toHaveProperty("labelColor");
});
