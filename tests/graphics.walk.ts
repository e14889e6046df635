/*
 * Checks that colour correction and distortion survive the loss of the browser's graphics process,
 * in the viewer and in a film that is being exported. The setup draws four green squares, one for
 * each combination of the two effects. The test reads one pixel per square before the process is
 * killed and expects the same colours afterwards.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

/**
 * Positions of four layers. The first is unchanged, the second colour-corrected, the third distorted, and the last
 * has both effects.
 */
const PLACES = [
  [60, 180],
  [180, 180],
  [300, 180],
  [420, 180],
] as const;

beforeAll(async () => {
  app = await Driver.open({ card: true, roundTrip: false });
  // The browser logs the loss of its graphics process.
  app.expected = /context|GPU|GL/i;
  await app.eval(async () => {
    const { App } = window;
    App.SaveTarget.setAsk(false);
    App.Project.setComp({ width: 480, height: 360, duration: 1, fps: 25, bg: "#000000" });
    App.emit("comp:changed");
    const distort = [0.1, 0.1, 0, 0, 0, 0, 0, 0];
    const looks = [{}, { brightness: 20 }, { distort }, { distort, brightness: 20 }];
    App.edit("Lớp", () => {
      for (const [i, look] of looks.entries()) {
        const layer = App.Project.addLayer("solid", {});
        // The positions must match `PLACES`, where the pixels are read: i = 2 gives 60 + 240 =
        // 300.
        Object.assign(layer, { start: 0, dur: 1, pos: [60 + 120 * i, 180], ...look });
        Object.assign(layer.data, { w: 100, h: 100, color: "#30a030" });
      }
    });
  });
});
afterAll(() => app?.close());

const shown = () => app.colours(...PLACES);

/**
 * Exports a film of the test's four layers, which lie side by side. Returns the green value of each layer in four
 * pictures of the film.
 */
const exportedGreenValues = () =>
  app.eval(async (places) => {
    const { blob } = await window.App.runExporter("video", { noAudio: true, quality: "high" });
    const source = (await window.App.VideoDecodeSource.open(URL.createObjectURL(blob!)))!;
    const pen = new OffscreenCanvas(480, 360).getContext("2d", { willReadFrequently: true })!;
    const pictures: number[][] = [];
    for (const t of [0, 0.3, 0.6, 0.9]) {
      pen.drawImage((await source.frameAt(t))!, 0, 0);
      pictures.push(places.map(([x, y]) => pen.getImageData(x, y, 1, 1).data[1]!));
    }
    source.close();
    return pictures;
  }, PLACES);

/**
 * Characters 3 and 4 of a colour such as "#30a030" hold its green part: "a0" is 160.
 */
const green = (colours: string[]) => colours.map((colour) => Number.parseInt(colour.slice(3, 5), 16));

test("graded and distorted layers outlive the browser's graphics process, on the viewer and in films", async () => {
  const before = await shown();
  expect(green(before)).toEqual([160, 211, 160, 211]);
  // The listener has to exist before the process is killed, or the event could pass unnoticed.
  await app.eval(() => {
    const page = window as { isBack?: boolean };
    window.App.once("graphics:restored", () => {
      page.isBack = true;
    });
  });
  await app.killGraphics();
  await app.page.waitForFunction(() => (window as { isBack?: boolean }).isBack);
  await expect.poll(shown).toEqual(before);
  expect(await app.eval(() => window.App.Color?.backend())).toBe("gpu");

  // Not awaited yet, so that the process dies while the export runs.
  const film = exportedGreenValues();
  await app.page.waitForTimeout(100);
  await app.killGraphics();
  for (const picture of await film) {
    const far = picture.map((value, i) => Math.abs(value - green(before)[i]!));
    // Encoding shifts colours a little. A lost colour correction would differ by 211 - 160 = 51
    // and fail.
    expect(Math.max(...far)).toBeLessThan(8);
  }
  await expect.poll(shown).toEqual(before);
});
