import "../../model";
import "../../engine";
import "..";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { penOf } from "../../core/bitmap";
import type { ToolEvent } from "../../core/defs";
import type { Layer, LayerData } from "../../core/records";
import type { SavedPicture } from "../../core/saved-picture";
import { defaultComp } from "../../model/comp";
import { newLayer } from "../../model/layer";
import type { StrokeRecord } from "./api";

const toast = vi.fn();
const record: StrokeRecord = { id: "s1", e: 0, c: "#ff0000", w: 4, a: 1, p: [1, 1, 2, 2] };

beforeEach(() => {
  const comp = { ...defaultComp(), id: "C1", width: 8, height: 4 };
  App.project.replace([{ comp, layers: [] }], "C1");
  Object.assign(App.UI, { toast });
  toast.mockClear();
});
afterEach(() => {
  vi.restoreAllMocks();
});

const type = () => App.reg.layerTypes.get("drawing")!;
/** Returns the data that the layer adds to a saved document. */
const save = (layer: Layer) =>
  App.util.clone(type().serialize!(layer)) as LayerData & { png: string; strokes?: unknown[] };
const savedFile = (layer: Layer) => (type().serialize!(layer) as { png: SavedPicture }).png.file();
const pen = (layer: Layer) => penOf(layer.rt.canvas!);
const alphaAt = (layer: Layer, x: number) => pen(layer).getImageData(x, 0, 1, 1).data[3];

/** Returns a saved picture of 8 × 4 pixels. Its first two columns are painted. */
function picture(): string {
  const canvas = document.createElement("canvas");
  canvas.width = 8;
  canvas.height = 4;
  canvas.getContext("2d")!.fillRect(0, 0, 2, 4);
  return canvas.toDataURL();
}

function load(png: string, more: LayerData = {}): Layer {
  const layer = newLayer("L1", "drawing", "Mây", [4, 2]);
  layer.data = { w: 8, h: 4, png, ...more };
  App.Project.ensureRt(layer);
  return layer;
}

const objectAddress = async (png: string) => URL.createObjectURL(await (await fetch(png)).blob());

test("loads its picture, tells about it and saves everything again", async () => {
  const told = vi.fn();
  const off = App.on("layer:pixels", told);
  const data = { place: { x: 1 }, strokes: [record] };
  const layer = load(picture(), data);
  expect(layer.data).toEqual({ w: 8, h: 4, place: { x: 1 } });
  await type().whenReady!(layer);
  off();
  expect(told).toHaveBeenCalledWith({ id: "L1" });
  expect([alphaAt(layer, 1), alphaAt(layer, 2), type().whenReady!(layer)]).toEqual([255, 0, null]);
  expect(save(layer)).toEqual({ w: 8, h: 4, png: picture(), ...data });
  layer.rt.strokeLog = [];
  expect(save(layer)).not.toHaveProperty("strokes");
});

test.each([0, "x", null, 1e9])(
  "with the damaged size %s it is as large as the composition, and can be saved",
  (size) => {
    const layer = load("", { w: size, h: size });
    expect(save(layer)).toMatchObject({ w: 8, h: 4, png: expect.stringMatching(/^data:image.png;base64/) });
  },
);

test("saving while the picture is on its way keeps it", async () => {
  const layer = load(picture());
  expect(save(layer).png).toBe(picture());
  const packed = load(await objectAddress(picture()));
  expect(save(packed).png).toBe(picture());
});

test("what was painted meanwhile lies over the picture", async () => {
  const layer = load(picture());
  pen(layer).fillStyle = "#ff0000";
  pen(layer).fillRect(1, 0, 3, 4);
  await layer.rt.loading;
  expect([0, 1, 3, 4].map((x) => [...pen(layer).getImageData(x, 0, 1, 1).data])).toEqual([
    [0, 0, 0, 255],
    [255, 0, 0, 255],
    [255, 0, 0, 255],
    [0, 0, 0, 0],
  ]);
});

test("what is seen at the playhead comes first, and nobody paints on what isn't there yet", async () => {
  const order: string[] = [];
  const layers = Array.from({ length: 12 }, (_, i) => {
    const layer = Object.assign(load(picture()), { id: `D${i}`, start: i, dur: 1 });
    void layer.rt.loading!.then(() => order.push(layer.id));
    return layer;
  });
  App.project.layers.push(...layers);
  App.state.time = 9.5;
  App.setSelection(["D9"]);
  expect(App.Draw.activeLayer()).toBeNull();
  expect(toast).toHaveBeenLastCalledWith(expect.stringContaining("đang tải"), "warn");
  await Promise.all(layers.map(({ rt }) => rt.loading));
  expect(order.indexOf("D9")).toBeLessThan(4);
  expect(App.Draw.activeLayer()!.id).toBe("D9");
  App.state.time = 0;
});

