/*
 * Checks how the loudness of a song is drawn, first as the waveform on its clip and then in a
 * detailed lane. The tests share one app and run in order: the second works on the song that the
 * first has dropped and restored by undo. Results come from the page itself, as painted pixels of
 * a canvas in the first test and as the counters in `WaveX.stats` in the second.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 900 });
});
afterAll(() => app.close());

/**
 * Counts the pixels of a clip's waveform: `heard` in the normal colour, `over` where the sound is louder than full
 * scale.
 */
const wave = (selector = ".svl-vol-wave") =>
  app.eval((selector) => {
    const canvas = document.querySelector<HTMLCanvasElement>(selector)!;
    const { data } = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
    const count = { heard: 0, over: 0 };
    for (let i = 0; i < data.length; i += 4) {
      // A pixel takes four bytes, with red at `i` and alpha at `i + 3`. Transparent pixels are not
      // counted; a painted one with red 201 counts as `over`, with red 200 as `heard`.
      if (data[i + 3] && data[i]! > 200) count.over++;
      else if (data[i + 3]) count.heard++;
    }
    return count;
  }, selector);
const setVolume = (volume: number) =>
  app.eval((volume) => {
    const { App } = window;
    App.edit("Âm lượng", () => void (App.project.layers[0]!.volume = volume));
    App.emit("project:changed", { source: "prop" });
  }, volume);

test("the wave of a song grows with its volume, turns orange beyond full scale and goes when it is muted", async () => {
  await app.drop(".viewer-stage", media("song.mp3"));
  await expect.poll(async () => (await wave()).heard).toBeGreaterThan(500);
  const plain = await wave();
  expect(plain.over).toBe(0);
  await setVolume(400);
  await expect.poll(async () => (await wave()).over).toBeGreaterThan(50);
  expect((await wave()).heard).toBeGreaterThan(plain.heard);
  await app.click(".tl-head .tl-ib[title*='tiếng']");
  await expect.poll(wave).toEqual({ heard: 0, over: 0 });
  // Takes back the mute and then the volume of 400, so both counts must match `plain` exactly.
  await app.keys("Control+z", "Control+z");
  await expect.poll(wave).toEqual(plain);
});

test("a lane shows the sound in detail, is drawn once and stays open through undo", async () => {
  const draws = () => app.eval(() => window.App.WaveX!.stats.draws);
  await app.click(".tl-wavexb");
  await expect.poll(() => app.page.locator(".tl-wavex-cv").count()).toBe(1);
  const drawn = await draws();
  await app.eval(() => document.querySelector(".tl-scroll")!.scrollBy(150, 0));
  await setVolume(100);
  // Neither scrolling nor setting the volume to 100 may cause a new drawing, while 50 must cause
  // exactly one.
  expect(await draws()).toBe(drawn);
  await setVolume(50);
  await expect.poll(draws).toBe(drawn + 1);
  await app.keys("Control+z");
  expect(await app.page.locator(".tl-row.wavex").count()).toBe(1);
  expect(await app.eval(() => window.App.WaveX!.stats.decodes)).toBe(1);
});
