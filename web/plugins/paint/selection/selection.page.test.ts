import "../../../ui";
import "../../../model";
import "../../../engine";
import "../../../layers";
import "../../../shell/keyboard";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import { untilThereIsMemory } from "../../../core/memory-test-kit";
import type { Layer } from "../../../core/records";
import { corner } from "../../../model/path/bezier";
import { PixelSel, type SelectionOp } from "../selection-api";
import ".";

const { History, Project, Renderer } = App;
const toast = vi.fn();
App.UI.toast = toast;
Object.assign(App.Viewer, { drawOverlay() {}, resetViews() {}, exportViews() {} });

const [W, H] = [80, 60];

beforeEach(() => {
  Project.newProject();
  Project.setComp({ width: W, height: H, fps: 10 });
  Object.assign(App.state, { time: 0, selection: [], tool: "selrect", selectedKeys: [] });
  App.state.toolOpts.selFeather = 0;
  App.markDirty(false);
  toast.mockClear();
});

/** Adds a drawing of 40 × 30 pixels. Each quarter has its own colour. */
function drawing(fields: Partial<Layer> = {}): Layer {
  const layer = App.edit("Vẽ", () => {
    const made = Object.assign(Project.addLayer("drawing", { start: 0, dur: 4 }), fields);
    const canvas = made.rt.canvas!;
    [canvas.width, canvas.height] = [40, 30];
    Object.assign(made.data, { w: 40, h: 30 });
    const pen = penOf(canvas);
    for (const [i, colour] of ["red", "lime", "blue", "white"].entries()) {
      pen.fillStyle = colour;
      pen.fillRect((i % 2) * 20, i < 2 ? 0 : 15, 20, 15);
    }
    return made;
  });
  History.clear();
  App.markDirty(false);
  return layer;
}

function picture(t = 0): Uint8ClampedArray {
  const ctx = new OffscreenCanvas(W, H).getContext("2d")! as unknown as CanvasRenderingContext2D;
  Renderer.renderComp(ctx, App.project.comp, App.project.layers, t);
  return ctx.getImageData(0, 0, W, H).data;
}
/** Returns how many colour values differ visibly. */
const difference = (a: Uint8ClampedArray, b: Uint8ClampedArray) =>
  a.reduce((count, v, i) => count + (Math.abs(v - b[i]!) > 24 ? 1 : 0), 0);

const labels = () => History.undoStack.map(({ label }) => label);
const said = () => toast.mock.lastCall?.[0];
const box = () => Object.values(PixelSel.get()?.bbox ?? {});

/** Selects a rectangle that is given in pixels of the layer. */
function frame(layer: Layer, x0: number, y0: number, x1: number, y1: number, op?: SelectionOp): void {
  const size = Renderer.layerSize(layer);
  const mask = new Uint8Array(size.w * size.h);
  for (let y = y0; y < y1; y++) mask.fill(255, y * size.w + x0, y * size.w + x1);
  PixelSel.setMask(layer, mask, op);
}

test("every change of the selection is one step that leaves the project as saved as it was", () => {
  const [first, second] = [drawing(), drawing()];
  frame(first, 0, 0, 10, 10, "sub");
  expect([PixelSel.has(), labels()]).toEqual([false, []]);
  frame(first, 0, 0, 10, 10);
  frame(first, 5, 5, 20, 20, "add");
  frame(first, 0, 0, 30, 8, "sub");
  expect(box()).toEqual([0, 8, 20, 20]);
  frame(second, 0, 0, 5, 5, "sub");
  frame(second, 0, 0, 5, 5, "add");
  expect([PixelSel.layer(), box()]).toEqual([second, [0, 0, 5, 5]]);
  PixelSel.invert();
  PixelSel.selectAll();
  PixelSel.invert();
  expect(PixelSel.has()).toBe(false);
  expect(labels()).toEqual([
    "Vùng chọn",
    "Vùng chọn (cộng)",
    "Vùng chọn (trừ)",
    "Vùng chọn (cộng)",
    "Đảo vùng chọn",
    "Chọn toàn bộ",
    "Đảo vùng chọn",
  ]);
  for (let i = 0; i < 4; i++) History.undo();
  expect([PixelSel.layer(), box()]).toEqual([first, [0, 8, 20, 20]]);
  History.redo();
  expect([box(), App.state.dirty]).toEqual([[0, 0, 5, 5], false]);
});

