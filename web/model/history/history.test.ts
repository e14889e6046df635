import { beforeEach, expect, test, vi } from "vitest";
import { App, type EditOptions } from "../../core/app";
import type { ProjectChange } from "../../core/events";
import { Project } from "../project/api";
import { clip, events, toast } from "../test-kit";
import { commitWorks, History, type HistoryEntry } from "./api";

const dragged = vi.hoisted(() => ({ number: 0 }));
vi.mock("../../ui/drag", () => ({ dragNumber: () => dragged.number }));

const step = (label: string, more: Partial<HistoryEntry> = {}): HistoryEntry => ({
  label,
  undo: vi.fn(),
  redo: vi.fn(),
  ...more,
});
const labels = () => History.undoStack.map(({ label }) => label);
const move = (label: string, x: number, coalesce?: string) =>
  App.edit(label, () => (App.project.layers[0]!.pos[0] = x), { coalesce });
const x = () => App.project.layers[0]!.pos[0];

beforeEach(() => {
  vi.restoreAllMocks();
  vi.useFakeTimers();
  toast.mockClear();
  Project.newProject();
  App.edit("Tạo", () => clip({ pos: [0, 0] }));
  App.History.clear();
  App.markDirty(false);
});

test("steps go back and forth, and an edit without change keeps what can be redone", () => {
  move("Một", 1);
  move("Hai", 2);
  History.undo();
  expect([x(), labels(), App.state.dirty]).toEqual([1, ["Một"], true]);
  expect(toast).toHaveBeenLastCalledWith("Hoàn tác: Hai");
  const seen = events();
  move("Không đổi", 1);
  expect(seen).toEqual([]);
  History.redo();
  expect(x()).toBe(2);
  expect(toast).toHaveBeenLastCalledWith("Làm lại: Hai");
  History.undo();
  History.undo();
  History.undo();
  expect(x()).toBe(0);
  expect(toast).toHaveBeenCalledTimes(4);
  move("Khác", 5);
  expect([labels(), History.redoStack]).toEqual([["Khác"], []]);
});

test("edits of one key that follow each other quickly are one step", () => {
  move("Vị trí", 1, "pos");
  vi.advanceTimersByTime(900);
  move("Vị trí khác", 2, "pos");
  vi.advanceTimersByTime(999);
  move("Vị trí", 3, "pos");
  vi.advanceTimersByTime(1000);
  move("Sau", 4, "pos");
  expect(labels()).toEqual(["Vị trí", "Sau"]);
  History.undo();
  expect(x()).toBe(3);
  move("Vị trí", 7, "pos");
  expect([labels(), History.redoStack]).toEqual([["Vị trí", "Vị trí"], []]);
  History.undo();
  History.undo();
  expect(x()).toBe(0);
});

test("a transaction taken back leaves the document of its beginning, and no step", () => {
  move("Một", 1);
  move("Hai", 2);
  History.undo();
  const tx = History.begin("Kéo");
  App.project.layers[0]!.pos[0] = 7;
  move("Bên trong", 8);
  tx.takeBack();
  tx.commit();
  expect([x(), labels(), History.open]).toEqual([1, ["Một"], 0]);
});

const endDrag = (cancelled = false) => {
  dragged.number = 0;
  App.emit("drag:ended", { cancelled });
};

test("a cancelled drag leaves no step, and what could be redone before it", () => {
  move("Một", 1);
  move("Hai", 2);
  History.undo();
  dragged.number = 3;
  for (const x of [5, 6]) move("Kéo", x, "pos");
  endDrag(true);
  expect([x(), labels(), History.open]).toEqual([1, ["Một"], 0]);
  History.redo();
  expect(x()).toBe(2);
});

