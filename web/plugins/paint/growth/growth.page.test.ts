import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../panels/viewer";
import "../../effects/distort";
import "../../rig/puppet";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { IncompletePicture, penOf } from "../../../core/bitmap";
import { untilThereIsMemory } from "../../../core/memory-test-kit";
import type { Layer } from "../../../core/records";
import type { SavedPicture } from "../../../core/saved-picture";
import { Draw } from "../../../layers/drawing/api";
import { UI } from "../../../ui/api";
import { frameAround } from "./frame";

const { Project, Renderer, History } = App;
UI.toast = vi.fn();

/** Adds a drawing with a small bitmap and a red square in its centre. The layer is rotated and mirrored. */
function drawing(fields: Partial<Layer> = {}): Layer {
  const layer = Project.addLayer("drawing");
  Object.assign(layer, { pos: [200, 100], rotation: 90, flipH: true }, fields);
  const canvas = layer.rt.canvas!;
  [canvas.width, canvas.height] = [60, 40];
  Object.assign(layer.data, { w: 60, h: 40 });
  const pen = penOf(canvas);
  pen.fillStyle = "red";
  pen.fillRect(28, 18, 4, 4);
  return layer;
}

/** Paints a square of 4 pixels around a point of the composition. */
function dab(layer: Layer, x: number, y: number, grow = true): void {
  const edit = Draw.begin(layer, { grow });
  const at = Draw.toLocal(layer, x, y);
  edit.ctx.fillStyle = "lime";
  edit.ctx.fillRect(at.x - 2, at.y - 2, 4, 4);
  Draw.grow(edit, at.x, at.y, 2);
  Draw.end(edit, "Nét cọ");
}

function colourAt(x: number, y: number): string {
  const canvas = document.createElement("canvas");
  [canvas.width, canvas.height] = [400, 200];
  const ctx = canvas.getContext("2d", { willReadFrequently: true })!;
  Renderer.render(ctx, 0, { transparent: true });
  return [...ctx.getImageData(x, y, 1, 1).data].map((v) => (v > 127 ? 1 : 0)).join("");
}

const size = ({ rt: { canvas } }: Layer) => [canvas!.width, canvas!.height];
const label = () => History.undoStack.at(-1)!.label;
const now = () => App.project.layers.at(-1)!;

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: 400, height: 200 });
});

test("a stroke inside leaves the frame, one outside widens it and nothing moves; undo gives all back", () => {
  const layer = drawing();
  const child = Object.assign(Project.addLayer("solid"), { parent: layer.id });
  const place = () => Renderer.worldMatrix(child, 0).map((v) => Math.round(v * 1000) / 1000);
  const before = place();
  const record = JSON.stringify({ ...layer, rt: undefined });
  dab(layer, 210, 110);
  expect([label(), size(layer), JSON.stringify({ ...layer, rt: undefined })]).toEqual([
    "Nét cọ",
    [60, 40],
    record,
  ]);
  expect([colourAt(200, 100), colourAt(210, 110)]).toEqual(["1001", "0101"]);

  dab(layer, 300, 100);
  expect([label(), place()]).toEqual(["Nét cọ (nới khung lớp vẽ)", before]);
  expect([colourAt(200, 100), colourAt(210, 110), colourAt(300, 100)]).toEqual(["1001", "0101", "0101"]);
  // The layer is rotated by 90°, so painting to its right makes the bitmap taller.
  expect(size(layer)).toEqual([60, 20 + 100 + 2 + 24]);
  dab(layer, 290, 100);
  expect(label()).toBe("Nét cọ");

  History.undo();
  History.undo();
  expect([size(now()), colourAt(200, 100), colourAt(300, 100), place()]).toEqual([
    [60, 40],
    "1001",
    "0000",
    before,
  ]);
  History.undo();
  expect(colourAt(210, 110)).toBe("0000");
  for (let i = 0; i < 3; i++) History.redo();
  expect([colourAt(210, 110), colourAt(300, 100), colourAt(290, 100)]).toEqual(["0101", "0101", "0101"]);
});

