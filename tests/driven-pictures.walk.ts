/*
 * Works through one document that the tests hand on: a dropped sound becomes an amplitude layer,
 * its level is pasted as keyframes, and finally it drives the opacity of a layer in a nested
 * composition that is exported. The tests share one browser and nothing resets the project between
 * them, so each needs the ones before it. The last test samples 30 frames from the viewer, then
 * from the exported file with the same reading code, and compares them value by value.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ width: 1440, height: 900 });
});
afterAll(() => app.close());

/**
 * The centres of the left and right half of a picture 640 pixels wide. The last test places one
 * white layer at each.
 */
const [LEFT, RIGHT] = [160, 480];

/** Returns the brightness of the left and right side of each frame, either in the viewer or in the exported file. */
const brightness = (from: "viewer" | "file") =>
  app.eval(
    async ([kind, places]) => {
      // This function runs in the page and can't see the constants of the test, so the two places
      // are passed in as an argument.
      const { App } = window;
      const ctx = new OffscreenCanvas(640, 360).getContext("2d", { willReadFrequently: true })!;
      const read = (picture: CanvasImageSource) => {
        // Viewer and film are both drawn at 640 × 360, so a place means the same pixel in either.
        // One colour channel is enough for white, grey and black.
        ctx.drawImage(picture, 0, 0, 640, 360);
        return places.map((x) => ctx.getImageData(x, 180, 1, 1).data[0]!);
      };
      const frames: number[][] = [];
      const folder = await navigator.storage.getDirectory();
      const file = async () => (await folder.getFileHandle("Bố cục 1.mp4")).getFile();
      const film = kind === "file" ? URL.createObjectURL(await file()) : "";
      const source = film ? (await App.VideoDecodeSource.open(film))! : null;
      for (let i = 0; i < 30; i++) {
        // Both sources are asked for the same times, from 0 to 29/30 of a second. The viewer must
        // be rendered after each seek, before its canvas is read.
        if (!source) App.Engine.seek(i / 30);
        if (!source) App.Engine.render();
        frames.push(read(source ? (await source.frameAt(i / 30))! : App.Engine.canvas));
      }
      source?.close();
      return frames;
    },
    [from, [LEFT, RIGHT]] as [string, number[]],
  );

test("a sound becomes an amplitude layer right above it, which other layers follow", async () => {
  await app.drop(".viewer-stage", media("song.mp3"));
  await app.page.waitForFunction(() => window.App.project.layers.length === 1);
  await app.click('.tl-row:has-text("song.mp3") .tl-name');
  await app.menu("Lớp", "Amplitude / Chuyển âm thanh thành keyframe...");
  await app.click("text=Phân tích");
  await app.page.locator(".tl-row", { hasText: "Biên độ: song.mp3" }).waitFor();
  await app.eval(() => void window.App.runCommand("layer.new.solid"));
  await app.click("text=+ Thêm liên kết biên độ");
  expect(await app.text(".amp-readout")).toMatch(/^Biên độ lúc này: \d\.\d\d\s+→\s+giá trị 1\d\d\.\d$/);
  const before = await app.text(".amp-readout");
  await app.eval(() => window.App.Engine.seek(0.6));
  expect(await app.text(".amp-readout")).not.toBe(before);
});

test("its level becomes keyframes of another layer by Ctrl+C and Ctrl+V", async () => {
  await app.click('.tl-row:has-text("Biên độ: song.mp3") .tl-name');
  await app.click("text=Biên độ → keyframe Slider");
  await app.keys("Control+C");
  const solid = await app.eval(() => {
    const { App } = window;
    const layer = App.project.layers.find(({ type }) => type === "solid")!;
    layer.expanded = true;
    App.Timeline!.schedule();
    App.Engine.seek(1);
    return layer.id;
  });
  await app.click(`.tl-row.prop[data-layer="${solid}"][data-prop="scale"] .tl-head`);
  await app.keys("Control+V");
  await app.said(/^Đã dán \d+ keyframe biên độ vào Tỉ lệ$/);
  const first = await app.eval((id) => window.App.getLayer(id)!.keys.scale![0], solid);
  // The first entry demands that pasting starts at the playhead, at second 1. The second compares
  // the keyframe with itself: one level must give equal horizontal and vertical scale.
  expect([first!.t, (first!.v as number[])[0]]).toEqual([1, (first!.v as number[])[1]]);
  await app.keys("Control+Z");
  expect(await app.eval((id) => window.App.getLayer(id)!.keys.scale?.length ?? 0, solid)).toBe(0);
});

test("what expressions and sounds do to pictures, also to nested ones, is the same in the exported film", async () => {
  await app.eval(() => {
    const { App } = window;
    const { Project } = App;
    const [sound] = App.Amplitude!.list();
    const link = { prop: "opacity", amp: sound!.id, min: 0, max: 100, thr: 0 };
    App.edit("Cảnh", () => {
      Project.removeLayers(App.project.layers.filter(({ type }) => type === "solid").map(({ id }) => id));
      Project.setComp({ width: 640, height: 360, duration: 1 });
      const inner = Project.createComp({ name: "Trong" });
      const white = () =>
        Object.assign(Project.addLayer("solid", { start: 0, dur: 5 }), { scale: [50, 100] });
      Project.withComp(inner, () => Object.assign(white(), { pos: [480, 180], links: [link] }));
      // The clip skips the first half second of the nested composition. At any moment, the time inside the nested
      // composition therefore differs from the time in the main composition.
      Object.assign(Project.addLayer("comp", { compId: inner, start: 0, dur: 5 }), { srcOffset: 0.5 });
      white().pos = [160, 180];
      // A new layer stands first in the list, so this is the white layer added just before.
      const [blinking] = App.project.layers;
      // Opacity flips every five frames: frame 7 gives floor(1.4) = 1 and thus 100, frame 12 gives
      // floor(2.4) = 2 and thus 0.
      blinking!.expr = { opacity: { on: true, text: "Math.floor(time * 6) % 2 ? 100 : 0" } };
    });
  });
  const seen = await brightness("viewer");
  expect(new Set(seen.map(([left]) => left))).toEqual(new Set([0, 255]));
  expect(new Set(seen.map(([, right]) => right)).size).toBeGreaterThan(5);
  await app.keys("Control+M");
  await app.saveExport();
  const written = await brightness("file");
  const differences = written.flatMap((frame, i) => frame.map((value, k) => Math.abs(value - seen[i]![k]!)));
  // The limit leaves room for lossy video compression, but a blink that is one frame late would
  // differ by 255.
  expect(Math.max(...differences)).toBeLessThan(12);
});
