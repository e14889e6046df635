import "../model";
import "../engine";
import ".";
import { beforeAll, expect, test, vi } from "vitest";
import { COUNTER_WITH_SOUND as COUNTER } from "../../tests/counter";
import { App } from "../core/app";
import type { Layer } from "../core/records";
import type { ProjectJSON } from "../model/project/api";

const { Media, Project, Renderer } = App;
const START = 2;

/** A photo, a film, a frozen picture of it and a drawing, from second 2 on. */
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

/** The project is opened, and before anything else runs one layer or none of it is drawn. */
function openAndDraw(index?: number): void {
  // A browser has a picture at once that it has loaded from the same address before.
  for (const { id, file } of Media.list()) Media.rebind(id, file!, file!.type);
  Project.loadJSON(structuredClone(saved));
  for (const [i, layer] of App.project.layers.entries()) layer.visible = i === index;
  const ctx = new OffscreenCanvas(64, 36).getContext("2d") as unknown as CanvasRenderingContext2D;
  Renderer.render(ctx, START);
}

const hasArrived = ({ rt }: Layer): boolean =>
  Boolean(rt.img?.complete || rt.pictured || rt.freezeCanvas || (rt.canvas && !rt.loading));

/** How often a new frame was asked for until everything had arrived. */
async function framesAsked(): Promise<number> {
  const request = vi.spyOn(Renderer, "request");
  await vi.waitFor(() => expect(App.project.layers.every(hasArrived)).toBe(true), 15_000);
  await new Promise((resolve) => setTimeout(resolve, 50));
  const { length } = request.mock.calls;
  request.mockRestore();
  return length;
}

test("pictures that arrive call for a new frame only when one has looked for them", async () => {
  openAndDraw();
  expect(await framesAsked()).toBe(0);
});

test.each([0, 1, 2, 3])("picture %i that a frame lacks is shown when it has arrived", async (index) => {
  openAndDraw(index);
  expect(await framesAsked()).toBeGreaterThan(0);
});