test("the selection goes with its layer, its size or its project, without a step", () => {
  const layer = drawing();
  frame(layer, 0, 0, 10, 10);
  App.edit("Xóa", () => Project.removeLayers([layer.id]));
  expect([PixelSel.get(), labels()]).toEqual([null, ["Vùng chọn", "Xóa"]]);
  History.undo();
  expect(PixelSel.has()).toBe(false);

  const again = App.getLayer(layer.id)!;
  frame(again, 0, 0, 10, 10);
  again.rt.canvas!.width = 50;
  App.emit("project:changed", { source: "test" });
  expect(PixelSel.has()).toBe(false);
  History.undo();
  History.redo();
  expect(PixelSel.has()).toBe(false);

  frame(again, 0, 0, 10, 10);
  const { id } = again;
  PixelSel.penPath().pts.push(corner(5, 5));
  Project.newProject();
  expect([drawing().id, PixelSel.get(), PixelSel.penPath().pts]).toEqual([id, null, []]);
});

test("shapes are selected where they are seen", () => {
  const layer = drawing({ pos: [40, 30], scale: [50, 100], rotation: 90 });
  // On screen, the layer covers 30 × 20 pixels from (25, 20) on and is rotated clockwise by 90°.
  const corners = [
    { x: 45, y: 35 },
    { x: 25, y: 20 },
  ];
  PixelSel.shapeSelect("rect", corners);
  expect([PixelSel.layer(), box()]).toEqual([layer, [0, 10, 30, 30]]);
  PixelSel.shapeSelect("rect", corners.toReversed(), "sub");
  expect(PixelSel.has()).toBe(false);
  PixelSel.shapeSelect("ellipse", corners);
  expect(box()).toEqual([0, 10, 30, 30]);
  expect(PixelSel.pathSelect([25, 20, 0, 0, 0, 0, 55, 20, 0, 0, 0, 0])).toBe(false);
  expect(said()).toBe("Đường cần ít nhất 3 đỉnh để thành vùng chọn");
});

test("keys pressed while the wand is still looking are about what it selects", async () => {
  const layer = drawing();
  const { Keyboard } = App;
  Keyboard.rebuild();
  App.setSelection([layer.id]);
  App.state.tool = "selwand";
  const event = { button: 0, x: 25, y: 20, viewer: { setCursor() {} } };
  App.reg.tools.get("selwand")!.onPointerDown!(event as never);
  const press = (key: string) => Keyboard.onKey(new KeyboardEvent("keydown", { key, cancelable: true }));
  press("Delete");
  press("Escape");
  expect(labels()).toEqual([]);
  await vi.waitFor(() => expect(labels()).toHaveLength(3));
  expect(labels()).toEqual(["Đũa thần", "Xóa điểm ảnh trong vùng chọn", "Bỏ chọn"]);
  expect(App.project.layers).toHaveLength(1);
});

test("an edit that changes the selection is one step, also when it is the first", () => {
  const layer = drawing();
  frame(layer, 0, 0, 10, 10);
  History.clear();
  PixelSel.toLayer(false);
  expect(labels()).toEqual(["Sao chép vùng chọn sang lớp mới"]);
  History.undo();
  expect([PixelSel.layer()?.id, box()]).toEqual([layer.id, [0, 0, 10, 10]]);
});

