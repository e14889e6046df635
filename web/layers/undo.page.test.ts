import { UI } from "../ui/api";
import "../model";
import "../engine";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import songUrl from "../../tests/media/song.mp3?url";
import { App } from "../core/app";
import { cropOf } from "../core/bitmap";
import type { MediaItem } from "../core/records";

const { Project, History, Media } = App;
const toast = vi.fn();

beforeEach(() => {
  Object.assign(UI, { toast });
  Project.newProject();
  Project.setComp({ width: 8, height: 4 });
});

function filled(color: string, w: number, h: number): HTMLCanvasElement {
  const canvas = Object.assign(document.createElement("canvas"), { width: w, height: h });
  const ctx = canvas.getContext("2d")!;
  ctx.fillStyle = color;
  ctx.fillRect(0, 0, w, h);
  return canvas;
}

test("a stroke in a nested composition is undone also from outside of it", () => {
  const inner = Project.createComp();
  Project.openComp(inner);
  const layer = Project.addLayer("drawing");
  const ctx = layer.rt.canvas!.getContext("2d")!;
  const red = (x: number) => ctx.getImageData(x, 1, 1, 1).data[0];
  const [before, after] = [cropOf(filled("#000", 2, 2)), cropOf(filled("#f00", 2, 2))] as const;
  ctx.drawImage(after, 3, 1);
  // Settings that a brush has left on the context must not affect undo.
  ctx.globalAlpha = 0.3;
  ctx.translate(5, 5);
  const rect = { x: 3, y: 1, w: 2, h: 2 };
  const step = History.pushPixel(layer.id, rect, before, after);
  expect(step).toMatchObject({ label: "Nét vẽ", pixLayer: layer.id, _bytes: 32 });
  Project.closeComp();
  const told = vi.fn();
  const off = App.on("layer:pixels", told);
  History.undo();
  off();
  expect([red(3), red(4), red(5)]).toEqual([0, 0, 0]);
  expect(told).toHaveBeenCalledExactlyOnceWith({ id: layer.id, box: { x0: 3, y0: 1, x1: 5, y1: 3 } });
  expect(toast).toHaveBeenLastCalledWith("Hoàn tác: Nét vẽ");
  rect.x = 4;
  History.redo();
  expect([red(3), red(4), red(5)]).toEqual([0, 255, 255]);
});

test("of a long stroke only the touched tiles are kept, which bring back every pixel", () => {
  Project.setComp({ width: 1000, height: 700 });
  const layer = Project.addLayer("drawing");
  const { canvas } = layer.rt;
  const pen = canvas!.getContext("2d")!;
  const all = () => pen.getImageData(0, 0, 1000, 700).data;
  const same = (one: Uint8ClampedArray, other: Uint8ClampedArray) => one.every((v, i) => v === other[i]);
  pen.fillStyle = "rgba(20, 90, 130, 0.4)";
  pen.fillRect(300, 200, 300, 300);
  const states = [all()];
  const rect = { x: 11, y: 23, w: 977, h: 651 };
  const crop = () => cropOf(canvas!, rect.x, rect.y, rect.w, rect.h);
  const steps = [0, 1].map((i) => {
    const before = crop();
    pen.strokeStyle = `rgba(200, ${90 * i}, 20, 0.7)`;
    pen.lineWidth = 9;
    pen.beginPath();
    pen.moveTo(20, 30 + 600 * i);
    pen.lineTo(980, 660 - 600 * i);
    pen.stroke();
    states.push(all());
    return History.pushPixel(layer.id, { ...rect }, before, crop());
  });
  const whole = steps[0]!._bytes!;
  // The first undo step is packed right after the edits, the second one only after it was undone.
  while (steps[0]!.pack!());
  const moves = ["undo", "undo", "redo", "redo", "undo", "undo", "redo", "redo"] as const;
  const seen = moves.map((move) => {
    History[move]();
    while (steps[1]!.pack!());
    return states.findIndex((state) => same(all(), state));
  });
  expect(seen).toEqual([1, 0, 1, 2, 1, 0, 1, 2]);
  expect(steps.every(({ _bytes }) => _bytes! < whole / 8)).toBe(true);
});

test("a clip that comes back after a save shows its medium at the new address", async () => {
  const blob = await new Promise<Blob | null>((done) => filled("#f00", 16, 16).toBlob(done));
  const file = new File([blob!], "a.png", { type: "image/png" });
  const url = URL.createObjectURL(file);
  const item: MediaItem = {
    ...{ id: "m1", name: "a.png", kind: "image", file, url },
    ...{ size: file.size, width: 16, height: 16, duration: 0 },
  };
  Media.items.set("m1", item);
  const { id } = Project.addMedia(item)!;
  App.edit("Xóa", () => Project.removeLayers([id]));
  Media.rebind("m1", file);
  History.undo();
  const layer = App.getLayer(id)!;
  expect(layer.rt.img!.src).toBe(item.url);
  await layer.rt.img!.decode();
  const canvas = filled("#000", 16, 16);
  App.Renderer.render(canvas.getContext("2d")!, 0);
  expect([...canvas.getContext("2d")!.getImageData(4, 2, 1, 1).data]).toEqual([255, 0, 0, 255]);
});

test("the player of a deleted clip waits for an undo, but not for long; a later undo brings a new one", () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const item: MediaItem = {
    ...{ id: "m1", name: "a.mp3", kind: "audio", file: new File([], "a.mp3"), url: songUrl },
    ...{ size: 0, width: 0, height: 0, duration: 3 },
  };
  Media.items.set("m1", item);
  const { id } = Project.addMedia(item)!;
  const remove = () => App.edit("Xóa", () => Project.removeLayers([id]));
  const heard = () => {
    const layer = App.getLayer(id)!;
    App.Engine.ensureAudio(layer);
    return { player: layer.rt.audio!, gain: layer.rt.gain! };
  };
  const first = heard();
  const cut = vi.spyOn(first.gain, "disconnect");
  remove();
  expect(cut).toHaveBeenCalled();
  History.undo();
  expect(heard().player).toBe(first.player);
  expect(heard().gain).not.toBe(first.gain);
  remove();
  vi.advanceTimersByTime(60_000);
  vi.useRealTimers();
  expect(first.player.hasAttribute("src")).toBe(false);
  History.undo();
  expect(heard().player).not.toBe(first.player);
  expect(heard().player.src).toContain("song");
  expect(heard().gain).toBeInstanceOf(GainNode);
});
