/*
 * Exports films with a graphics card, imports them again and compares the colour that the viewer
 * shows in the middle of the frame. `useExportedFilm` puts the exported film in place of the
 * layers it was made from, so that losses add up from one export to the next. `shownColour` reads
 * the pixel, and the tests poll it until the new picture is there. Both tests use the frame size
 * that `beforeAll` sets.
 */
import { readFileSync } from "node:fs";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ card: true, roundTrip: false });
  await app.eval(() => {
    const { App } = window;
    App.SaveTarget.setAsk(false);
    // The first film shows nothing but this background. Its blue is at the maximum of 255, so a
    // loss can only lower it. 0.4 s at 10 fps keep the film to 4 frames.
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
      // The background turns black, so blue seen from now on comes from the film and not from
      // behind it.
      App.Project.setComp({ bg: "#000000", duration: 0.4 });
    });
    return film!.id;
  });

/** Returns the red, green and blue that the viewer shows in the middle of the frame. */
async function shownColour(): Promise<number[]> {
  await app.eval(() => window.App.FrameStep.settle());
  const [colour] = await app.colours([160, 90]);
  // Cuts "#rrggbb" into its three pairs: "#0000ff" gives 0, 0 and 255.
  return [1, 3, 5].map((at) => Number.parseInt(colour!.slice(at, at + 2), 16));
}

const shownBlue = async () => (await shownColour())[2]!;

test("with a graphics card, films lose no blue when they are exported, frozen, reversed and exported again", async () => {
  const mediaId = await useExportedFilm();
  // Allows a loss of at most 3 of 255 steps. The same limit holds after each later stage, so the
  // losses may not add up either.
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
    // Replacing `data` as a whole also drops the `freeze` fields of the stage before.
    Object.assign(layer!, { data: { mediaId: id }, reverse: true });
    App.Project.reinitMedia(id);
    // The reversed pictures have to be built before an exact one can be asked for.
    await App.VideoReverse.build(layer!);
    await App.VideoReverse.frameExact(layer!, App.mediaTimeAt(layer!, 0));
  }, mediaId);
  await expect.poll(shownBlue).toBeGreaterThan(251);

  // The film plays forward again before it is exported for the second time.
  await app.eval(() => void delete window.App.project.layers[0]!.reverse);
  await useExportedFilm();
  await expect.poll(shownBlue).toBeGreaterThan(251);
});

test("with a graphics card, VP9 films without colour data are exported in the colours of the viewer", async () => {
  // The bytes travel to the page as a plain array of numbers and become a `Uint8Array` again
  // there.
  const bytes = [...readFileSync(media("vp9-no-colour-data.webm"))];
  await app.eval(async (all) => {
    const { App } = window;
    const [film] = await App.Media.importFiles([new File([new Uint8Array(all)], "màn hình.webm")]);
    App.edit("Phim", () => {
      App.project.layers.length = 0;
      App.Project.addLayer("video", { mediaId: film!.id, start: 0 });
      App.Project.setComp({ duration: 0.4 });
    });
  }, bytes);
  // Waits for enough green to be sure that the imported film is shown, before its colour is kept
  // for the comparison.
  await expect.poll(async () => (await shownColour())[1]).toBeGreaterThan(100);
  const before = await shownColour();

  await useExportedFilm();
  // The largest difference of the three channels counts, so one wrong channel can't hide behind
  // two right ones: 10, 120, 30 against 12, 119, 30 gives 2.
  const difference = async () =>
    Math.max(...(await shownColour()).map((value, i) => Math.abs(value - before[i]!)));
  await expect.poll(difference).toBeLessThan(4);
});
