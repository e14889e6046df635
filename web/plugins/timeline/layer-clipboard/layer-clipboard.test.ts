import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import type { Layer } from "../../../core/records";
import { Anim } from "../../../model/anim/api";
import { Project } from "../../../model/project/api";
import { clip, toast } from "../../../model/test-kit";
import { LayerClip, type PasteOptions } from "../layer-clipboard-api";
import "../../../engine/renderer";
import ".";
import "../../rig/skeleton/refs";
import "../../sound/amplitude/refs";

App.UI.toast = toast;
App.registerLayerType({ id: "amplitude", label: "Âm" });
// The bitmap of this layer type isn't part of the saved data, so copying a layer must copy the bitmap too.
App.registerLayerType({
  id: "bitmap",
  init: (layer) => void (layer.rt.canvas ??= { text: "" } as never),
  serialize: ({ data }) => data,
  onDuplicate: (source, copy) => Object.assign(copy.rt.canvas!, source.rt.canvas),
});

beforeEach(() => {
  Project.newProject();
  LayerClip.clear();
  toast.mockClear();
});

const paste = (options?: PasteOptions) => App.edit("Dán", () => LayerClip.paste(options));
const said = () => toast.mock.lastCall?.[0];
const elsewhere = () => Project.openComp(Project.createComp({ name: "Khác" }));

test("layers come to the playhead in their order, each on its own row above the selection, or keep their times", () => {
  const starts = [2, 3, 5];
  const layers = starts.map((start) => clip({ name: `${start}`, start }));
  Anim.setKey(layers[0]!, "opacity", 2.5, 50);
  const below = clip({ name: "dưới" });
  App.Tracks.normalize();
  const { nextLayerId } = App.project;
  expect(LayerClip.copy(layers.toReversed())).toBe(3);
  expect([App.project.nextLayerId, App.clipKind]).toEqual([nextLayerId, "layers"]);
  App.setSelection([below.id]);
  App.state.time = 10;
  const pasted = paste();
  expect(pasted.map(({ start }) => start)).toEqual([10, 11, 13]);
  expect(pasted[0]!.keys.opacity![0]!.t).toBe(10.5);
  expect(App.project.layers.map(({ name }) => name).join()).toBe("2,3,5,2,3,5,dưới");
  expect(new Set(App.project.layers.map(({ row }) => row)).size).toBe(7);
  expect(App.state.selection).toEqual(pasted.map(({ id }) => id));
  expect(paste({ original: true }).map(({ start }) => start)).toEqual(starts);
});

test("links lead to what was copied along, and to others only where they still make sense", () => {
  const [parent, voice, bones] = [clip(), clip({ type: "amplitude", name: "Giọng" }), clip()];
  const child = clip({
    parent: parent.id,
    matte: { src: bones.id, mode: "alpha" },
    links: [{ amp: voice.id }],
    bone: { s: bones.id },
  } as Partial<Layer>);
  const linksOf = (layer: Layer) => {
    const { parent, matte, links, bone } = layer as Layer & { bone?: { s: string } };
    return [parent, matte?.src, links?.[0]?.amp, bone?.s];
  };
  const all = [parent.id, bones.id, voice.id, bones.id];

  LayerClip.copy([child]);
  expect(linksOf(paste()[0]!)).toEqual(all);
  elsewhere();
  expect(linksOf(paste()[0]!)).toEqual([null, undefined, voice.id, bones.id]);
  const namesake = clip({ type: "amplitude", name: "Giọng" });
  expect(linksOf(paste()[0]!)).toEqual([null, undefined, namesake.id, bones.id]);

  Project.openComp("C1");
  LayerClip.copy([parent, voice, bones, child]);
  elsewhere();
  const [a, b, c, d] = paste();
  expect(linksOf(d!)).toEqual([a!.id, c!.id, b!.id, c!.id]);

  Project.newProject();
  for (let i = 0; i < 5; i++) clip();
  LayerClip.get()!.layers.splice(0, 3);
  expect(linksOf(paste()[0]!)).toEqual([null, undefined, undefined, undefined]);
});

const copyAndPaste = (layers: Layer[], go = () => {}) => {
  LayerClip.copy(layers);
  go();
  return paste({ original: true });
};
const cutAndPaste = (layers: Layer[]) => {
  LayerClip.cut(layers);
  return paste({ original: true });
};

