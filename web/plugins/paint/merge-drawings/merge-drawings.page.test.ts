import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import { untilThereIsMemory } from "../../../core/memory-test-kit";
import { packBitmap } from "../../../core/packed-bitmap";
import type { Layer } from "../../../core/records";
import { layToRest } from "../../../core/resting";
import { pictureAt } from "../../../layers/drawing/picture-file";
import { DrawingMerge } from "../merge-drawings-api";
import "../../effects/distort";
import "../../effects/grade";
import "../../rig/ik";
import ".";

const { Anim, Project, Renderer } = App;
const toast = vi.fn();
App.UI.toast = toast;

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: 60, height: 40 });
  toast.mockClear();
});

function drawing(color: string, fields: Partial<Layer> = {}): Layer {
  const layer = Object.assign(Project.addLayer("drawing", { select: false, dur: 3 }), fields);
  const pen = penOf(layer.rt.canvas!);
  pen.fillStyle = color;
  pen.fillRect(10, 10, 20, 10);
  Object.assign(layer.rt, { strokeLog: [{ id: "s1", e: 0, c: color, w: 4, p: [10, 10, 30, 20] }] });
  return layer;
}

function picture(t = 0): number[] {
  const ctx = new OffscreenCanvas(60, 40).getContext("2d")! as unknown as CanvasRenderingContext2D;
  Renderer.renderComp(ctx, App.project.comp, App.project.layers, t);
  return [...ctx.getImageData(0, 0, 60, 40).data];
}
const furthest = (a: number[], b: number[]) => Math.max(...a.map((v, i) => Math.abs(v - b[i]!)));

test("drawings become one that looks like them, with their strokes; one undo brings them back", () => {
  const parent = Project.addLayer("null", { select: false });
  const low = drawing("#ff0000", {
    name: "dưới",
    opacity: 50,
    pos: [20, 15],
    scale: [200, 200],
    parent: parent.id,
  });
  parent.pos = [-5, 2];
  const high = drawing("#0000ff", { name: "trên", rotation: 90, shy: true });
  const child = Object.assign(Project.addLayer("null"), {
    parent: low.id,
    matte: { src: high.id, mode: "alpha" },
  });
  App.Tracks.normalize();
  const before = picture();
  const document = Project.snapshot();
  App.setSelection([high.id, low.id]);
  const merged = DrawingMerge.merge()!;
  expect(furthest(picture(), before)).toBeLessThanOrEqual(2);
  expect(merged).toMatchObject({
    name: "trên",
    row: high.row,
    shy: true,
    scale: [100, 100],
    keys: { pos: [] },
  });
  expect([merged.rt.canvas!.width % 2, merged.rt.canvas!.height % 2]).toEqual([0, 0]);
  expect([App.state.selection, child.parent, child.matte]).toEqual([[merged.id], null, undefined]);
  const strokes = merged.rt.strokeLog;
  const { width, height } = merged.rt.canvas!;
  const { x, y } = Renderer.toComp(merged, 0, -width / 2, -height / 2);
  expect(merged.parent).toBe(parent.id);
  expect(strokes).toMatchObject([
    { id: "s1m", w: 8, a: 0.5, p: [-25 - x, -3 - y, 15 - x, 17 - y] },
    { id: "s1m", w: 4, a: 1, p: [40 - x, 0 - y, 30 - x, 20 - y] },
  ]);
  App.History.undo();
  expect([Project.snapshot().equals(document), furthest(picture(), before)]).toEqual([true, 0]);
  App.History.redo();
  expect(furthest(picture(), before)).toBeLessThanOrEqual(2);
});

test("hidden drawings and those of another time are painted as well, without their mattes", () => {
  const late = drawing("#00ff00", { start: 5, dur: 2 });
  const hidden = drawing("#ff0000", { visible: false, pos: [30, 35], matte: { src: "L99", mode: "alpha" } });
  const gone = drawing("#ffffff", { start: 1, dur: 3 });
  Anim.setKey(gone, "opacity", 0, 0);
  const merged = DrawingMerge.merge([late, hidden, gone])!;
  expect([merged.start, merged.dur, App.project.layers.length]).toEqual([0, 7, 1]);
  const colour = (x: number, y: number) => [...penOf(merged.rt.canvas!).getImageData(x, y, 1, 1).data].join();
  expect([colour(15, 12), colour(15, 27), colour(45, 2)]).toEqual(["0,255,0,255", "255,0,0,255", "0,0,0,0"]);
});

test("in both parts of a cut scene, a merged drawing ends at the cut and grows with the part", () => {
  const first = Project.precompose([drawing("#ff0000"), drawing("#0000ff")])!;
  const second = App.edit("Chia", () => Project.split(first, 1))!;
  const merge = () => DrawingMerge.merge([...App.project.layers])!;
  const [a, b] = [first, second].map((part) => Project.withComp(part.data.compId!, merge));
  expect([a, b]).toMatchObject([
    { start: 0, dur: 1 },
    { start: 1, dur: 2 },
  ]);
  App.edit("Kéo", () => {
    first.dur = 2;
    Object.assign(second, { start: 0, srcOffset: 0, dur: 3 });
  });
  expect([a, b]).toMatchObject([
    { start: 0, dur: 2 },
    { start: 0, dur: 3 },
  ]);
});

test("one drawing, or one that is still loading, can't be merged", () => {
  const [a, b] = [drawing("#fff"), drawing("#fff")];
  b.rt.loading = Promise.resolve();
  for (const layers of [[a], [a, b], [a, Project.addLayer("null")]])
    expect(DrawingMerge.merge(layers)).toBeNull();
  expect(toast).toHaveBeenLastCalledWith("Chọn từ 2 lớp vẽ trở lên (cùng bố cục) để gộp", "warn");
});

