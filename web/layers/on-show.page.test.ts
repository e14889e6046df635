import "../model";
import "../engine";
import ".";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { COUNTER_WITH_SOUND as COUNTER } from "../../tests/counter";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import type { ProjectJSON } from "../model/project/api";

const { Media, Project, Renderer } = App;
const START = 2;

/** A project with an image, a video, a frozen video frame and a drawing. All of them begin at `START`. */
let saved: ProjectJSON;

async function photo(): Promise<File> {
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
  return new File([await canvas.convertToBlob()], "a.png", { type: "image/png" });
}

beforeAll(async () => {
  Project.newProject();
  const film = new File([await (await fetch(COUNTER.url)).blob()], "a.mp4", { type: "video/mp4" });
  const [image, video] = await Media.importFiles([await photo(), film]);
  const add = (type: string, mediaId?: string) => {
    const layer = Project.addLayer(type, { mediaId });
    Object.assign(layer, { start: START, dur: 1 });
    return layer;
  };
  add("image", image!.id);
  add("video", video!.id);
  add("video", video!.id).data.freeze = true;
  add("drawing").rt.canvas!.getContext("2d")!.fillRect(0, 0, 9, 9);
  saved = JSON.parse(JSON.stringify(Project.toJSON()));
});

/**
 * Opens the project and draws a frame at once. Only the layer with this index is visible; without an index, none is.
 */
function openAndDraw(index?: number): void {
  // Browsers show a picture at once if they have loaded its URL before. New URLs prevent this.
  for (const { id, file } of Media.list()) Media.rebind(id, file!, file!.type);
  Project.loadJSON(structuredClone(saved));
  for (const [i, layer] of App.project.layers.entries()) layer.visible = i === index;
  const ctx = new OffscreenCanvas(64, 36).getContext("2d") as unknown as CanvasRenderingContext2D;
  Renderer.render(ctx, START);
}

const hasArrived = ({ rt }: Layer): boolean =>
  Boolean(rt.img?.complete || rt.pictured || rt.freezeCanvas || (rt.canvas && !rt.loading));

/** Waits until all layers have loaded. Returns the requests for new frames, also those that follow. */
async function framesAsked() {
  const request = vi.spyOn(Renderer, "request");
  onTestFinished(() => request.mockRestore());
  await vi.waitFor(() => expect(App.project.layers.every(hasArrived)).toBe(true));
  return request;
}

test("pictures that arrive call for a new frame only when one has looked for them", async () => {
  openAndDraw();
  const request = await framesAsked();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(request).not.toHaveBeenCalled();
});

test.each([0, 1, 2, 3])("picture %i that a frame lacks is shown when it has arrived", async (index) => {
  openAndDraw(index);
  const request = await framesAsked();
  await vi.waitFor(() => expect(request).toHaveBeenCalled());
});