test("the wand selects a colour; beside the picture it deselects", async () => {
  drawing();
  App.state.toolOpts.selContig = true;
  expect(await PixelSel.wandAt(45, 20)).toBe(true);
  expect(box()).toEqual([20, 0, 40, 15]);
  await Promise.all([PixelSel.wandAt(45, 40, "add"), PixelSel.wandAt(45, 20, "sub")]);
  expect([box(), labels()]).toEqual([
    [20, 15, 40, 30],
    ["Đũa thần", "Đũa thần (cộng)", "Đũa thần (trừ)"],
  ]);
  expect(await PixelSel.wandAt(1, 1, "add")).toBe(false);
  expect(PixelSel.has()).toBe(true);
  expect([await PixelSel.wandAt(1, 1), PixelSel.has(), labels().at(-1)]).toEqual([false, false, "Bỏ chọn"]);
});

test("large pictures give the same, from their worker", async () => {
  const layer = drawing();
  const canvas = layer.rt.canvas!;
  [canvas.width, canvas.height] = [1200, 900];
  penOf(canvas).fillRect(100, 100, 300, 200);
  Object.assign(layer, { scale: [5, 5] });
  expect(await PixelSel.wandAt(40 - 400 / 20, 30 - 300 / 20)).toBe(true);
  expect(box()).toEqual([100, 100, 400, 300]);
});

test("large photos are looked through one after the other, also those made of lines", async () => {
  const canvas = new OffscreenCanvas(1200, 900);
  canvas.getContext("2d")!.fillRect(100, 100, 300, 200);
  const lines =
    '<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="900"><path d="M600 450h300v200h-300z"/></svg>';
  await App.Media.importFiles([
    new File([await canvas.convertToBlob()], "a.png", { type: "image/png" }),
    new File([lines], "b.svg", { type: "image/svg+xml" }),
  ]);
  const [photo, drawn] = App.Media.list().map((item) => Project.addMedia(item, 0)!);
  for (const layer of [photo!, drawn!]) {
    Object.assign(layer, { scale: [5, 5], pos: [40, 30] });
    await App.layerType(layer)!.whenReady!(layer);
  }
  const select = async (layer: Layer, x: number, y: number) => {
    App.setSelection([layer.id]);
    await PixelSel.wandAt(40 + (x - 600) / 20, 30 + (y - 450) / 20);
    return box();
  };
  const [inside, below] = [
    [100, 100, 400, 300],
    [600, 450, 900, 650],
  ];
  expect(await select(photo!, 200, 200)).toEqual(inside);
  expect(await select(drawn!, 700, 500)).toEqual(below);
  expect(await select(photo!, 200, 200)).toEqual(inside);
  expect(await select(photo!, 10, 10)).toEqual([0, 0, 1200, 900]);
});

test.each([
  ["plain", {}],
  ["turned and scaled", { rotation: 30, scale: [150, 80], anchor: [7, -4] }],
  ["flipped", { flipH: true, anchor: [6, 3] }],
  ["flipped both ways and turned", { flipH: true, flipV: true, rotation: 200, anchor: [-5, 9], opacity: 60 }],
] as [string, Partial<Layer>][])(
  "pixels of a %s layer stay in their place when they are cut",
  (_, fields) => {
    const parent = Project.addLayer("null", { select: false });
    Object.assign(parent, { pos: [5, -3], rotation: 10, start: 0, dur: 10 });
    const layer = drawing({ ...fields, parent: parent.id });
    for (const [t, v] of [
      [0, layer.anchor],
      [2, [12, -9]],
    ] as const)
      App.Anim.setKey(layer, "anchor", t, [...v]);
    const [before, later] = [picture(), picture(1.5)];
    frame(layer, 4, 6, 24, 26);
    const cut = PixelSel.toLayer(true)!;
    expect([cut.type, cut.data, cut.flipH, cut.flipV]).toEqual([
      "drawing",
      { w: 20, h: 20 },
      undefined,
      undefined,
    ]);
    // Along the cut, half-covered pixels of both layers lie over each other, so a few values differ.
    expect(difference(picture(), before)).toBeLessThan(250);
    expect(difference(picture(1.5), later)).toBeLessThan(250);
    layer.visible = false;
    expect(difference(picture(), before)).toBeGreaterThan(500);
    layer.visible = true;
    expect([PixelSel.has(), labels()]).toEqual([false, ["Vùng chọn", "Cắt vùng chọn sang lớp mới"]]);
    History.undo();
    expect([App.project.layers.length, difference(picture(), before), box()]).toEqual([2, 0, [4, 6, 24, 26]]);
    History.redo();
    expect([App.project.layers.length, PixelSel.has()]).toEqual([3, false]);
    expect(difference(picture(), before)).toBeLessThan(250);
  },
);