test.each<[string, Partial<Layer>]>([
  ["a locked alpha", { alphaLock: true }],
  ["a distortion", { distort: [0.1, 0, 0, 0, 0, 0, 0, 0] } as never],
])("a layer with %s keeps its frame", (_, fields) => {
  const layer = drawing(fields);
  dab(layer, 300, 100);
  expect(size(layer)).toEqual([60, 40]);
});

test.each<[string, Partial<Layer>, string | undefined]>([
  ["one that grows", {}, undefined],
  ["a distorted one", { distort: [0.1, 0, 0, 0, 0, 0, 0, 0] } as never, "đang bị kéo méo"],
  ["one so small that it would need too many pixels", { scale: [3, 3] }, "giới hạn 4096 px"],
  ["one with a locked alpha", { alphaLock: true }, undefined],
])("who paints beside %s is told once when it won't be seen", (_, fields, reason) => {
  const layer = drawing(fields);
  const toast = vi.mocked(UI.toast);
  toast.mockClear();
  const edit = Draw.begin(layer, { grow: true, late: true });
  for (const x of [200, 380, 390, 900]) Draw.tellBeyond(edit, { x, y: 100 }, Draw.toLocal(layer, x, 100));
  Draw.cancelGrow(layer);
  expect(toast.mock.calls.map(([text]) => text)).toEqual(reason ? [expect.stringContaining(reason)] : []);
});

test("a bent drawing keeps its shape while it has room for a stroke", () => {
  const layer = drawing({ rotation: 0, flipH: false });
  const pen = penOf(layer.rt.canvas!);
  for (let x = 0; x < 60; x += 6) pen.fillRect(x, 0, 3, 40);
  const pins = [-25, 0, 25].map((x, i) => {
    const pos = i === 2 ? [5, 22] : [x, 0];
    return { id: `p${i}`, n: i + 1, rest: [x, 0], pos, joint: i === 1 };
  });
  Object.assign(layer, { puppet: { pins, density: 6, expand: 1, stiffness: 2, showMesh: true, nextN: 4 } });
  const seen = () => {
    const ctx = new OffscreenCanvas(400, 200).getContext("2d", { willReadFrequently: true })!;
    Renderer.render(ctx as never, 0, { transparent: true });
    return ctx.getImageData(0, 0, 400, 200).data;
  };
  const before = seen();
  Draw.begin(layer, { grow: true });
  const differences = seen().filter((value, i) => Math.abs(value - before[i]!) > 40).length;
  expect(layer.rt.canvas!.width).toBeGreaterThan(400);
  // Only the outer edge of the picture may differ. It becomes softer.
  expect(differences).toBeLessThan(50);
  Draw.cancelGrow(layer);
});

test("a stroke far from a picture that pins have turned is kept where it was painted", () => {
  const layer = drawing({ rotation: 0, flipH: false });
  const pins = [-20, 0, 20].map((x, i) => ({ id: `p${i}`, n: i + 1, rest: [x, 0], pos: [0, x] }));
  Object.assign(layer, { puppet: { pins, density: 6, expand: 1, stiffness: 2, showMesh: true, nextN: 4 } });
  for (const x of [10, 390]) dab(layer, x, 100);
  expect([colourAt(10, 100), colourAt(390, 100)]).toEqual(["0101", "0101"]);
});

test("a project saved while the pen is down has the drawing as it was before the stroke", async () => {
  const layer = drawing();
  Draw.pixelsChanged(layer);
  const saved = () => Project.toJSON().layers[0]!;
  const before = JSON.stringify(saved());
  const { png } = saved().data as unknown as { png: SavedPicture };
  await png.file();
  const edit = Draw.begin(layer, { grow: true });
  expect(JSON.stringify(saved())).toBe(before);
  edit.ctx.fillRect(0, 0, 9, 9);
  Draw.grow(edit, 4, 4, 5);
  Draw.end(edit, "Nét cọ");
  const { data } = saved();
  const picture = await createImageBitmap(await (data as unknown as { png: SavedPicture }).png.file());
  expect([picture.width, picture.height]).toEqual([data.w, data.h]);
  expect(JSON.stringify(saved())).not.toBe(before);
});

