import "../../../model";
import "../../../engine";
import "../..";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../../core/app";
import { penOf } from "../../../core/bitmap";
import type { Layer } from "../../../core/records";
import { bitmapInMemory, packedOf, readBitmap } from "../../../core/resting";
import { defaultComp } from "../../../model/comp";

const { Draw, History, Project } = App;
const [W, H] = [64, 32];

/** Pretends that the device has memory for the bitmaps of this many drawings. */
function setRoom(drawings: number): void {
  const deviceMemory = (20 * drawings * 4 * W * H) / 2 ** 30;
  Object.defineProperty(navigator, "deviceMemory", { value: deviceMemory, configurable: true });
}

beforeEach(() => {
  Object.assign(App.UI, { toast: vi.fn() });
  const comp = { ...defaultComp(), id: "C1", width: W, height: H, fps: 10, duration: 6 };
  App.project.replace([{ comp, layers: [] }], "C1");
  History.clear();
  App.state.time = 0;
  setRoom(2);
});
afterEach(() => {
  Reflect.deleteProperty(navigator, "deviceMemory");
});

function stroke({ id }: Layer, x: number, colour = "red"): void {
  const edit = Draw.begin(App.getLayer(id)!);
  edit.ctx.fillStyle = colour;
  edit.ctx.fillRect(x, 0, 4, 4);
  Draw.grow(edit, x + 2, 2, 2);
  Draw.end(edit, "Nét cọ");
}

/** Adds six drawings that follow each other in a row. Drawing `i` has a mark at x = 8 × i. */
function cartoon(): Layer[] {
  const layers = Array.from({ length: 6 }, (_, start) =>
    Project.addLayer("drawing", { start, dur: 1, row: "R1", select: false }),
  );
  for (const [i, layer] of layers.entries()) stroke(layer, 8 * i);
  return layers;
}

const now = (layers: readonly Layer[]) => layers.map(({ id }) => App.getLayer(id)!);
const resting = (layers: readonly Layer[]) =>
  now(layers).filter(({ rt }) => packedOf(rt) && !bitmapInMemory(rt));
const alphaAt = ({ rt }: Layer, x: number) => penOf(readBitmap(rt)!).getImageData(x, 1, 1, 1).data[3];
/** Returns the positions of the marks on a drawing. */
const marks = (layer: Layer) => [0, 8, 16, 24, 32, 40, 48, 56].filter((x) => alphaAt(layer, x + 1));

const untilRest = (layers: readonly Layer[], count: number) =>
  vi.waitFor(() => expect(resting(layers).length).toBe(count));

test("drawings that aren't needed soon rest; strokes, undo and redo on them lose nothing", async () => {
  const layers = cartoon();
  await untilRest(layers, 4);
  expect(resting(layers)).not.toContain(App.getLayer(layers[0]!.id));
  stroke(layers[5]!, 56);
  await untilRest(layers, 4);
  const all = () => now(layers).map(marks);
  const before = [[0], [8], [16], [24], [32], [40, 56]];
  expect(all()).toEqual(before);
  for (let i = 0; i < 3; i++) History.undo();
  expect(all()).toEqual([[0], [8], [16], [24], [], []]);
  await untilRest(layers, 4);
  for (let i = 0; i < 3; i++) History.redo();
  expect(all()).toEqual(before);
});

test("a stroke that begins while the drawing is being compressed stays", async () => {
  const layers = cartoon();
  const last = layers[5]!;
  await vi.waitFor(() => expect(Object.getOwnPropertyDescriptor(last.rt, "canvas")!.get).toBeDefined());
  stroke(last, 48);
  await untilRest(layers, 4);
  expect(marks(last)).toEqual([40, 48]);
});

test("paint on a bitmap that somebody has kept since before the rest isn't lost", async () => {
  const layers = cartoon();
  const last = layers[5]!;
  const kept = last.rt.canvas!;
  await untilRest(layers, 4);
  expect(resting(layers)).toContain(last);
  penOf(kept).fillRect(48, 0, 4, 4);
  Draw.pixelsChanged(last);
  expect(bitmapInMemory(last.rt)).toBe(kept);
  expect([packedOf(last.rt), marks(last)]).toEqual([null, [40, 48]]);
});

test("copies share their compressed pixels until one of them is painted on", async () => {
  const layers = cartoon();
  await untilRest(layers, 4);
  const [copy] = Project.copyLayers([layers[5]!]);
  expect(packedOf(copy!.rt)).toBe(packedOf(layers[5]!.rt));
  App.project.layers.push(copy!);
  stroke(copy!, 0);
  expect([marks(copy!), marks(layers[5]!)]).toEqual([[0, 40], [40]]);
});

test("deleted drawings rest in the history and come back with it", async () => {
  const layers = cartoon();
  const parts = layers.map(({ rt }) => rt);
  App.edit("Xóa", () => Project.removeLayers(layers.map(({ id }) => id)));
  setRoom(0);
  await vi.waitFor(() => expect(parts.every((rt) => packedOf(rt) && !bitmapInMemory(rt))).toBe(true));
  History.undo();
  expect(now(layers).map(marks)).toEqual([[0], [8], [16], [24], [32], [40]]);
});

test.each(["works", "fails"])("a resting drawing is saved as it is if the worker %s", async (worker) => {
  const layers = cartoon();
  await untilRest(layers, 4);
  if (worker === "fails") {
    const noMemory = () => {
      throw new Error("Out of memory");
    };
    vi.spyOn(Worker.prototype, "postMessage").mockImplementationOnce(noMemory);
  }
  const saved = App.layerType(layers[5]!)!.serialize!(layers[5]!) as { png: { file(): Promise<Blob> } };
  const picture = await createImageBitmap(await saved.png.file());
  const pen = new OffscreenCanvas(W, H).getContext("2d")!;
  pen.drawImage(picture, 0, 0);
  expect([41, 49].map((x) => pen.getImageData(x, 1, 1, 1).data[3])).toEqual([255, 0]);
  expect(resting(layers)).toContain(App.getLayer(layers[5]!.id));
});

test("a drawing that can't be compressed, such as a photo, is tried again only after it has changed", async () => {
  const photo = Project.addLayer("drawing", { start: 3, dur: 1, select: false });
  const noise = penOf(photo.rt.canvas!).createImageData(W, H);
  for (let i = 0; i < noise.data.length; i++) noise.data[i] = i % 4 === 3 ? 255 : Math.random() * 255;
  penOf(photo.rt.canvas!).putImageData(noise, 0, 0);
  setRoom(0);
  const copies = vi.spyOn(globalThis, "createImageBitmap");
  Draw.pixelsChanged(photo);
  await vi.waitFor(() => expect(copies).toHaveBeenCalledTimes(1));
  await vi.waitFor(() => expect(Object.getOwnPropertyDescriptor(photo.rt, "canvas")!.get).toBeUndefined());
  const { now } = performance;
  vi.spyOn(performance, "now").mockImplementation(() => now.call(performance) + 600_000);
  App.emit("time:changed", { t: 0, playing: false });
  await new Promise((done) => setTimeout(done, 600));
  expect(copies).toHaveBeenCalledTimes(1);
  stroke(photo, 0);
  await vi.waitFor(() => expect(copies).toHaveBeenCalledTimes(2));
  vi.restoreAllMocks();
});
