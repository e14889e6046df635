/*
 * Exports films from a video whose pictures show their own frame numbers, and reads these numbers
 * from the saved file to see which pictures went in. `beforeAll` cuts the video into two clips and
 * puts the playhead at 0.5 s, which the tests later expect to find unchanged. The tests build on
 * each other in one page: the second and third begin by closing the dialog that the one before
 * left open.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Composition } from "../web/core/records";
import { numberIn } from "./counter";
import { Driver, media } from "./driver";

let app: Driver;
const status = ".export-status";

/**
 * Returns the length of an exported film in seconds, and the frame numbers that can be read in its pictures. Each
 * picture of the source video shows its own frame number.
 */
const readExportedFilm = (name: string) =>
  app.eval(
    async ([file, read]) => {
      // The page's security policy forbids `new Function`. The test driver lifts this ban only until the first
      // `await`.
      const numberOf = new Function(`return ${read}`)() as (picture: CanvasImageSource) => number;
      // `numberIn` came in as source text, because a function can't be passed to the page as an
      // argument. It has to be compiled above this line, before the first `await`.
      const folder = await navigator.storage.getDirectory();
      const film = await (await folder.getFileHandle(file)).getFile();
      const video = document.createElement("video");
      video.src = URL.createObjectURL(film);
      await new Promise((resolve) => {
        video.onloadedmetadata = resolve;
      });
      const source = (await window.App.VideoDecodeSource.open(video.src))!;
      const numbers: number[] = [];
      // The loop has no limit of its own and ends at the first repeated picture. With 60 pictures
      // the last timestamp is 59/30 s, about 1,966,667 µs; step 60 wants at least 59.5/30 s, about
      // 1,983,333 µs, and stops.
      for (let i = 0; ; i++) {
        const picture = (await source.frameAt(i / 30))!;
        // Past the end, the source returns the last picture again.
        if (picture.timestamp < ((i - 0.5) / 30) * 1e6) break;
        numbers.push(numberOf(picture));
      }
      source.close();
      return { seconds: video.duration, numbers };
    },
    [name, numberIn.toString()],
  );

beforeAll(async () => {
  app = await Driver.open();
  await app.drop(".viewer-stage", media("counter.mp4"));
  await app.page.waitForFunction(() => window.App.project.layers.length > 0);
  await app.eval(() => {
    const { App } = window;
    App.edit("Cắt", () => {
      const [first] = App.project.layers;
      first.dur = 1;
      const second = App.Project.addLayer("video", { mediaId: first.data.mediaId as string });
      // The second clip follows the first directly but starts 3 s into the video, so a wrong cut
      // shows up in the frame numbers.
      Object.assign(second, { start: 1, dur: 1, srcOffset: 3 });
      App.project.comp.duration = 2;
    });
    // The duration was set directly on the composition, so the program is told about it here.
    App.emit("comp:changed");
    App.Engine.seek(0.5);
  });
});

afterAll(() => app.close());

test("a film is made from the menu's key to the written file, and the editor is as before", async () => {
  await app.keys("Control+M");
  await app.saveExport();
  expect(await app.text(status)).toContain("60 khung @ 30 fps");
  const { seconds, numbers } = await readExportedFilm("Bố cục 1.mp4");
  expect(seconds).toBeCloseTo(2, 1);
  // Frames 0 to 29 come from the first clip. At 30 the second begins at 3 s × 30 fps = 90, so
  // picture 30 shows 90 and picture 59 shows 119.
  expect(numbers).toEqual(Array.from({ length: 60 }, (_, i) => (i < 30 ? i : i + 60)));
  expect(await app.eval(() => [window.App.state.time, window.App.Engine.exporting])).toEqual([0.5, false]);
});

test("a cancelled export leaves no file and leaves the editor as it was; the next one works", async () => {
  await app.click("text=Đóng");
  const change = (fields: Partial<Composition>) =>
    app.eval((comp) => {
      Object.assign(window.App.project.comp, comp);
      window.App.emit("comp:changed");
    }, fields);
  // 60 s at 30 fps make 1800 large frames, which leaves time to cancel while the export runs.
  await change({ width: 1920, height: 1080, name: "Phim", duration: 60 });
  await app.keys("Control+M");
  await app.click("text=Bắt đầu xuất");
  await app.page.locator(status, { hasText: "/1800" }).waitFor();
  await app.click("text=Hủy xuất");
  await app.page.waitForFunction(() => !window.App.Engine.exporting);
  expect(await app.eval(() => [window.App.state.time, document.title.includes("%")])).toEqual([0.5, false]);
  const files = () =>
    app.eval(async () => {
      const names: string[] = [];
      for await (const name of (await navigator.storage.getDirectory()).keys()) names.push(name);
      return names;
    });
  // The unfinished file may disappear a little after `exporting` has become false, so the list is
  // polled.
  await expect.poll(files).not.toContain("Phim.mp4");
  // Back to a small and short film. It keeps the name "Phim", so the new file takes the very name
  // of the cancelled one.
  await change({ width: 160, height: 32, duration: 2 });
  await app.keys("Control+M");
  await app.saveExport();
  expect((await readExportedFilm("Phim.mp4")).numbers).toHaveLength(60);
});

test("a frame saved from the menu is suggested with its time in its name", async () => {
  await app.click("text=Đóng");
  // 1.5 s is one second and 15 frames at 30 fps, hence "0-00-01-15" in the suggested name.
  await app.eval(() => window.App.Engine.seek(1.5));
  await app.menu("Tệp", "Xuất ra...", "Khung hình hiện tại (PNG)");
  await app.said("Đã lưu “Phim-0-00-01-15.png”");
});