test("a bent photo that is painted on bends as before, and only grows as far as the stroke", () => {
  const photo = Project.makeBase("image");
  App.project.layers.push(photo);
  const picture = new OffscreenCanvas(80, 60);
  const pen = picture.getContext("2d")!;
  for (let x = 0; x < 80; x += 8) pen.fillRect(x, 0, 4, 60);
  const pins = [-35, 0, 35].map((x, i) => ({
    id: `p${i}`,
    n: i + 1,
    rest: [x, 0],
    pos: [x, i === 2 ? 30 : 0],
  }));
  Object.assign(photo, { pos: [200, 100], puppet: { pins, density: 12, expand: 1, stiffness: 2, nextN: 4 } });
  const type = App.layerType(photo)!;
  vi.spyOn(type, "picture").mockReturnValue(picture);
  vi.spyOn(type, "getSize").mockReturnValue({ w: 80, h: 60 });
  Draw.convertImage(photo, true);
  expect(size(photo)).toEqual([80, 60]);
  const seen = () => {
    const ctx = new OffscreenCanvas(400, 200).getContext("2d", { willReadFrequently: true })!;
    Renderer.render(ctx as never, 0, { transparent: true });
    return ctx.getImageData(100, 0, 200, 200).data;
  };
  const before = seen();
  dab(photo, 360, 100);
  expect(size(photo)[0]).toBeGreaterThan(180);
  const differences = seen().filter((value, i) => Math.abs(value - before[i]!) > 60).length;
  expect(differences).toBeLessThan(60);
});

test("a photo larger than any new drawing can be painted on, whole and where it lies", () => {
  const photo = Project.makeBase("image");
  App.project.layers.push(photo);
  const picture = new OffscreenCanvas(5001, 40);
  picture.getContext("2d")!.fillRect(0, 0, 5001, 40);
  Object.assign(photo, { pos: [200, 100], scale: [10, 600] });
  const type = App.layerType(photo)!;
  vi.spyOn(type, "picture").mockReturnValue(picture);
  vi.spyOn(type, "getSize").mockReturnValue({ w: 5001, h: 40 });
  Draw.convertImage(photo, true);
  vi.restoreAllMocks();
  const edit = Draw.begin(photo, { grow: true });
  const at = Draw.toLocal(photo, 300, 100);
  edit.ctx.fillStyle = "lime";
  edit.ctx.fillRect(at.x - 40, at.y - 4, 80, 8);
  Draw.grow(edit, at.x, at.y, 40);
  Draw.end(edit, "Nét cọ");
  expect([size(photo)[0], colourAt(300, 100), colourAt(100, 100)]).toEqual([5001, "0101", "0001"]);
});

test("an edit that was broken off leaves no trace of the larger bitmap", () => {
  const layer = drawing();
  const before = JSON.stringify({ ...layer, rt: undefined });
  const { canvas } = layer.rt;
  Draw.begin(layer, { grow: true });
  expect(layer.rt.canvas).not.toBe(canvas);
  Draw.cancelGrow(layer);
  expect([layer.rt.canvas === canvas, JSON.stringify({ ...layer, rt: undefined })]).toEqual([true, before]);
});

test("another edit in the middle of a stroke finds the stroke finished, and its undo the layer's own frame", () => {
  const layer = drawing();
  const frame = () => [now().anchor, now().data.w, now().data.h, ...size(now())];
  const before = frame();
  const edit = Draw.begin(layer, { grow: true });
  const finish = App.on("drag:interrupt", () => {
    Draw.grow(edit, 1, 1, 1);
    Draw.end(edit, "Nét cọ");
  });
  App.edit("Lật", () => {
    layer.flipV = true;
  });
  finish();
  expect(History.undoStack.slice(-2).map((step) => step.label)).toEqual(["Nét cọ (nới khung lớp vẽ)", "Lật"]);
  History.undo();
  expect([now().data.w, now().data.h]).toEqual(size(now()));
  History.undo();
  expect(frame()).toEqual(before);
});