test("the first pictures don't wait until the files of all drawings are read", async () => {
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  const addresses = await Promise.all(Array.from({ length: 12 }, () => objectAddress(picture())));
  const { fetch } = window;
  const request = vi
    .spyOn(window, "fetch")
    .mockImplementation((address) => opened.then(() => fetch(address)));
  const layers = addresses.map((address) => load(address));
  await new Promise((resolve) => setTimeout(resolve));
  expect(request).toHaveBeenCalledTimes(4);
  open();
  await Promise.all(layers.map(({ rt }) => rt.loading));
  expect([request.mock.calls.length, ...layers.map((layer) => alphaAt(layer, 1))]).toEqual([
    12,
    ...layers.map(() => 255),
  ]);
});

test("a picture that can't be read is kept and reported once for all layers", async () => {
  const broken = `data:image/png;base64,${btoa("not a picture")}`;
  const address = await objectAddress(broken);
  const layers = [load(broken), load(address)];
  App.project.layers.push(...layers);
  await Promise.all(layers.map((layer) => layer.rt.loading));
  URL.revokeObjectURL(address);
  expect(layers.map((layer) => save(layer).png)).toEqual([broken, broken]);
  await vi.waitFor(() => expect(toast).toHaveBeenCalledTimes(1));
  expect(toast).toHaveBeenCalledWith(expect.stringContaining('"Mây", "Mây"'), "warn");
  pen(layers[0]!).fillRect(0, 0, 8, 4);
  const again = load(save(layers[0]!).png);
  await again.rt.loading;
  expect(alphaAt(again, 7)).toBe(255);
});

test("nobody hears of a picture that can't be read in a project that was closed meanwhile", async () => {
  const broken = `data:image/png;base64,${btoa("not a picture")}`;
  const left = load(broken);
  const opened = newLayer("L2", "drawing", "Cây", [4, 2]);
  opened.data = { w: 8, h: 4, png: broken };
  App.Project.ensureRt(opened);
  App.project.layers.push(opened);
  await Promise.all([left.rt.loading, opened.rt.loading]);
  await vi.waitFor(() => expect(toast).toHaveBeenCalled());
  expect(toast.mock.calls).toEqual([[expect.stringContaining('lớp vẽ "Cây".'), "warn"]]);
});

test("a document can't make the editor call an address", async () => {
  const request = vi.spyOn(window, "fetch");
  const layer = load("https://example.invalid/p.png");
  await layer.rt.loading;
  expect(request).not.toHaveBeenCalled();
  expect(save(layer).png).toBe("https://example.invalid/p.png");
});

test("copies get the pixels and a log of their own, also while the picture loads", async () => {
  const source = load(picture(), { strokes: [record, null, { id: "s2" }] });
  const early = App.Project._cloneLayer(source);
  await Promise.all([source.rt.loading, early.rt.loading]);
  const late = App.Project._cloneLayer(source);
  late.rt.strokeLog = [...late.rt.strokeLog!, record];
  expect([alphaAt(early, 1), alphaAt(late, 1)]).toEqual([255, 255]);
  expect([source.rt.strokeLog!.length, early.rt.strokeLog!.length]).toEqual([1, 1]);
});

test("a bitmap that outgrew its noted size is drawn and saved whole", async () => {
  const layer = App.Project.addLayer("drawing");
  layer.rt.canvas!.width = 16;
  pen(layer).fillRect(15, 0, 1, 4);
  expect(App.Renderer.layerSize(layer, 0)).toEqual({ w: 16, h: 4 });
  const { w, h, png } = save(layer);
  const again = load(png, { w, h });
  await again.rt.loading;
  expect(alphaAt(again, 15)).toBe(255);
});

test("a live stroke draws the layer until it is done", () => {
  const layer = App.Project.addLayer("drawing");
  const stroke = { done: false, preview: vi.fn() };
  layer.rt.stroke = stroke;
  const ctx = document.createElement("canvas").getContext("2d")!;
  App.Renderer.render(ctx, 0);
  expect(stroke.preview).toHaveBeenCalledWith(ctx, -4, -2);
  stroke.done = true;
  App.Renderer.render(ctx, 0);
  expect(stroke.preview).toHaveBeenCalledTimes(1);
});

