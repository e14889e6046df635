/*
 * Runs the brush library with the real model, engine and brush tool and checks it through its
 * public methods, through localStorage and through saved projects. The toast function is replaced,
 * so the tests can read messages instead of seeing them. Presets and the open project are reset
 * before each test, but module state such as the warning about a full store lasts for the whole
 * run.
 */
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../tools/brush";
import "../brushes";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { Brush } from "../../../tools/brush/api";
import { UI } from "../../../ui/api";
import { BrushLib } from "../brush-library-api";
import { restoreLibrary } from "./store";

const toast = vi.fn();
UI.toast = toast;
/**
 * Returns the messages since the last call: `splice(0)` also empties the list of calls.
 */
const said = () => toast.mock.calls.splice(0).map(([text]) => text);
const names = () => BrushLib.all().map(({ name }) => name);
/**
 * The listener in the library keeps a preset only if `box` is set; the stroke itself isn't read
 * there, so null will do.
 */
const painted = () =>
  App.emit("brush:stroke", {
    kind: "brush",
    box: { x0: 0, y0: 0, x1: 1, y1: 1 },
    layerId: "L1",
    stroke: null as never,
  });
/**
 * `all()` puts the built-in presets first, so `slice(BUILTIN_COUNT)` leaves the user's own.
 */
const BUILTIN_COUNT = 11;

beforeEach(() => {
  // `remove` assigns a new array to `BrushLib.user`, so this loop goes on over the old one and
  // skips nothing.
  for (const { id } of BrushLib.user) BrushLib.remove(id);
  BrushLib.favs = {};
  BrushLib.resetDefaults("brush");
  App.Project.newProject();
  // Drops messages that the reset itself may have caused.
  said();
});

test("presets of the user: free names, favourites, and back after a reload right after the change", () => {
  expect(names().slice(0, 7).join(", ")).toBe(
    "Bút chì, Bút mực, Bút lông, Phun mềm (Airbrush), Phun sơn, Cọ viền hoạt hình, Tẩy mềm",
  );
  BrushLib.apply("but-muc", "brush");
  Brush.set("brush", "size", 33);
  const id = BrushLib.saveCurrent("brush", " Của tôi ");
  BrushLib.saveCurrent("brush", "Của tôi");
  BrushLib.toggleFav(id);
  expect([names().slice(BUILTIN_COUNT), Brush.dirty.brush]).toEqual([["Của tôi", "Của tôi 2"], false]);
  // `pagehide` stores at once, without waiting for the 150 ms delay of `storeSoon`.
  window.dispatchEvent(new Event("pagehide"));
  // Emptying the lists in memory stands for a reload: what comes back can only be from the store.
  BrushLib.user = [];
  BrushLib.favs = {};
  Brush.reset("brush");
  restoreLibrary();
  // The size 33 is the edit, while `taperIn` 20 comes from the preset "but-muc" that was applied
  // before it.
  expect(BrushLib.get(id)).toMatchObject({ fav: true, params: { size: 33, taperIn: 20 } });
  expect([Brush.get("brush").size, BrushLib.rename("but-chi", "x"), BrushLib.remove("but-chi")]).toEqual([
    33,
    false,
    false,
  ]);
});

test("what another window has stored meanwhile stays", () => {
  const id = BrushLib.saveCurrent("brush", "Ở đây");
  // Storing now gives the later merge a known state to compare with, before the other window's
  // entry is written.
  BrushLib.flush();
  const KEY = "svl.brush.v1";
  const stored = JSON.parse(localStorage.getItem(KEY)!);
  const theirs = { ...stored.user[0], id: "khác", name: "Ở kia" };
  localStorage.setItem(KEY, JSON.stringify({ ...stored, user: [...stored.user, theirs], favs: { khác: 1 } }));
  // Without a change of its own, this window's `flush` would return early and merge nothing.
  BrushLib.rename(id, "Tên mới");
  BrushLib.flush();
  const { user, favs } = JSON.parse(localStorage.getItem(KEY)!);
  expect([user.map(({ name }: { name: string }) => name), favs]).toEqual([["Tên mới", "Ở kia"], { khác: 1 }]);
  expect(names().slice(BUILTIN_COUNT)).toEqual(["Tên mới", "Ở kia"]);
});