test("a drag is one edit however long it pauses, and rules see only where it ends", () => {
  const [background, text] = [App.project.layers[0]!, clip({ start: 5, dur: 2, row: "R1" })];
  Object.assign(background, { start: 0, dur: 5, row: "R1" });
  App.edit("Xếp", () => {});
  const { row } = text;
  const told = vi.fn();
  const off = App.on("project:changed", told);
  dragged.number = 1;
  const look = vi.spyOn(Project, "snapshot");
  for (const start of [3, 0, 6]) {
    App.edit("Dời", () => App.edit("Trong", () => (text.start = start)), { coalesce: "start" });
    vi.advanceTimersByTime(5000);
  }
  expect([told.mock.calls.length, look.mock.calls.length]).toEqual([3, 1]);
  endDrag();
  off();
  expect([look.mock.calls.length, text.row, row]).toEqual([2, row, "R1"]);
  expect(labels().at(-1)).toBe("Dời");
  App.edit("Dời", () => (text.start = 7), { coalesce: "start" });
  History.undo();
  expect(App.getLayer(text.id)!.start).toBe(6);
  History.undo();
  expect(App.getLayer(text.id)!.start).toBe(5);
});

test("undo during a drag takes back the drag; its later steps are a new edit", () => {
  move("Trước", 1);
  dragged.number = 2;
  move("Kéo", 5, "pos");
  History.undo();
  expect(x()).toBe(1);
  move("Kéo", 6, "pos");
  endDrag();
  expect([x(), labels()]).toEqual([6, ["Trước", "Kéo"]]);
});

test("work that belongs to the edit runs in its order and lands in the step", () => {
  const seen: string[] = [];
  const removals = [
    commitWorks.add({ id: "b", order: 20, run: () => void seen.push("b") }),
    commitWorks.add({
      id: "a",
      order: 10,
      begin: () => x(),
      run: (before) => {
        seen.push(`a${before}`);
        App.project.layers[0]!.opacity = 50;
      },
    }),
  ];
  App.project.layers[0]!.row = undefined;
  move("Dời", 1);
  for (const remove of removals) remove();
  expect(seen).toEqual(["a0", "b"]);
  History.undo();
  History.redo();
  expect(App.project.layers[0]).toMatchObject({ opacity: 50, row: expect.stringMatching(/^R\d/) });
});

test("an edit or a drag can be undone although a part of the work at its end fails", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const remove = commitWorks.add({
    id: "broken",
    run() {
      throw new Error("x");
    },
  });
  move("Dời", 1);
  const drag = History.begin("Kéo");
  App.project.layers[0]!.pos = [2, 0];
  drag.commit();
  remove();
  expect([labels(), log.mock.calls.length]).toEqual([["Dời", "Kéo"], 2]);
  History.undo();
  expect(x()).toBe(1);
});

test("plugins that replace `begin` take part in every edit, and a drag is one", () => {
  const { begin } = History;
  const work = vi.fn(() => App.project.layers[0]!.pos[1]++);
  vi.spyOn(History, "begin").mockImplementation((label) => {
    const transaction = begin(label);
    const { commit } = transaction;
    return Object.assign(transaction, {
      commit: (options?: EditOptions) => {
        work();
        return commit.call(transaction, options);
      },
    });
  });
  const place = () => App.project.layers[0]!.pos;
  move("Một", 1, "pos");
  move("Hai", 2, "pos");
  App.edit("Ngoài", () => App.edit("Trong", () => (place()[0] = 3), { coalesce: "pos" }), { whole: true });
  dragged.number = 1;
  for (const x of [4, 5]) move("Kéo", x, "pos");
  expect(place()).toEqual([5, 3]);
  endDrag();
  expect([place(), labels()]).toEqual([
    [5, 4],
    ["Một", "Ngoài", "Kéo"],
  ]);
  for (const before of [
    [3, 3],
    [2, 2],
    [0, 0],
  ]) {
    History.undo();
    expect(place()).toEqual(before);
  }

  work.mockImplementation(() => {
    throw new Error("x");
  });
  vi.spyOn(console, "error").mockImplementation(() => {});
  expect(() => move("Hỏng", 6)).toThrow("x");
  dragged.number = 2;
  move("Kéo", 7, "pos");
  endDrag();
  expect([place(), labels(), History.open]).toEqual([[0, 0], [], 0]);
});