test("a picture is encoded again only after a change, never when it was just loaded, and as it was when asked", async () => {
  const layer = load(await objectAddress(picture()));
  App.project.layers.push(layer);
  await layer.rt.loading;
  const loaded = await savedFile(layer);
  expect([await savedFile(layer), loaded.type]).toEqual([loaded, "image/png"]);
  pen(layer).fillRect(4, 0, 1, 4);
  App.emit("layer:pixels", { id: layer.id });
  const asked = savedFile(layer);
  pen(layer).fillRect(5, 0, 1, 4);
  const shown = await createImageBitmap(await asked);
  const seen = document.createElement("canvas").getContext("2d")!;
  seen.drawImage(shown, 0, 0);
  expect([3, 4, 5].map((x) => seen.getImageData(x, 0, 1, 1).data[3])).toEqual([0, 255, 0]);
  expect(await savedFile(layer)).toBe(await asked);
  App.emit("layer:pixels", { id: layer.id });
  expect(await savedFile(layer)).not.toBe(await asked);
});

test("a layer deleted while somebody paints on it comes back with the stroke, which is a step of its own", () => {
  const { Draw, History, Project } = App;
  const layer = Project.addLayer("drawing");
  const edit = Draw.begin(layer);
  const finish = App.on("drag:interrupt", () => {
    edit.ctx.fillRect(1, 0, 1, 1);
    Draw.grow(edit, 1, 0, 1);
    Draw.end(edit, "Nét cọ");
  });
  App.edit("Xóa lớp", () => void App.project.layers.splice(0));
  finish();
  expect(History.undoStack.slice(-2).map(({ label }) => label)).toEqual(["Nét cọ", "Xóa lớp"]);
  History.undo();
  expect(alphaAt(App.project.layers[0]!, 1)).toBe(255);
  History.undo();
  expect(alphaAt(App.project.layers[0]!, 1)).toBe(0);
});

test.each([
  ["redo", () => App.History.redo()],
  ["an emptied drawing", () => App.runCommand("drawing.clear")],
])("%s in the middle of a dragged shape damages nothing: undo gives every pixel back", (_, act) => {
  const { Draw, History, Project } = App;
  const layer = Project.addLayer("drawing");
  const pixels = () => [...pen(layer).getImageData(0, 0, 8, 4).data];
  const box = Draw.shape({
    label: "Hình",
    draw: (ctx, x0, y0, x1, y1) => ctx.fillRect(x0, y0, x1 - x0, y1 - y0),
  });
  const off = App.on("drag:interrupt", () => box.onCancel!("interrupt"));
  const at = (x: number, y: number) => ({ x, y, button: 0 }) as ToolEvent;
  const drag = (from: ToolEvent, to: ToolEvent, then = () => {}) => {
    box.onPointerDown!(from);
    box.onPointerMove!(to);
    then();
    box.onPointerMove!(at(to.x, 1));
    box.onPointerUp!(at(to.x, 1));
  };
  drag(at(0, 0), at(3, 4));
  const [before, steps] = [pixels(), History.undoStack.length];
  drag(at(4, 0), at(8, 4));
  // The program calls `pack` while the user pauses. The undo step then keeps only pixels that differ from the current
  // bitmap.
  while (History.undoStack.at(-1)!.pack!());
  History.undo();
  drag(at(2, 0), at(6, 4), act);
  off();
  const after = pixels();
  while (History.undoStack.length > steps) History.undo();
  expect(pixels()).toEqual(before);
  while (History.redoStack.length) History.redo();
  expect(pixels()).toEqual(after);
});

test("a saved picture that arrives in the middle of a stroke stays when the stroke is taken back", async () => {
  const { Draw, History } = App;
  const layer = load(picture());
  App.project.layers.push(layer);
  const edit = Draw.begin(layer, { late: true });
  edit.under.keep({ x0: 0, y0: 0, x1: 8, y1: 4 });
  await layer.rt.loading;
  const [before, after] = [pen(layer).getImageData(1, 0, 4, 4), new ImageData(4, 4)];
  Draw.paint(edit, { x0: 1, y0: 0, x1: 5, y1: 4 }, [{ x: 1, y: 0, before, after }]);
  Draw.end(edit, "Tẩy");
  const seen = () => [0, 1, 2].map((x) => alphaAt(layer, x));
  expect(seen()).toEqual([255, 0, 0]);
  History.undo();
  expect(seen()).toEqual([255, 255, 0]);
});

test.each([
  ["nothing", []],
  ["a pixel in the last corner", [[299, 199, 1, 1]]],
  [
    "two pixels far apart",
    [
      [5, 90, 1, 1],
      [200, 91, 1, 1],
    ],
  ],
  ["all of it", [[0, 0, 300, 200]]],
  ["a place across several strips", [[31, 63, 70, 34]]],
])("of a drawing is known exactly where it is painted: %s", (_, fields) => {
  const layer = load(picture());
  App.project.layers.push(layer);
  Object.assign(layer.rt.canvas!, { width: 300, height: 200 });
  for (const [x, y, w, h] of fields) pen(layer).fillRect(x!, y!, w!, h!);
  App.emit("layer:pixels", { id: layer.id });
  const ends = fields.map(([x, y, w, h]) => [x!, y!, x! + w!, y! + h!]);
  const edge = (i: number, pick: (...values: number[]) => number) => pick(...ends.map((end) => end[i]!));
  const box = { x0: edge(0, Math.min), y0: edge(1, Math.min), x1: edge(2, Math.max), y1: edge(3, Math.max) };
  expect(App.Draw.painted(layer)).toEqual(fields.length ? box : null);
});

