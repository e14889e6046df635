import { beforeEach, expect, test, vi } from "vitest";
import "../../ui";
import "../../model";
import "../../engine";
import "../../shell";
import "../../layers";
import "..";
import { App } from "../../core/app";
import type { PanelApi } from "../../core/defs";
import { commands } from "../../core/registry";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import { followPointer, holdDrag } from "../../ui/drag";
import { applyTyped } from "../../ui/focus-now";
import { type TimelineView, timelineParts } from "./api";
import { createTimeline } from "./instance";

let tl: TimelineView;
let panel: PanelApi;
timelineParts.add({ id: "test", attach: (created) => void (tl = created) });

const nextFrame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

/**
 * Opens nested compositions. Each has one clip, which shows the next composition from second 2 on. The last one is
 * empty.
 */
function nest(depth: number): void {
  const comps = Array.from({ length: depth + 1 }, (_, i) => {
    const host = Object.assign(newLayer(`L${i}`, "comp", `Tầng ${i}`, [0, 0]), {
      row: "R1",
      start: 2,
      ipx: true,
    });
    host.data.compId = `C${i + 1}`;
    return { comp: { ...defaultComp(), id: `C${i}` }, layers: i < depth ? [host] : [] };
  });
  App.project.replace(comps, "C0");
}

function open(key: string): HTMLElement {
  const body = document.createElement("div");
  body.className = "panel-body";
  body.style.cssText = "position: fixed; inset: 0";
  document.body.replaceChildren(body);
  panel = createTimeline(body, { key });
  return body;
}

beforeEach(() => {
  App.Project.newProject();
});

test("nested compositions unfold four levels deep, each with its own place in time", () => {
  nest(6);
  const rows = [...open("C0").querySelectorAll<HTMLElement>(".tl-row")];
  expect(rows.map(({ dataset }) => [dataset.ipd, dataset.ipctx, dataset.iphost])).toEqual([
    [undefined, "", undefined],
    ["1", "L0", "C0"],
    ["2", "L0,L1", "C0"],
    ["3", "L0,L1,L2", "C0"],
    ["4", "L0,L1,L2,L3", "C0"],
  ]);
  const bars = rows.map((row) => row.querySelector(".tl-bar")!.getBoundingClientRect().left);
  expect(bars.map((x) => Math.round(x - bars[0]!))).toEqual([0, 160, 320, 480, 640]);
  expect(tl.api.rowEls()).toEqual([rows[0]]);
});

test("an unfolded composition without layers says so", () => {
  nest(1);
  expect(open("C0").querySelector(".ipempty")?.textContent).toBe("(bố cục con trống)");
});

test("work in a composition that is not open leaves no trace, not even after an error", () => {
  nest(2);
  App.state.selection = ["L0"];
  App.state.time = 5;
  open("C1");
  const emit = vi.spyOn(App, "emit");
  const seen: unknown[] = [];
  const work = () => {
    seen.push(App.project.openId, App.state.time, App.state.selection.length);
    throw new Error("hỏng");
  };
  expect(() => tl.inComp(work)).toThrow("hỏng");
  expect(seen).toEqual(["C1", 3, 0]);
  expect([App.project.openId, App.state.time, App.state.selection]).toEqual(["C0", 5, ["L0"]]);
  expect(emit).not.toHaveBeenCalled();
  emit.mockRestore();
});

test("buttons show the settings of their timeline's composition, or of the one that is edited in place there", () => {
  const checked = () => App.project.comp.bg === "#ffffff";
  commands.add({ id: "test.white", label: "Nền trắng", toolbar: "timeline", checked, run() {} });
  nest(2);
  App.project.comps.get("C1")!.comp.bg = "#ffffff";
  const outer = open("C0");
  const isOn = (body: HTMLElement) => body.querySelector('[data-tlcmd="test.white"]')!.matches(".on");
  const inner = document.createElement("div");
  createTimeline(inner, { key: "C1" });
  const shown = () => [isOn(outer), isOn(inner)];
  expect(shown()).toEqual([false, true]);
  App.Project.openComp("C1");
  expect(shown()).toEqual([false, true]);
  App.Project.openComp("C0");
  App.Inplace.enter("C0", ["L0"]);
  expect(shown()).toEqual([true, true]);
  App.Inplace.exit();
  expect(shown()).toEqual([false, true]);
});

test("many changes cost one render, and a hidden tab none", async () => {
  nest(1);
  const body = open("C0");
  const { renders } = tl;
  for (let i = 0; i < 5; i++) App.emit("project:changed", {});
  await nextFrame();
  expect(tl.renders).toBe(renders + 1);
  body.hidden = true;
  App.emit("project:changed", {});
  await nextFrame();
  expect([tl.renders, tl.inst.stale, tl.rows.childElementCount]).toEqual([renders + 1, true, 0]);
});