test("a failing edit leaves nothing behind, and its error reaches the caller", () => {
  move("Một", 1);
  move("Hai", 2);
  History.undo();
  App.markDirty(false);
  const fail = (coalesce?: string) => () =>
    App.edit(
      "Hỏng",
      () => {
        clip();
        move("Bên trong", 9);
        throw new Error("x");
      },
      { coalesce },
    );
  expect(fail()).toThrow("x");
  expect([x(), App.project.layers.length, labels(), History.open]).toEqual([1, 1, ["Một"], 0]);
  History.redo();
  expect(x()).toBe(2);

  dragged.number = 3;
  move("Kéo", 5, "pos");
  expect(fail("pos")).toThrow("x");
  dragged.number = 0;
  expect([x(), labels()]).toEqual([2, ["Một", "Hai"]]);
});

test("an edit tells of itself once, after its step stands; a drag tells of every motion", () => {
  const told: [ProjectChange, string | undefined][] = [];
  const off = App.on("project:changed", (change) => told.push([change, labels().at(-1)]));
  App.edit("Ngoài", () => {
    Project.setProp(App.project.layers[0]!, "opacity", 50);
    App.edit("Trong", () => Project.addLayer("text"));
  });
  App.edit("Không đổi", () => {});
  App.edit("Giá trị", () => (App.project.layers[0]!.opacity = 7), { change: { source: "prop" } });
  const drag = History.begin("Kéo");
  History.announce({ source: "canvas" });
  App.project.layers[0]!.opacity = 9;
  drag.commit({ change: { source: "canvas" } });
  expect(() =>
    App.edit("Hỏng", () => {
      Project.addLayer("text");
      throw new Error("x");
    }),
  ).toThrow("x");
  off();
  expect(told).toEqual([
    [{ structure: true }, "Ngoài"],
    [{ source: "prop" }, "Giá trị"],
    [{ source: "canvas" }, "Giá trị"],
    [{ source: "canvas" }, "Kéo"],
    [{ structure: true, restored: true }, "Kéo"],
  ]);
});

test("a transaction that outlives its project records nothing", () => {
  const drag = History.begin("Kéo");
  expect(History.open).toBe(1);
  Project.newProject();
  clip();
  expect(drag.commit()).toBe(false);
  expect([labels(), History.open]).toEqual([[], 0]);
  const second = History.begin("Kéo");
  second.cancel();
  expect([second.commit(), History.open, App.state.dirty]).toEqual([false, 0, false]);
});

test("undo in the middle of a drag takes back the drag, and letting go records nothing", () => {
  move("Trước", 1);
  const drag = History.begin("Kéo");
  const [dragged] = App.project.layers;
  dragged!.pos[0] = 5;
  History.redo();
  History.undo();
  expect([x(), labels()]).toEqual([1, ["Trước"]]);
  dragged!.pos[0] = 6;
  expect([drag.commit(), x(), labels()]).toEqual([false, 1, ["Trước"]]);
  History.redo();
  expect([x(), labels()]).toEqual([5, ["Trước", "Kéo"]]);
});

test("undo does not take back the edits that others made during a transaction", () => {
  History.begin("Quên");
  move("Một", 1);
  move("Hai", 2);
  History.undo();
  expect([x(), labels(), History.open]).toEqual([1, ["Một"], 0]);
});

test("the stack keeps the newest steps, and steps of one group merge also when it is full", () => {
  for (let i = 0; i < 121; i++) History.push(step(`${i}`));
  expect([History.undoStack.length, labels()[0]]).toEqual([120, "1"]);
  const since = History.undoStack.at(-1);
  const before = x();
  move("Chèn", 1);
  move("Chuyển động", 2);
  History.mergeTop(since, "Chèn + chuyển động");
  expect(labels().slice(-2)).toEqual(["120", "Chèn + chuyển động"]);
  History.undo();
  expect(x()).toBe(before);
  History.redo();
  expect(x()).toBe(2);
  History.trim(20);
  expect([History.undoStack.length, labels().at(-1)]).toEqual([20, "Chèn + chuyển động"]);
});

