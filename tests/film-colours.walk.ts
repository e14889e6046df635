import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ card: true, roundTrip: false });
  await app.eval(() => {
    const { App } = window;
    App.SaveTarget.setAsk(false);
    App.Project.setComp({ width: 320, height: 180, duration: 0.4, fps: 10, bg: "#0000ff" });
    App.emit("comp:changed");
  });
});
afterAll(() => app?.close());

/** Exports the composition, and replaces its layers by the exported film. Returns the film's media id. */
const useExportedFilm = () =>
  app.eval(async () => {
    const { App } = window;
    const { blob } = await App.runExporter("video", { noAudio: true, quality: "high" });
    const [film] = await App.Media.importFiles([new File([blob!], "phim.mp4")]);
    App.edit("Phim", () => {
      App.project.layers.length = 0;
      App.Project.addLayer("video", { mediaId: film!.id, start: 0 });
      App.Project.setComp({ bg: "#000000", duration: 0.4 });
    });
    return film!.id;
  });

/** Returns how much blue the viewer shows in the middle of the frame. */
async function shownBlue(): Promise<number> {
  await app.eval(() => window.App.FrameStep.settle());
  const [colour] = await app.colours([160, 90]);
  return Number.parseInt(colour!.slice(5), 16);
}

test("with a graphics card, films lose no blue when they are exported, frozen, reversed and exported again", async () => {
  const mediaId = await useExportedFilm();
  await expect.poll(shownBlue).toBeGreaterThan(251);

  await app.eval((id) => {
    const { App } = window;
    Object.assign(App.project.layers[0]!.data, { freeze: true, freezeAt: 0 });
    App.Project.reinitMedia(id);
  }, mediaId);
  await expect.poll(shownBlue).toBeGreaterThan(251);

  await app.eval(async (id) => {
    const { App } = window;
    const [layer] = App.project.layers;
    Object.assign(layer!, { data: { mediaId: id }, reverse: true });
    App.Project.reinitMedia(id);
    await App.VideoReverse.build(layer!);
    await App.VideoReverse.frameExact(layer!, App.mediaTimeAt(layer!, 0));
  }, mediaId);
  await expect.poll(shownBlue).toBeGreaterThan(251);

  await app.eval(() => void delete window.App.project.layers[0]!.reverse);
  await useExportedFilm();
  await expect.poll(shownBlue).toBeGreaterThan(251);
});