test("of several selected drawings, a tool that changes paint gets the one at the pointer, also at a later frame", () => {
  const { Draw, Project } = App;
  const [left, right, laterLeft, laterRight] = [0, 1].flatMap((start) =>
    [0, 5].map((x) => {
      const layer = Project.addLayer("drawing", { start, dur: 1, row: `R${x}`, select: false });
      for (const side of [x, x + 2]) pen(layer).fillRect(side, 0, 1, 4);
      App.emit("layer:pixels", { id: layer.id });
      return layer;
    }),
  ) as [Layer, Layer, Layer, Layer];
  App.state.time = 0;
  App.setSelection([left.id, right.id]);
  const at = (x: number) => Draw.activeLayer(() => null, { x, y: 2 });
  expect([at(1.5), at(3.5), at(4.5), at(6.5)]).toEqual([left, left, right, right]);
  expect(App.state.selection).toEqual([left.id, right.id]);
  expect(Draw.activeLayer()).toBe(right);
  App.state.time = 1.5;
  expect([at(1.5), at(6.5)]).toEqual([laterLeft, laterRight]);
  App.state.time = 0;
});

test("a tool that changes paint leaves a selected photo alone that fills the frame behind a selected drawing", async () => {
  const { Draw, Media, Project } = App;
  const canvas = new OffscreenCanvas(8, 4);
  canvas.getContext("2d")!.fillRect(0, 0, 8, 4);
  const [item] = await Media.importFiles([
    new File([await canvas.convertToBlob()], "a.png", { type: "image/png" }),
  ]);
  const photo = Project.addMedia(item!, 0)!;
  await App.layerType(photo)!.whenReady!(photo);
  const drawing = Project.addLayer("drawing", { start: 0 });
  for (const x of [2, 5]) pen(drawing).fillRect(x, 0, 1, 16);
  App.emit("layer:pixels", { id: drawing.id });
  App.setSelection([drawing.id, photo.id]);
  const at = (x: number) => Draw.activeLayer(() => null, { x, y: 8 });
  expect([at(0.5), at(2.5), at(4)]).toEqual([drawing, drawing, drawing]);
  expect(photo.type).toBe("image");
});

test("after a step to the row's next drawing, tools change what is seen there, never the drawing left behind", () => {
  const { Draw, Project } = App;
  const [first, second] = [0, 1].map((start) => {
    const layer = Project.addLayer("drawing", { start, dur: 1, row: "R9", select: false });
    pen(layer).fillRect(0, 0, 8, 4);
    App.emit("layer:pixels", { id: layer.id });
    return layer;
  }) as [Layer, Layer];
  const painted = () => [first, second].map((layer) => alphaAt(layer, 1));
  App.setSelection([first.id]);
  App.state.time = 1.5;
  App.runCommand("drawing.clear");
  expect([painted(), App.state.selection]).toEqual([[255, 0], [second.id]]);
  App.setSelection([first.id]);
  expect(Draw.activeLayer()).toBe(second);
  App.state.time = 2.5;
  App.runCommand("drawing.clear");
  second.locked = true;
  App.state.time = 1.5;
  App.runCommand("drawing.clear");
  App.state.time = 0;
  expect(toast.mock.calls.map(([text]) => text)).toEqual([
    "Hàng của lớp vẽ đã chọn không có hình vẽ nào tại đầu phát",
    `Lớp vẽ "${second.name}" đang bị khóa`,
  ]);
  expect(painted()).toEqual([255, 0]);
});

test("a vector graphic that grows during the film becomes a drawing in its largest size", async () => {
  const { Anim, Draw, Media, Project } = App;
  const square =
    '<svg xmlns="http://www.w3.org/2000/svg" width="10" height="10"><path d="M0 0h9v9H0z"/></svg>';
  const [item] = await Media.importFiles([new File([square], "a.svg", { type: "image/svg+xml" })]);
  const layer = Project.addMedia(item!, 0)!;
  await App.layerType(layer)!.whenReady!(layer);
  Anim.setKey(layer, "scale", 0, [200, 200]);
  Anim.setKey(layer, "scale", 2, [400, 400]);
  expect(Draw.convertImage(layer)).toBe(true);
  expect(layer.data).toMatchObject({ imgRect: [expect.any(Number), expect.any(Number), 40, 40] });
  expect(layer.keys["scale"]!.map(({ v }) => v)).toEqual([
    [50, 50],
    [100, 100],
  ]);
});