test("an edit inside another one is part of its step, with what was chained to it", () => {
  move("Trước", 1);
  const seen: string[] = [];
  App.edit("Ngoài", () => {
    App.project.layers[0]!.pos[0] = 2;
    move("Trong", 3);
    const log = { undo: () => seen.push(`-${x()}`), redo: () => seen.push(`+${x()}`) };
    History.chain(History.undoStack.at(-1)!, log as never);
    move("Trong nữa", 4);
  });
  expect([x(), labels()]).toEqual([4, ["Trước", "Ngoài"]]);
  History.undo();
  History.redo();
  History.undo();
  expect([x(), seen]).toEqual([1, ["-1", "+4", "-1"]]);
  App.edit("Không đổi", () => {
    move("Đi", 5);
    move("Về", 1);
  });
  expect(labels()).toEqual(["Trước"]);
});

test("the edits inside a whole one are looked at once, and fail together", () => {
  move("Trước", 1);
  const look = vi.spyOn(Project, "snapshot");
  const told = vi.fn();
  const off = App.on("project:changed", told);
  const both = (last: () => void) =>
    App.edit(
      "Cả hai",
      () => {
        App.edit("Thêm", () => clip({ row: undefined }));
        expect(App.project.layers[0]!.row).toMatch(/^R/);
        App.edit("Nữa", last);
      },
      { whole: true },
    );
  both(() => clip());
  expect([look.mock.calls.length, told.mock.calls.length, labels()]).toEqual([2, 1, ["Trước", "Cả hai"]]);
  off();
  const fail = () => {
    throw new Error("x");
  };
  expect(() => both(fail)).toThrow("x");
  expect([App.project.layers.length, labels()]).toEqual([3, ["Trước", "Cả hai"]]);
  History.undo();
  expect(App.project.layers.length).toBe(1);
  move("Sau", 2);
  expect(labels()).toEqual(["Trước", "Sau"]);
});

test("the oldest steps go when all together hold too much, the newest one never", () => {
  vi.spyOn(History, "maxBytes", "get").mockReturnValue(10);
  for (const [label, _bytes] of Object.entries({ a: 6, b: 0, c: 4, d: 3 }))
    History.push(step(label, { _bytes }));
  expect(labels()).toEqual(["b", "c", "d"]);
  History.push(step("e", { _bytes: 50 }));
  expect(labels()).toEqual(["e"]);
  const removed = { width: 2, height: 2 } as OffscreenCanvas;
  App.project.layers[0]!.rt.canvas = removed;
  App.edit("Xóa lớp", () => Project.removeLayers([App.project.layers[0]!.id]));
  expect(History.undoStack.at(-1)?._bytes).toBe(16);
});

test("merged steps of different kinds play in their order", () => {
  const seen: string[] = [];
  const noting = (name: string) =>
    step(name, { undo: () => seen.push(`-${name}`), redo: () => seen.push(`+${name}`) } as never);
  const a = History.push(noting("a"));
  const b = History.push(noting("b"));
  History.chain(b, { undo: () => seen.push("-log"), redo: () => seen.push("+log") });
  History.push(noting("sai"));
  History.replaceTop(noting("c"));
  History.mergeTop(a);
  expect(labels()).toEqual(["a", "b"]);
  History.undo();
  History.redo();
  expect(seen).toEqual(["-c", "-b", "-log", "+b", "+log", "+c"]);
});

test("a step that does not change the project leaves the modified flag alone; a failing one stays", () => {
  History.push(step("Vùng chọn", { noDirty: true }));
  History.undo();
  History.redo();
  expect(App.state.dirty).toBe(false);
  const undo = vi.fn(() => {
    throw new Error("x");
  });
  History.push(step("Hỏng", { undo }));
  expect(() => History.undo()).toThrow("x");
  expect([labels().at(-1), History.redoStack]).toEqual(["Hỏng", []]);
});