test.each<[string, (clips: Layer[]) => Layer[]]>([
  ["a copy", ([shown]) => copyAndPaste([shown!])],
  ["a copy made together with one of them", ([shown, matte]) => copyAndPaste([shown!, matte!])],
  ["a copy in another composition, made together with them", (all) => copyAndPaste(all, elsewhere)],
  ["a clip that is cut and pasted", ([shown]) => cutAndPaste([shown!])],
  ["a clip that is cut and pasted with all others", cutAndPaste],
  ["a duplicate", ([shown]) => Project.duplicateAll([shown!])],
  ["a duplicate made together with them", (all) => Project.duplicateAll(all)],
  [
    "a clip that gets a row of its own",
    ([shown]) => {
      App.Tracks.moveToNewRow([shown!], null);
      return [shown!];
    },
  ],
  [
    "a clip whose parents and mattes move to other rows",
    ([shown, ...others]) => {
      App.Tracks.moveToNewRow(others.slice(0, 2), null);
      App.Tracks.moveToNewRow(others.slice(2), null);
      return [shown!];
    },
  ],
])("%s keeps all clips that take turns as its matte or parent", (_, act) => {
  const shown = clip({ row: "R1", dur: 6 });
  const inTurn = (name: string, row: string) => [0, 3].map((start) => clip({ name, row, start, dur: 3 }));
  const [mattes, parents] = [inTurn("khuôn", "R2"), inTurn("cha", "R3")];
  App.Tracks.normalize();
  App.Tracks.setRowMatte("R1", mattes[0]!);
  App.Tracks.setRowParent("R1", parents[0]!);
  const [copy] = act([shown, ...mattes, ...parents]);
  App.Tracks.normalize();
  const { comp, layers } = App.project;
  const startsAt = (t: number) => [
    App.Renderer.matteSource(comp, layers, copy!, t)?.start,
    App.Renderer.parentOf(copy!, t)?.start,
  ];
  expect([startsAt(1), startsAt(4)]).toEqual([
    [0, 0],
    [3, 3],
  ]);
});

test("what follows a sound goes on following it when the sound was cut out and pasted into another composition", () => {
  const voice = clip({ type: "amplitude", name: "Giọng" });
  const mouth = clip({ links: [{ prop: "rotation", amp: voice.id, min: 0, max: 1, thr: 0 }] });
  LayerClip.cut([voice]);
  Project.openComp(Project.createComp());
  const [pasted, again] = [paste(), paste()].flat();
  expect(again!.id).not.toBe(pasted!.id);
  expect(App.findLayer(mouth.id)!.links![0]!.amp).toBe(pasted!.id);
});

test("a composition does not come into itself; the rest is pasted", () => {
  const inner = Project.createComp();
  LayerClip.copy([clip({ type: "comp", name: "Trong", data: { compId: inner } }), clip({ name: "Chữ" })]);
  Project.openComp(inner);
  expect(paste().map(({ name }) => name)).toEqual(["Chữ"]);
  expect(said()).toBe("Bỏ qua lớp comp gây vòng lặp: Trong");
  LayerClip.get()!.layers.pop();
  const steps = App.History.undoStack.length;
  App.runCommand("layer.paste");
  expect([said(), App.History.undoStack.length]).toEqual(["Không dán được lớp nào", steps]);
});

test("the copy keeps the bitmap of its time", () => {
  const drawing = clip({ type: "bitmap" });
  Project.ensureRt(drawing);
  const paint = (text: string) => Object.assign(drawing.rt.canvas!, { text });
  paint("trước");
  LayerClip.copy([drawing]);
  paint("sau");
  const pasted = [paste()[0]!, paste()[0]!].map(({ rt }) => rt.canvas);
  expect(pasted).toEqual([{ text: "trước" }, { text: "trước" }]);
  expect(pasted[0] === pasted[1]).toBe(false);
});

test("cutting leaves locked layers out, and closes the time where that is on", () => {
  const [free, locked] = [clip(), clip({ locked: true })];
  expect([LayerClip.cut([locked]), said()]).toEqual([0, "Lớp đang chọn bị khóa — mở khóa rồi cắt"]);
  expect([LayerClip.cut([]), said()]).toEqual([0, "Chưa chọn lớp để cắt"]);
  expect([LayerClip.cut([free, locked]), said()]).toEqual([1, "Đã bỏ qua 1 lớp đang khóa"]);
  expect([App.project.layers, App.History.undoStack.length]).toEqual([[locked], 1]);
  App.History.undo();
  const rippleDelete = vi.fn(() => true);
  App.Ripple = { editMode: () => 1, rippleDelete } as never;
  LayerClip.cut([App.getLayer(free.id)!]);
  expect(rippleDelete).toHaveBeenCalledWith([free.id]);
  delete App.Ripple;
});