test("a full store is told once, and the presets stay for the session", () => {
  const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("đầy", "QuotaExceededError");
  });
  // Both rounds fail to write, but the second finds `hasWarned` set, so a single message is
  // expected.
  for (const name of ["A", "B"]) {
    BrushLib.saveCurrent("brush", name);
    BrushLib.flush();
  }
  full.mockRestore();
  expect([said(), names().slice(BUILTIN_COUNT)]).toEqual([
    [expect.stringContaining("Hãy xuất chúng ra tệp")],
    ["A", "B"],
  ]);
});

test("files bring what is new: nothing twice, fresh ids for other brushes of the same id", () => {
  const id = BrushLib.saveCurrent("brush", "A");
  const file = JSON.parse(JSON.stringify(BrushLib.exportData()));
  BrushLib.remove(id);
  // The export also holds the built-in presets, which are found again by id and parameters. So the
  // first import adds just the removed "A", and the second adds nothing.
  expect([BrushLib.importData(file), BrushLib.importData(file)]).toEqual([1, 0]);
  // The first entry shares id and name with a built-in preset but has other parameters, so it is
  // added under a new id and as "Phát sáng 2". The second has no `params` and is left out, which
  // gives a count of 1.
  const other = {
    format: "vqbrush",
    presets: [{ id: "phat-sang", name: "Phát sáng", params: { size: 5 } }, { id: "x" }],
  };
  expect(BrushLib.importData(other)).toBe(1);
  expect(BrushLib.all().at(-1)).toMatchObject({
    name: "Phát sáng 2",
    source: "import",
    params: { size: 5, flow: 100 },
  });
  expect(() => BrushLib.importData({ presets: [] })).toThrow("Tệp không phải .vqbrush");
});

test("a preset whose id and name are no texts gets others, and can be stored and written", () => {
  // `null` and 7 have no `params` and are dropped. In the third entry, id and name turn into empty
  // texts, so it gets a fresh id and the default name.
  BrushLib.importData({
    format: "vqbrush",
    presets: [null, 7, { id: 7, name: { a: 1 }, params: { size: 5 } }],
  });
  const { id, name } = BrushLib.all().at(-1)!;
  expect([typeof id, name]).toEqual(["string", "Preset nhập"]);
});

test("a preset that was changed after a project had used it comes with the project only once", () => {
  const id = BrushLib.saveCurrent("brush", "Riêng");
  painted();
  const saved = App.Project.toJSON().brushes;
  Brush.set("brush", "size", 77);
  // The library now has size 77 under this id, while `saved` still holds the earlier parameters.
  BrushLib.updateFromCurrent(id);
  // The first import finds no equal parameters and adds "Riêng 2"; the next two find that preset
  // and add nothing.
  expect([1, 2, 3].map(() => BrushLib.projectImport(saved))).toEqual([1, 0, 0]);
  expect(names().slice(BUILTIN_COUNT)).toEqual(["Riêng", "Riêng 2"]);
  // With another name and id, the preset can be recognised by its parameters alone, which is
  // allowed for presets from projects.
  BrushLib.rename(BrushLib.user.at(-1)!.id, "Cũ");
  expect(BrushLib.projectImport(saved)).toBe(0);
});

test("a project carries the presets that its strokes used to other machines", () => {
  // The default brush isn't a preset of the library, so this stroke leaves no copy in the project.
  painted();
  expect("brushes" in App.Project.toJSON()).toBe(false);
  const id = BrushLib.saveCurrent("brush", "Riêng");
  painted();
  const saved = App.Project.toJSON();
  expect(saved.brushes).toMatchObject([{ id, name: "Riêng" }]);
  // Without the preset, this library is like that of another machine.
  BrushLib.remove(id);
  App.Project.loadJSON(JSON.parse(JSON.stringify(saved)));
  expect([names().at(-1), said().at(-1)]).toEqual([
    "Riêng",
    'Dự án có 1 preset cọ mới → đã thêm vào bảng "Cọ vẽ"',
  ]);
  // The id was free, so the preset kept it, and loading noted it as used, so the project still
  // carries it when saved again.
  expect(App.Project.toJSON().brushes).toMatchObject([{ id }]);
  App.Project.newProject();
  expect("brushes" in App.Project.toJSON()).toBe(false);
});