test("the larger frame covers what is asked for, up to the largest side", () => {
  const bitmap = { width: 100, height: 50 };
  const points = (x0: number, x1: number) => [
    { x: x0, y: 0 },
    { x: x1, y: 50 },
  ];
  expect(frameAround(bitmap, points(-20.5, 130), 4096)).toEqual({ x: 21, y: 0, w: 151, h: 50 });
  expect(frameAround(bitmap, points(-3000, 6100), 4096)).toMatchObject({ x: 1332, w: 4096 });
  expect(frameAround(bitmap, points(0, 101), 4096)).toBeNull();
  expect(frameAround(bitmap, points(Number.NaN, 500), 4096)).toBeNull();
});

test("a drawing that can't grow for lack of memory keeps its pixels, and gets no undo step", () => {
  const layer = drawing();
  const record = JSON.stringify({ ...layer, rt: undefined });
  const steps = History.undoStack.length;
  const paint = () => {
    try {
      dab(layer, 300, 100);
    } catch (error) {
      expect(error).toBeInstanceOf(IncompletePicture);
    }
    return History.undoStack.length > steps;
  };
  const { refused } = untilThereIsMemory(paint, () => {
    expect([JSON.stringify({ ...layer, rt: undefined }), size(layer)]).toEqual([record, [60, 40]]);
    expect([colourAt(200, 100), colourAt(300, 100)]).toEqual(["1001", "0000"]);
  });
  // The snapshot, the temporary bitmap, the changed pixels and the new bitmap all need memory.
  expect(refused).toBeGreaterThan(2);
  expect([colourAt(200, 100), colourAt(300, 100)]).toEqual(["1001", "0101"]);
  expect([label(), layer.rt.frame]).toEqual(["Nét cọ (nới khung lớp vẽ)", undefined]);
});

test("a late stroke that a drawing can't grow for is refused, and the user is told why", () => {
  const layer = drawing();
  const steps = History.undoStack.length;
  const paint = () => {
    const edit = Draw.begin(layer, { grow: true, late: true });
    const at = Draw.toLocal(layer, 300, 100);
    const [x, y] = [Math.round(at.x), Math.round(at.y)];
    const after = new ImageData(4, 4);
    new Uint32Array(after.data.buffer).fill(0xff00ff00);
    Draw.paint(edit, { x0: x, y0: y, x1: x + 4, y1: y + 4 }, [{ x, y, after }]);
    return Draw.end(edit, "Nét cọ");
  };
  const { refused } = untilThereIsMemory(paint, () => {
    expect([size(layer), History.undoStack.length]).toEqual([[60, 40], steps]);
    expect(UI.toast).toHaveBeenLastCalledWith(expect.stringContaining("Không đủ bộ nhớ"), "warn");
  });
  expect([refused, label()]).toEqual([1, "Nét cọ (nới khung lớp vẽ)"]);
});

test("a photo for whose drawing there is no memory stays a photo", () => {
  const photo = Project.makeBase("image");
  App.project.layers.push(photo);
  const picture = new OffscreenCanvas(80, 60);
  picture.getContext("2d")!.fillRect(0, 0, 80, 60);
  vi.spyOn(App.layerType(photo)!, "picture").mockReturnValue(picture);
  const steps = History.undoStack.length;
  const { refused } = untilThereIsMemory(
    () => Draw.convertImage(photo),
    () => {
      expect([App.getLayer(photo.id)!.type, History.undoStack.length]).toEqual(["image", steps]);
      expect(UI.toast).toHaveBeenLastCalledWith(expect.stringContaining("Không đủ bộ nhớ"), "warn");
    },
  );
  vi.restoreAllMocks();
  expect([refused, App.getLayer(photo.id)!.type]).toEqual([1, "drawing"]);
});