test.each<[string, Partial<Layer>]>([
  ["plain", {}],
  ["distorted", { distort: [3, 0, 0, 0, 0, 0, 0, 0] }],
])("without memory, %s drawings aren't merged, and the user is told why", (_, fields) => {
  const [low, high] = [
    drawing("#ff0000", { name: "dưới" }),
    drawing("#0000ff", { pos: [45, 25], ...fields }),
  ];
  const before = picture();
  for (const { rt } of [low, high]) layToRest(rt, packBitmap(rt.canvas!));
  const document = Project.snapshot();
  const steps = App.History.undoStack.length;
  const check = (reason: string) => {
    expect(toast.mock.lastCall).toEqual([expect.stringContaining(reason), "warn"]);
    expect([Project.snapshot().equals(document), App.History.undoStack.length]).toEqual([true, steps]);
  };
  const merge = () => DrawingMerge.merge([low, high]);

  low.rt.savedPicture = pictureAt("data:image/png,damaged");
  expect(merge()).toBeNull();
  check('Không vẽ được lớp "dưới"');
  low.rt.savedPicture = undefined;
  for (const { rt } of [low, high]) layToRest(rt, packBitmap(rt.canvas!));

  // Each drawing and the new one need a bitmap, except for those whose deformed picture is still known.
  expect(untilThereIsMemory(merge, () => check("Không đủ bộ nhớ")).refused).toBeGreaterThan(1);
  expect(furthest(picture(), before)).toBeLessThanOrEqual(2);
});

test("drawings on a moving parent go on moving with it", () => {
  const parent = Project.addLayer("null", { select: false, dur: 3 });
  Anim.setKey(parent, "pos", 0, [30, 20]);
  Anim.setKey(parent, "pos", 2, [42, 26]);
  const layers = [drawing("#ff0000"), drawing("#0000ff", { pos: [45, 25] })];
  for (const layer of layers) Project.setParent(layer, parent);
  const times = [0, 1, 2];
  const before = times.map(picture);
  App.state.time = 1;
  const merged = DrawingMerge.merge(layers)!;
  expect(merged.parent).toBe(parent.id);
  for (const [i, t] of times.entries()) expect(furthest(picture(t), before[i]!)).toBeLessThanOrEqual(2);
});

test.each<[string, (low: Layer, high: Layer) => void]>([
  [
    "a matte on the upper one",
    (_, high) => {
      const matte = drawing("#ffffff", { pos: [45, 30], visible: false });
      App.Tracks.setRowMatte(high.row!, matte, { mode: "alpha" });
    },
  ],
  [
    "the same matte on both",
    (...both) => {
      const matte = drawing("#ffffff", { pos: [45, 30], visible: false });
      for (const layer of both) layer.matte = { src: matte.id, mode: "alpha" };
    },
  ],
  [
    "an adjustment layer that is meant for the lower one",
    (low) => {
      const grade = Project.addLayer("adjustment", { select: false, start: 0, dur: 3 });
      Object.assign(grade, { saturation: -100, adj: { mode: "sel", targets: [low.id] } });
    },
  ],
  [
    "an adjustment layer that is meant for both",
    (...both) => {
      const grade = Project.addLayer("adjustment", { select: false, start: 0, dur: 3 });
      Object.assign(grade, { saturation: -100, adj: { mode: "sel", targets: both.map(({ id }) => id) } });
    },
  ],
])("drawings with %s look the same when they are merged", (_, prepare) => {
  const [low, high] = [drawing("#ff0000"), drawing("#00ff00", { pos: [40, 30] })];
  App.Tracks.normalize();
  App.edit("Chuẩn bị", () => prepare(low, high));
  const before = picture();
  DrawingMerge.merge([low, high]);
  expect(furthest(picture(), before)).toBeLessThanOrEqual(3);
});

test("a drawing that is fading in is merged at full opacity; without any visible paint nothing is merged", () => {
  const layers = [drawing("#ff0000", { fadeIn: 1 }), drawing("#00ff00", { pos: [40, 30] })];
  const before = picture(1.5);
  DrawingMerge.merge(layers);
  expect(furthest(picture(1.5), before)).toBeLessThanOrEqual(2);
  const empty = [0, 0].map(() => Project.addLayer("drawing", { select: false }));
  const steps = App.History.undoStack.length;
  expect(DrawingMerge.merge(empty)).toBeNull();
  expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("Không gộp"), "warn");
  expect(App.History.undoStack).toHaveLength(steps);
});

test.each([1, 2])("segment %i of an arm that is painted on goes on following the arm's target", (which) => {
  const limb = [drawing("#ff0000"), drawing("#00ff00"), drawing("#0000ff")];
  for (const [i, layer] of limb.entries()) {
    Object.assign(layer, { anchor: [-20, -5], pos: [10 + 14 * i, 12 + 4 * i] });
    if (i) Project.setParent(layer, limb[i - 1]!);
  }
  const { target } = App.IK!.create({ layers: [limb[2]!] })!;
  target.pos = [30, 28];
  const before = picture();
  const doodle = drawing("#ffffff", { pos: [45, 30] });
  const withDoodle = picture();
  expect(furthest(withDoodle, before)).toBeGreaterThan(100);
  const merged = DrawingMerge.merge([limb[which]!, doodle])!;
  expect(merged.parent).toBe(limb[which - 1]!.id);
  const at = () => Renderer.worldMatrix(merged, 0);
  const [a, b] = at();
  target.pos = [24, 34];
  expect(Math.hypot(at()[0] - a, at()[1] - b)).toBeGreaterThan(0.05);
});