test("a tab that comes back shows what has changed meanwhile, at the place where it was", async () => {
  const layers = Array.from({ length: 100 }, (_, i) =>
    Object.assign(newLayer(`L${i}`, "solid", `Lớp ${i}`, [0, 0]), { row: `R${i}` }),
  );
  App.project.replace([{ comp: { ...defaultComp(), id: "C0" }, layers }], "C0");
  const body = open("C0");
  tl.scroll.scrollTop = 1000;
  await nextFrame();
  body.hidden = true;
  App.emit("project:changed", {});
  await nextFrame();
  App.project.layers.splice(1, 2);
  App.project.layers[40]!.name = "Tên mới";
  body.hidden = false;
  App.emit("project:changed", {});
  await nextFrame();
  const rows = [...tl.rows.querySelectorAll<HTMLElement>(".tl-row")];
  expect([rows.length, rows[1]!.dataset["id"], tl.scroll.scrollTop]).toEqual([98, "L3", 1000]);
  expect(rows[40]!.querySelector(".tl-bar-label")!.textContent).toBe("Tên mới");
});

test("rows outside the view have their bars, and get the rest when they come into view", () => {
  const layers = Array.from({ length: 300 }, (_, i) =>
    Object.assign(newLayer(`L${i}`, "solid", `Lớp ${i}`, [0, 0]), { row: `R${i}` }),
  );
  App.project.replace([{ comp: { ...defaultComp(), id: "C0" }, layers }], "C0");
  open("C0");
  const last = tl.rows.querySelector<HTMLElement>('[data-id="L299"].tl-bar')!;
  expect([last.getBoundingClientRect().width, last.childElementCount]).toEqual([400, 0]);
  expect(tl.api.renameClip("L299")).toBe(true);
  const box = last.querySelector("input")!;
  expect(document.activeElement).toBe(box);
  box.value = "Tên";
  applyTyped(box);
  expect([App.project.layers.at(-1)!.name, document.activeElement]).toEqual(["Tên", box]);
});

test("a bar shows the keyframes inside its clip, not those that a cut left outside", () => {
  const layer = Object.assign(newLayer("L0", "solid", "Lớp", [0, 0]), { row: "R1", start: 2, dur: 3 });
  layer.keys.opacity = [1, 2, 4, 5, 6].map((t) => ({ id: `k${t}`, t, v: t }));
  App.project.replace([{ comp: { ...defaultComp(), id: "C0" }, layers: [layer] }], "C0");
  open("C0");
  const marks = [...tl.rows.querySelectorAll<HTMLElement>(".kfmark")];
  expect(marks.map(({ style }) => style.left)).toEqual(["0px", "160px", "240px"]);
});

test("the name of a long clip stays in view while its start is scrolled away", async () => {
  const layer = Object.assign(newLayer("L0", "solid", "Nền", [0, 0]), { row: "R1", dur: 60 });
  App.project.replace([{ comp: { ...defaultComp(), id: "C0", duration: 60 }, layers: [layer] }], "C0");
  open("C0");
  const left = (selector: string) => tl.rows.querySelector(selector)!.getBoundingClientRect().left;
  for (const scrolled of [0, 900, 2500, 0]) {
    tl.scroll.scrollLeft = scrolled;
    await nextFrame();
    expect(Math.round(left(".tl-bar-label") - left(".tl-bar"))).toBe(scrolled);
  }
});

test("a long row of keyframes has marks where it is in view, also after scrolling", async () => {
  const layer = Object.assign(newLayer("L0", "solid", "Lớp", [0, 0]), {
    row: "R1",
    dur: 600,
    expanded: true,
  });
  layer.keys.opacity = Array.from({ length: 6000 }, (_, i) => ({ id: `k${i}`, t: i / 10, v: i % 100 }));
  App.project.replace([{ comp: { ...defaultComp(), id: "C0", duration: 600 }, layers: [layer] }], "C0");
  open("C0");
  const times = () =>
    [...tl.rows.querySelectorAll<HTMLElement>(".kf")].map((mark) => Number(mark.dataset.kid!.slice(1)) / 10);
  expect(times().length).toBeLessThan(500);
  tl.scroll.scrollLeft = 300 * tl.pps;
  await vi.waitFor(() => expect(times()[0]).toBeGreaterThan(200));
  const [from, to] = [tl.api.xToTime(innerWidth / 2), tl.api.xToTime(innerWidth)];
  expect([times()[0]! <= from, times().at(-1)! >= to]).toEqual([true, true]);
});

test.each([25, 600])("wheel and slider go down to the zoom at which a film of %s minutes fits", (minutes) => {
  const duration = minutes * 60;
  App.project.replace([{ comp: { ...defaultComp(), id: "C0", duration }, layers: [] }], "C0");
  open("C0");
  tl.api.fit();
  expect(tl.api.xToTime(innerWidth)).toBeGreaterThan(duration);
  const fitting = tl.api.getPps();
  const turn = (deltaY: number) =>
    tl.scroll.dispatchEvent(new WheelEvent("wheel", { deltaY, altKey: true, cancelable: true }));
  turn(-100);
  expect(tl.api.getPps()).toBeCloseTo(fitting * 1.15, 6);
  for (let i = 0; i < 3; i++) turn(100);
  expect(tl.api.getPps()).toBeCloseTo(fitting, 6);

  const slider = document.querySelector<HTMLInputElement>(".tl-zoom")!;
  const slideTo = (value: number) => {
    slider.value = String(value);
    slider.dispatchEvent(new Event("input"));
    return [slider.value, tl.api.getPps()];
  };
  expect(slideTo(100)).toEqual(["100", 1200]);
  expect(slideTo(0)).toEqual(["0", expect.closeTo(fitting, 6)]);
});

