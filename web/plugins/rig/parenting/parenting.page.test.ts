import "../../../model";
import "../../../engine";
import "../../../layers";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { UI } from "../../../ui/api";
import { Parenting } from "../parenting-api";
import { unparent } from "./assign";

const { Project, Renderer, History, Tracks } = App;
const toast = vi.fn();
UI.toast = toast;

function add(row: string, fields: Partial<Layer> = {}): Layer {
  const layer = Object.assign(Project.makeBase("null"), { row, pos: [10, 20], dur: 2, ...fields });
  Project.ensureRt(layer);
  App.project.layers.push(layer);
  return layer;
}

const said = () => toast.mock.calls.splice(0).map(([text]) => text);
const steps = () => History.undoStack.map((step) => step.label);
const parents = () => Object.fromEntries(App.project.layers.map(({ name, parent }) => [name, parent]));

beforeEach(() => {
  Project.newProject();
  said();
});

test("a parent is a row's: all its clips follow the clip on show, in place, once", () => {
  const first = add("R1", { name: "a1", rotation: 30 });
  const second = add("R1", { name: "a2", start: 2, scale: [50, 50] });
  const child = add("R2", { name: "b1", pos: [70, 5], flipH: true, rotation: 400 });
  add("R2", { name: "b2", start: 2 });
  const before = Renderer.worldMatrix(child, 0);
  expect(Parenting.set(child.id, first.id)).toBe(true);
  expect(parents()).toMatchObject({ b1: first.id, b2: second.id });
  for (const [i, value] of Renderer.worldMatrix(child, 0).entries()) expect(value).toBeCloseTo(before[i]!, 6);
  expect([Parenting.set(child.id, first.id), steps()]).toEqual([false, ["Gán lớp cha"]]);

  App.setSelection(App.project.layers.map(({ id }) => id));
  unparent();
  expect([parents(), Tracks.meta("R2")?.parent]).toEqual([{ b1: null, b2: null }, undefined]);
});

test("loops and clips of one row are refused with their reason, and leave no step", () => {
  const a = add("R1");
  const mate = add("R1", { start: 2 });
  const b = add("R2");
  Parenting.set(b.id, a.id);
  expect([Parenting.set(a.id, b.id), Parenting.set(a.id, mate.id)]).toEqual([false, false]);
  expect(said()).toEqual([
    "Không thể đặt làm cha: sẽ tạo vòng lặp (lớp cha là con/cháu của chính nó).",
    "Không thể đặt làm cha: cùng một hàng.",
  ]);
  expect(steps()).toHaveLength(1);
});

test("a parent for several layers is one step for their rows; those it can't take are told", () => {
  const target = add("R1", { name: "Thân" });
  const above = add("R2");
  Parenting.set(target.id, above.id);
  const free = [add("R3"), add("R3", { start: 2 }), add("R4")];
  App.setSelection([above.id, ...free.map(({ id }) => id)]);
  Parenting.forLayer(free[0]!, target.id);
  expect(free.map((one) => one.parent)).toEqual([target.id, target.id, target.id]);
  expect([steps().at(-1), said()]).toEqual([
    "Gán lớp cha cho 2 lớp",
    ['Đã gán cha "Thân" cho 2 lớp — bỏ qua 1 lớp (sẽ tạo vòng lặp)'],
  ]);
});

test("the list of parents shows the layers as they are each time it is opened", () => {
  const child = add("R1", { name: "Tay" });
  const arm = add("R2", { name: "Vai" });
  const list = Parenting.select(child) as HTMLSelectElement;
  const offered = () => {
    list.dispatchEvent(new PointerEvent("pointerdown"));
    return [...list.options].map((option) => option.text);
  };
  expect(offered()).toEqual(["Không", "2. Vai"]);

  arm.name = "Thân";
  App.project.layers.unshift(App.project.layers.pop()!);
  const hip = add("R3", { name: "Hông" });
  expect(offered()).toEqual(["Không", "1. Thân", "3. Hông"]);

  Parenting.set(hip.id, child.id);
  list.value = hip.id;
  list.dispatchEvent(new Event("change"));
  expect([list.value, offered()]).toEqual(["", ["Không", "1. Thân"]]);
});
