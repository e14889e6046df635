/*
 * Exercises copying attributes from one clip and pasting them onto others through the real `App`,
 * with project, history and selection as shared state. Tests build layers directly on the project,
 * call `Attrs.copy`, then `Attrs.paste`, and check the target layers, the returned count and the
 * last toast. The first test expects that nothing has been copied yet, so it has to stay ahead of
 * the tests that copy.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import "../../../ui";
import "../../../engine";
import "../../../model";
import "../../../layers";
import type { RecordWithId } from "../../../model/attributes";
import { defaultComp } from "../../../model/comp";
import type { Mask } from "../../shapes/masks-api";
import "../../effects/grade";
import { Attrs } from "../clip-attributes-api";
import ".";

// Loads the features whose attributes can be copied.
import.meta.glob("../../{shapes,rig}/*/attributes.ts", { eager: true });

interface ShapeParts {
  paths: { g?: string }[];
  groups: RecordWithId[];
  order: string[];
  rootName?: string;
  fill: object;
}

type Clip = Layer & { puppet?: { pins: RecordWithId[] }; colorOn?: boolean };

const toast = vi.spyOn(App.UI, "toast").mockImplementation(() => {});
/**
 * Gives the latest message of the whole run, because the spy isn't cleared between tests. Read it
 * right after the call that should have shown it.
 */
const said = () => toast.mock.lastCall?.[0];
const only = (...groups: string[]) => ({ groups: new Set(groups) });

// Gives shape layers a fixed size that doesn't depend on their paths, so a target without paths
// has a size too.
App.registerLayerType({ id: "shape", label: "Hình", getSize: () => ({ w: 100, h: 100 }) });

beforeEach(() => {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }], "C1");
  App.History.clear();
  App.state.time = 0;
  App.state.selection = [];
});

/**
 * Fields are assigned after the layer exists and replace its defaults one by one, so `data` is
 * replaced as a whole, not merged. The selection stays as it was, which matters where `copy` or
 * `paste` is called without a layer.
 */
const add = (type: string, fields: Partial<Clip> = {}): Clip =>
  Object.assign(App.Project.addLayer(type, { select: false }), fields);

/**
 * Undefined means that the property has no list of keyframes at all, unlike an empty list.
 */
const times = (layer: Layer, prop: string) => layer.keys[prop]?.map((key) => key.t);

const square = (id: string, g?: string) => ({ id, g, closed: true, path: [0, 0, 1, 1] });

test("nothing happens, with a word about it, while a source or a target is missing", () => {
  expect([Attrs.copy(), said()]).toEqual([null, "Hãy chọn một clip để sao chép thuộc tính"]);
  expect([Attrs.paste(), said()]).toEqual([0, "Chưa sao chép thuộc tính nào (Ctrl+Alt+C)"]);
  const layer = add("solid");
  App.setSelection([layer.id]);
  Attrs.copy();
  // Without targets, `paste` uses the selection. It holds only the source here, which can't be its
  // own target.
  expect([Attrs.paste(), said()]).toEqual([0, "Hãy chọn (các) clip ĐÍCH khác clip nguồn rồi dán"]);
  // A refused paste must not leave an undo step behind.
  expect(App.History.undoStack).toEqual([]);
});

test("keyframes keep their distance from the clip's start; one undo restores all targets", () => {
  const source = add("solid", { start: 2, rotation: 5, opacity: 40 });
  for (const t of [0.5, 1, 2, 3]) App.Anim.setKey(source, "rotation", t, t * 10);
  const targets = [0.5, 0, 4].map((start) => add("solid", { start }));
  App.Anim.setKey(targets[0]!, "opacity", 1, 7);
  Attrs.copy(source);
  expect(Attrs.paste(targets)).toBe(3);
  // Keyframes move by the difference of the two starts. For the target at 0.5 that is -1.5, so
  // 0.5, 1, 2 and 3 become -1, -0.5, 0.5 and 1.5; the two negative times merge into one keyframe
  // at 0.
  expect(targets.map((layer) => times(layer, "rotation"))).toEqual([
    [0, 0.5, 1.5],
    [0, 1],
    [2.5, 3, 4, 5],
  ]);
  // The shift is -2 here, so the source's keyframe at 2 lands exactly on 0. Its value 20 must win
  // over those of the earlier keyframes that are clamped to 0.
  expect(targets[1]!.keys.rotation![0]!.v).toBe(20);
  // The source has no opacity keyframes, so the target's own are removed; otherwise they would
  // hide the pasted 40.
  expect([targets[0]!.rotation, targets[0]!.opacity, targets[0]!.keys.opacity]).toEqual([5, 40, []]);
  const ids = [source, ...targets].flatMap((layer) => layer.keys.rotation!.map((key) => key.id));
  expect(new Set(ids).size).toBe(ids.length);
  App.History.undo();
  // New layers come first in the list, so the source with its 40 is last.
  expect(App.project.layers.map((layer) => layer.opacity)).toEqual([100, 100, 100, 40]);
});