test("pixels that can't be taken are still copied where that was asked for", () => {
  const layer = drawing({ locked: true });
  frame(layer, 0, 0, 10, 10);
  expect([PixelSel.cut(), said()]).toEqual([null, "Lớp đang bị khóa"]);
  expect([App.clipKind, box(), App.project.layers.length]).toEqual(["pixels", [0, 0, 10, 10], 1]);
  Object.assign(layer, { locked: false, visible: false });
  expect([PixelSel.clearPixels(), said()]).toEqual([false, "Lớp đang ẩn — bật con mắt để xóa điểm ảnh"]);
  layer.visible = true;
  expect(PixelSel.clearPixels()).toBe(true);
  const alpha = () => penOf(App.getLayer(layer.id)!.rt.canvas!).getImageData(5, 5, 1, 1).data[3];
  expect([alpha(), PixelSel.has(), App.state.dirty, labels().at(-1)]).toEqual([
    0,
    true,
    true,
    "Xóa điểm ảnh trong vùng chọn",
  ]);
  History.undo();
  expect(alpha()).toBe(255);
  expect(PixelSel.paste()).toMatchObject({ name: `${layer.name} (vùng chọn)`, data: { w: 10, h: 10 } });
});

test("pasted pixels come back at their time, or begin at the playhead; strangers are no parents", () => {
  const parent = Project.addLayer("null", { select: false });
  const matte = Project.addLayer("drawing", { select: false, start: 1, dur: 2 });
  const layer = drawing({ parent: parent.id, start: 1, dur: 2, matte: { src: matte.id, mode: "alpha" } });
  App.Anim.setKey(layer, "opacity", 1.5, 50);
  App.state.time = 1;
  frame(layer, 0, 0, 10, 10);
  PixelSel.copy();
  App.state.time = 2.5;
  const back = PixelSel.paste()!;
  expect([back.start, back.parent, back.keys.opacity![0]!.t]).toEqual([1, parent.id, 1.5]);
  expect(back.matte).toEqual(layer.matte);
  expect(back.keys.opacity![0]!.id).not.toBe(layer.keys.opacity![0]!.id);
  expect(App.project.layers.indexOf(back)).toBe(App.project.layers.indexOf(layer) - 1);
  App.state.time = 4;
  const later = PixelSel.paste()!;
  expect([later.start, later.keys.opacity![0]!.t]).toEqual([4, 4.5]);
  expect(later.matte, "a matte that has ended would hide the pixels").toBeUndefined();
  Project.newProject();
  Project.addLayer("null");
  App.state.time = 0;
  expect(PixelSel.paste()).toMatchObject({ start: 0, parent: null });
});

test("a soft edge reaches beyond the selection, inside of the picture", () => {
  const layer = drawing();
  frame(layer, 10, 2, 20, 12);
  App.state.toolOpts.selFeather = 4;
  expect(PixelSel.toLayer(false)!.data).toEqual({ w: 24, h: 19 });
});

