/*
 * Checks that large photos with a distortion or colour correction appear as soon as they are
 * decoded, and that an export doesn't miss any. `openPhotos` makes five photos visible at once,
 * and `shown` tells which of them are on the canvas. Each case runs through an export first and
 * then, in a new project, through normal playback.
 */
import "../../ui";
import "../../model";
import "../../engine";
import "../../layers";
import "../../panels/viewer";
import "./distort";
import "./grade";
import { expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { Layer } from "../../core/records";
import { imitateCard } from "../../engine/gpu-test-kit";
import { Media } from "../../engine/media/api";
import { Engine } from "../../engine/playback/api";
import { Color } from "./grade-api";

imitateCard();

const [W, H] = [4000, 2000];
const COLOURS = ["red", "lime", "blue", "yellow", "cyan"];

/**
 * Draws a photo of a single colour and encodes it as a PNG, so that it has to be decoded like a
 * real file.
 */
async function photo(color: string): Promise<File> {
  const pen = new OffscreenCanvas(W, H).getContext("2d")!;
  pen.fillStyle = color;
  pen.fillRect(0, 0, W, H);
  return new File([await pen.canvas.convertToBlob()], `${color}.png`, { type: "image/png" });
}

/**
 * The files are created once and shared by all cases.
 */
const photos = Promise.all(COLOURS.map(photo));

/** Opens large photos side by side. All of them become visible in the same frame. */
async function openPhotos(look: Partial<Layer>): Promise<void> {
  App.Project.newProject();
  Object.assign(App.project.comp, { width: 50, height: 10, bg: "#000000" });
  Engine.start();
  Engine.syncSize();
  for (const [i, { id: mediaId }] of (await Media.importFiles(await photos)).entries()) {
    const layer = App.Project.addLayer("image", { mediaId, start: 0 });
    // The centres lie at x = 5, 15, 25, 35 and 45, where `shown` reads its pixels. The layers stay
    // hidden until all are ready.
    Object.assign(layer, { pos: [i * 10 + 5, 5], scale: [0.25, 0.5], visible: false, ...look });
    await App.layerType(layer)!.whenReady!(layer);
  }
  for (const layer of App.project.layers) layer.visible = true;
}

function shown(canvas: HTMLCanvasElement): string[] {
  const pen = new OffscreenCanvas(50, 10).getContext("2d")!;
  pen.drawImage(canvas, 0, 0);
  // The background is black, so a channel above 0 means that the photo was drawn.
  const isThere = (i: number) =>
    pen
      .getImageData(i * 10 + 5, 5, 1, 1)
      .data.slice(0, 3)
      .some(Boolean);
  return COLOURS.filter((_, i) => isThere(i));
}

test.each([
  ["distorted", { distort: [0.1, 0, 0, 0, 0, 0, 0, 0] }, false],
  ["distorted", { distort: [0.1, 0, 0, 0, 0, 0, 0, 0] }, true],
  ["graded", { contrast: 10 }, false],
] as const)(
  "photos that are %s appear once they are decoded, and none is missing in a film",
  async (_, look, useCard) => {
    // The setting is shared between the cases, so each one sets it again.
    Color.forcePerPixel = !useCard;
    await openPhotos(look as Partial<Layer>);
    // Several frames are drawn, because a result is cached once it is the same in two frames.
    for (let i = 0; i < 3; i++) Engine.render();
    // At least one photo must still be missing here. Otherwise the test wouldn't cover late
    // decoding.
    expect(shown(Engine.canvas).length).toBeLessThan(COLOURS.length);
    expect(Engine.isWhole).toBe(false);
    // During an export, a single frame must contain all photos.
    const release = Engine.holdExport();
    Engine.render();
    expect(shown(Engine.canvas)).toEqual(COLOURS);
    release();
    await openPhotos(look as Partial<Layer>);
    for (let i = 0; i < 3; i++) Engine.render();
    // Each attempt draws a new frame. If an incomplete picture stayed in the cache, this would
    // never succeed.
    await vi.waitFor(() => {
      Engine.render();
      expect(shown(Engine.canvas)).toEqual(COLOURS);
    });
  },
);