test("values alone are those seen when they were copied", () => {
  const source = add("solid");
  App.Anim.setKey(source, "rotation", 0, 0);
  App.Anim.setKey(source, "rotation", 2, 90);
  App.state.time = 1;
  Attrs.copy(source);
  App.state.time = 2;
  const target = add("solid");
  App.Anim.setKey(target, "rotation", 0, 8);
  Attrs.paste([target], { keyframes: false });
  // Halfway between 0 and 90 is 45, the value at time 1. Reading the value when pasting, with the
  // playhead at 2, would give 90.
  expect([target.rotation, target.keys.rotation]).toEqual([45, []]);
});

test("masks take the place of others under fresh ids, with their keyframes and expressions", () => {
  const source = add("solid", { masks: [{ id: "mkA" } as Mask] });
  App.Anim.setKey(source, "mask:mkA:feather", 0, 3);
  // Mask `spX` doesn't exist in the source, so its expression must not reach the target.
  source.expr = { "mask:mkA:feather": { on: true }, "mask:spX:path": { on: true }, volume: { on: true } };
  Attrs.copy(source);
  const target = add("solid", { masks: [{ id: "mkOld" } as Mask], expr: { opacity: { on: true } } });
  App.Anim.setKey(target, "mask:mkOld:feather", 0, 9);
  Attrs.paste([target], only("masks", "expr"));
  const [first] = target.masks!;
  expect(first!.id).not.toBe("mkA");
  expect(Object.keys(target.keys).filter((prop) => prop.startsWith("mask:"))).toEqual([
    `mask:${first!.id}:feather`,
  ]);
  // The target's own opacity expression survives, and the mask's expression is renamed to the
  // fresh id. Those for `spX` and the volume are dropped.
  expect(Object.keys(target.expr!)).toEqual(["opacity", `mask:${first!.id}:feather`]);
  Attrs.paste([target]);
  expect(target.masks).toHaveLength(1);
  // A second paste of the same copy replaces the mask again instead of adding one, and makes
  // another new id.
  expect(target.masks![0]!.id).not.toBe(first!.id);
});

test("paths keep their groups, and groups their keyframes, under fresh ids", () => {
  const source = add("shape", {
    data: {
      paths: [square("sp1"), square("sp2", "sg2"), square("sp3", "sg3")],
      groups: [
        { id: "sg2", name: "Hình 2" },
        { id: "sg3", name: "Hình 3" },
      ],
      order: ["sg3", "root", "sg2"],
      fill: { color: "#ff0000" },
    },
  });
  App.Anim.setKey(source, "shape:g:sg3:rot", 0, 30);
  App.Anim.setKey(source, "shape:posX", 0, 5);
  Attrs.copy(source);
  const target = add("shape", { data: { paths: [], rootName: "Cũ", fill: { color: "#00ff00" } } });
  Attrs.paste([target], only("paths"));
  const { paths, groups, order, rootName, fill } = target.data as unknown as ShapeParts;
  const [two, three] = groups!.map((group) => group.id);
  expect(paths.map((path) => path.g)).toEqual([undefined, two, three]);
  // In the order, group ids are translated while `root` stays as it is. The old root name goes,
  // because the source has none, but the fill stays, because only paths were chosen.
  expect([order, rootName, fill]).toEqual([[three, "root", two], undefined, { color: "#00ff00" }]);
  expect([two, three]).not.toEqual(["sg2", "sg3"]);
  expect(times(target, `shape:g:${three}:rot`)).toEqual([0]);
  expect(times(target, "shape:posX")).toEqual([0]);

  const picture = add("solid", { name: "Nền" });
  expect(Attrs.paste([picture], only("fillstroke"))).toBe(0);
  expect(said()).toBe("Không có thuộc tính phù hợp để dán");
  Attrs.paste([picture, target], only("fillstroke"));
  expect(said()).toBe("Đã dán thuộc tính vào 1 clip (bỏ qua: Nền)");
  expect(target.data.fill).toEqual({ color: "#ff0000" });
});

test("pins go only onto the same kind of picture of the same size", () => {
  const size = (w: number) => ({ color: "#fff", w, h: 50 });
  const source = add("solid", { data: size(100), puppet: { pins: [{ id: "p1" }] } as never });
  App.Anim.setKey(source, "pin:p1", 0, [1, 2]);
  Attrs.copy(source);
  const [same, wider] = [add("solid", { data: size(101) }), add("solid", { data: size(130), name: "Rộng" })];
  Attrs.paste([same, wider]);
  // A width that differs by 1 is accepted, one that differs by 30 isn't. The wider clip still
  // counts as changed, because it receives the other attributes and only the pins are refused.
  expect(said()).toBe("Đã dán thuộc tính vào 2 clip (bỏ qua: Rộng (Puppet không tương thích))");
  expect(times(same, `pin:${same.puppet!.pins[0]!.id}`)).toEqual([0]);
  expect(wider.puppet).toBeUndefined();
});

test("a colour grade goes with its switch onto what can be seen", () => {
  const source = add("solid", { hue: 20 } as Partial<Clip>);
  Attrs.copy(source);
  const [seen, unseen] = [add("solid", { colorOn: false }), add("null")];
  expect(Attrs.paste([seen, unseen], only("color"))).toBe(1);
  // The source never set `colorOn`, yet the target's switch is turned on; the pasted hue would
  // otherwise stay switched off.
  expect(seen).toMatchObject({ hue: 20, colorOn: true });
});