test("a soft edge doesn't fade along the edges of the picture", () => {
  const layer = drawing();
  frame(layer, 0, 0, 20, 30);
  App.state.toolOpts.selFeather = 6;
  PixelSel.clearPixels();
  const alphas = (x: number) =>
    [0, 15, 29].map((y) => penOf(layer.rt.canvas!).getImageData(x, y, 1, 1).data[3]);
  expect([alphas(0), alphas(39)]).toEqual([
    [0, 0, 0],
    [255, 255, 255],
  ]);
});

test.each([
  ["doesn't fade along the edges of a photo that has been painted on", { imgRect: [8, 8, 32, 22] }, 0],
  ["fades where a drawing is painted, too", {}, 127],
])("a soft edge %s", (_, data, atEdge) => {
  const layer = drawing();
  Object.assign(layer.data, data);
  const pen = penOf(layer.rt.canvas!);
  pen.clearRect(0, 0, 40, 8);
  pen.clearRect(0, 0, 8, 30);
  frame(layer, 8, 8, 22, 30);
  App.state.toolOpts.selFeather = 6;
  PixelSel.clearPixels();
  const isAbout = (x: number, y: number, alpha: number) =>
    Math.abs(pen.getImageData(x, y, 1, 1).data[3]! - alpha) < 38;
  expect([isAbout(8, 20, atEdge), isAbout(22, 20, 127), isAbout(39, 20, 255)]).toEqual([true, true, true]);
});

test("after a step to the row's next drawing, selected pixels are removed from what is seen there", () => {
  const first = drawing({ dur: 1, row: "R9" });
  const second = drawing({ start: 1, dur: 1, row: "R9" });
  const isPainted = () =>
    [first, second].map(
      ({ id }) => penOf(App.getLayer(id)!.rt.canvas!).getImageData(5, 5, 1, 1).data[3] === 255,
    );
  App.setSelection([first.id]);
  frame(first, 0, 0, 10, 10);
  App.state.time = 1.5;
  expect([PixelSel.clearPixels(), isPainted(), App.state.selection]).toEqual([
    true,
    [true, false],
    [second.id],
  ]);
  History.undo();
  App.state.time = 2.5;
  expect([PixelSel.clearPixels(), said()]).toEqual([false, `Lớp "${second.name}" không hiện tại đầu phát`]);
  expect([PixelSel.selectAll(), isPainted()]).toEqual([false, [true, true]]);
  App.setSelection([first.id]);
  App.state.time = 1.5;
  App.runCommand("sel.all");
  expect(PixelSel.layer()?.id).toBe(second.id);
});

test.each(["drawing", "photo"])(
  "without memory, nothing is cut out of a %s, and the user is told why",
  (kind) => {
    const layer = drawing();
    if (kind === "photo") {
      const { canvas } = layer.rt;
      layer.type = "image";
      layer.rt = { _ok: true };
      vi.spyOn(App.layerType(layer)!, "picture").mockReturnValue(canvas!);
      vi.spyOn(App.layerType(layer)!, "getSize").mockReturnValue({ w: 40, h: 30 });
    }
    frame(layer, 4, 6, 24, 26);
    const before = labels();
    const document = Project.snapshot();
    const { refused } = untilThereIsMemory(
      () => PixelSel.toLayer(true, true),
      () => {
        expect(said()).toContain("Không đủ bộ nhớ");
        expect([Project.snapshot().equals(document), labels(), box()]).toEqual([
          true,
          before,
          [4, 6, 24, 26],
        ]);
      },
    );
    vi.restoreAllMocks();
    expect(refused).toBeGreaterThan(1);
    expect([labels().at(-1), App.project.layers.length]).toEqual(["Cắt vùng chọn sang lớp mới", 2]);
    const alphaAt = ({ rt }: Layer, x: number, y: number) =>
      penOf(rt.canvas!).getImageData(x, y, 1, 1).data[3];
    expect([alphaAt(App.getLayer(layer.id)!, 10, 10), alphaAt(App.getSelectedLayer()!, 6, 4)]).toEqual([
      0, 255,
    ]);
  },
);
