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

test("of many large pictures some come a moment later on the viewer, but none is missing in other frames", async () => {
  App.Project.newProject();
  Object.assign(App.project.comp, { width: 60, height: 10, bg: "#000000" });
  Engine.start();
  Engine.syncSize();
  const colours = ["red", "lime", "blue", "yellow", "cyan", "magenta"];
  for (const [i, colour] of colours.entries()) {
    const layer = App.Project.addLayer("image", { mediaId: await photo(colour), start: 0 });
    Object.assign(layer, { pos: [i * 10 + 5, 5], scale: [0.25, 0.5], visible: false });
    await App.layerType(layer)!.whenReady!(layer);
  }
  const seen = (canvas: HTMLCanvasElement) => {
    const ctx = new OffscreenCanvas(60, 10).getContext("2d")!;
    ctx.drawImage(canvas, 0, 0);
    return colours.filter((_, i) =>
      ctx
        .getImageData(i * 10 + 5, 5, 1, 1)
        .data.slice(0, 3)
        .some(Boolean),
    ).length;
  };
  for (const layer of App.project.layers) layer.visible = true;
  Engine.render();
  expect(seen(Engine.canvas)).toBeLessThan(colours.length);
  expect(seen((await App.FrameStep.frameOf(App.project.openId, 0))!)).toBe(colours.length);
  await vi.waitFor(() => {
    Engine.render();
    expect(seen(Engine.canvas)).toBe(colours.length);
  });
});
