import "../model";
import "../engine";
import ".";
import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../core/app";
import { cropOf } from "../core/bitmap";
import type { MediaItem } from "../core/records";

const { Project, History, Media } = App;
const toast = vi.fn();

beforeEach(() => {
  App.UI = { toast } as never;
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
  // Whatever a brush has left set must not change what comes back.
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
  expect(told).toHaveBeenCalledExactlyOnceWith({ id: layer.id });
  expect(toast).toHaveBeenLastCalledWith("Hoàn tác: Nét vẽ");
  rect.x = 4;
  History.redo();
  expect([red(3), red(4), red(5)]).toEqual([0, 255, 255]);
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