test("a film also fits into a narrow dock, where its clips can still be seen", () => {
  App.project.replace([{ comp: { ...defaultComp(), id: "C0", duration: 60 }, layers: [] }], "C0");
  const body = open("C0");
  body.style.width = "268px";
  const room = tl.scroll.clientWidth - tl.corner.offsetWidth;
  expect(room).toBeLessThan(40);
  tl.api.fit();
  const filmWidth = 60 * tl.api.getPps();
  expect([filmWidth > room / 2, filmWidth < room]).toEqual([true, true]);
});

test("a new project after a long one is seen from its beginning", async () => {
  App.project.replace([{ comp: { ...defaultComp(), id: "C0", duration: 600 }, layers: [] }], "C0");
  open("C0");
  tl.api.fit();
  App.Project.newProject();
  await nextFrame();
  expect([tl.scroll.scrollLeft, tl.api.getPps()]).toEqual([0, 80]);
});

test("a playhead sent out of sight is shown again, but the view stands still under a pointer that holds it", async () => {
  App.project.replace([{ comp: { ...defaultComp(), id: "C0", duration: 600 }, layers: [] }], "C0");
  open("C0");
  const firstSeen = async (t: number) => {
    App.Engine.seek(t);
    await nextFrame();
    return tl.scroll.scrollLeft / tl.pps;
  };
  expect(await firstSeen(1)).toBe(0);
  expect(await firstSeen(500)).toBeCloseTo(500 - 40 / tl.pps);
  expect(await firstSeen(0)).toBe(0);
  const press = new PointerEvent("pointerdown", { pointerId: 1, isPrimary: true, bubbles: true });
  followPointer(tl.scroll, press, {});
  expect(await firstSeen(500)).toBe(0);
  App.emit("drag:interrupt");
});

test("the view stays in place when edits and undo change the composition, and when a nested one is edited", async () => {
  App.Engine.start();
  const host = Object.assign(newLayer("L1", "comp", "Trong", [0, 0]), { data: { compId: "C1" }, dur: 600 });
  const comp = (id: string) => ({ ...defaultComp(), id, duration: 600 });
  App.project.replace(
    [
      { comp: comp("C0"), layers: [host] },
      { comp: comp("C1"), layers: [] },
    ],
    "C0",
  );
  open("C0");
  tl.scroll.scrollLeft = 5000;
  const steps = [
    () => App.edit("", () => App.Project.setComp({ duration: 700 })),
    () => App.History.undo(),
    () => App.Inplace.enter("C0", ["L1"]),
    () => App.Inplace.exit(),
  ];
  for (const step of steps) {
    step();
    await nextFrame();
    expect(tl.scroll.scrollLeft, String(step)).toBe(5000);
  }
});

test("a timeline that is closed and opened again shows the same part, and another project its beginning", async () => {
  const layers = Array.from({ length: 100 }, (_, i) =>
    Object.assign(newLayer(`L${i}`, "solid", `Lớp ${i}`, [0, 0]), { row: `R${i}` }),
  );
  App.project.replace([{ comp: { ...defaultComp(), id: "C0", duration: 600 }, layers }], "C0");
  const view = () => [tl.api.getPps(), tl.scroll.scrollLeft, tl.scroll.scrollTop];
  open("C0");
  tl.api.setPps(200);
  tl.scroll.scrollTo(3000, 1000);
  await nextFrame();
  panel.onClose!();
  open("C0");
  expect(view()).toEqual([200, 3000, 1000]);
  App.emit("project:loaded", { missing: 0 });
  await nextFrame();
  expect(view().slice(1)).toEqual([0, 0]);
});

test("a layer that a drag has made is shown once the drag has ended, and no later edit scrolls to it", async () => {
  const layers = Array.from({ length: 100 }, (_, i) =>
    Object.assign(newLayer(`L${i}`, "solid", `Lớp ${i}`, [0, 0]), { row: `R${i}` }),
  );
  App.project.replace([{ comp: { ...defaultComp(), id: "C0" }, layers }], "C0");
  open("C0");
  const scrollDown = async () => {
    tl.scroll.scrollTop = 1000;
    await nextFrame();
    await nextFrame();
    return tl.scroll.scrollTop;
  };
  await scrollDown();
  const release = holdDrag(new PointerEvent("pointerdown"), () => {})!;
  App.edit("Nét cọ", () => App.Project.addLayer("solid"));
  expect(await scrollDown()).toBe(1000);
  release();
  await vi.waitFor(() => expect(tl.scroll.scrollTop).toBe(0));
  await scrollDown();
  App.edit("Đổi tên", () => void (App.project.layers[50]!.name = "Khác"));
  await nextFrame();
  await nextFrame();
  expect(tl.scroll.scrollTop).toBe(1000);
});
