import "../model";
import "../engine";
import "./index";
import { expect, test, vi } from "vitest";
import { App } from "../core/app";
import { Media } from "../engine/media/api";
import { Engine } from "../engine/playback/api";

const [W, H] = [4000, 2000];

async function photo(color: string): Promise<string> {
  const pen = new OffscreenCanvas(W, H).getContext("2d")!;
  pen.fillStyle = color;
  pen.fillRect(0, 0, W, H);
  const file = new File([await pen.canvas.convertToBlob()], `${color}.png`, { type: "image/png" });
  return (await Media.importFiles([file]))[0]!.id;
}

const COLOURS = ["red", "lime", "blue", "yellow", "cyan", "magenta"];

/** Opens large photos side by side that have never been drawn. */
async function openPhotos(): Promise<void> {
  App.Project.newProject();
  Object.assign(App.project.comp, { width: 60, height: 10, bg: "#000000" });
  Engine.start();
  Engine.syncSize();
  for (const [i, colour] of COLOURS.entries()) {
    const layer = App.Project.addLayer("image", { mediaId: await photo(colour), start: 0 });
    Object.assign(layer, { pos: [i * 10 + 5, 5], scale: [0.25, 0.5], visible: false });
    await App.layerType(layer)!.whenReady!(layer);
  }
  for (const layer of App.project.layers) layer.visible = true;
}

test("of many large pictures some come a moment later on the viewer, but none is missing in other frames", async () => {
  await openPhotos();
  const seen = (canvas: HTMLCanvasElement) => {
    const ctx = new OffscreenCanvas(60, 10).getContext("2d")!;
    ctx.drawImage(canvas, 0, 0);
    return COLOURS.filter((_, i) =>
      ctx
        .getImageData(i * 10 + 5, 5, 1, 1)
        .data.slice(0, 3)
        .some(Boolean),
    ).length;
  };
  Engine.render();
  expect(seen(Engine.canvas)).toBeLessThan(COLOURS.length);
  expect(seen((await App.FrameStep.frameOf(App.project.openId, 0))!)).toBe(COLOURS.length);
  await vi.waitFor(() => {
    Engine.render();
    expect(seen(Engine.canvas)).toBe(COLOURS.length);
  });
});

test("pictures of a project that was closed while they were decoded don't stay in memory", async () => {
  await openPhotos();
  const decode = vi.spyOn(window, "createImageBitmap");
  Engine.render();
  const made = decode.mock.results.map(({ value }) => value as Promise<ImageBitmap>);
  expect(made.length).toBeGreaterThan(0);
  App.Project.newProject();
  const pictures = await Promise.all(made);
  await vi.waitFor(() => expect(pictures.map(({ width }) => width)).toEqual(pictures.map(() => 0)));
});
