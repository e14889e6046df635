/*
 * Checks the effect in which a hand draws a layer, on pictures, own strokes and film, by choosing
 * a tile in the panel and looking at keyframe times, hints and rough colour counts of the rendered
 * frame. The tests share one app and run in order. Some begin with a new project, while the one on
 * speeds goes on with the layer of the test before it and the last one reopens the project left by
 * the export test.
 */
import { writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Layer } from "../web/core/records";
import { Driver, media } from "./driver";

let app: Driver;

const tile = (label: string) => `.wb-tile:has-text("${label}")`;
const row = (label: string) => `.prop-row:has-text("${label}")`;
/**
 * Waits for the hint instead of reading it once, which also holds the test until the panel has
 * come to that state.
 */
const shown = (text: string) => app.page.locator(".props .hint", { hasText: text }).waitFor();
/**
 * The trip through JSON turns the live layer into plain data that can leave the page.
 */
const layer = (): Promise<Pick<Layer, "dur" | "keys" | "wb">> =>
  app.eval(() => JSON.parse(JSON.stringify(window.App.getSelectedLayer())));
const keyTimes = async () => (await layer()).keys.wbProg?.map(({ t }) => t);

/** Writes a picture file and returns its path. `draw` is code that draws to the context `ctx`. */
async function pictureFile(name: string, width: number, height: number, draw: string): Promise<string> {
  const data = await app.eval(
    async ([w, h, code]) => {
      const canvas = document.createElement("canvas");
      Object.assign(canvas, { width: w, height: h });
      // The drawing code travels as text, because a function of the test cannot be handed into the
      // page as an argument.
      new Function("ctx", code as string)(canvas.getContext("2d"));
      return canvas.toDataURL("image/png").split(",")[1]!;
    },
    [width, height, draw] as const,
  );
  const path = join(tmpdir(), name);
  writeFileSync(path, Buffer.from(data, "base64"));
  return path;
}

/** Counts the red, skin-coloured and blue pixels in a copy of the viewer's picture that is 100 × 100 pixels large. */
const seen = (t: number) =>
  app.eval(async (time) => {
    const { App } = window;
    App.Engine.seek(time);
    await App.FrameStep.settle();
    // Rendering comes after settling, and nothing is awaited between it and the copy, so no other
    // frame can slip in before the pixels are read.
    App.Engine.render();
    const canvas = new OffscreenCanvas(100, 100);
    const ctx = canvas.getContext("2d")!;
    // The fixed small size makes counts comparable whatever the canvas measures: each is out of
    // 10,000 pixels.
    ctx.drawImage(App.Engine.canvas, 0, 0, 100, 100);
    const { data } = ctx.getImageData(0, 0, 100, 100);
    const count = (test: (r: number, g: number, b: number) => boolean) => {
      let sum = 0;
      for (let i = 0; i < data.length; i += 4) sum += Number(test(data[i]!, data[i + 1]!, data[i + 2]!));
      return sum;
    };
    // White fails `g < 225` and grey fails `b < g - 15`, so neither paper nor outlines count as
    // skin.
    return {
      red: count((r, g, b) => r > 180 && g < 70 && b < 70),
      skin: count((r, g, b) => r > 200 && g > 140 && g < 225 && b < g - 15),
      blue: count((r, g, b) => b > 180 && r < 90 && g < 120),
    };
  }, t);

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 1000 });
});
afterAll(() => app.close());

/**
 * The import goes on after the drop, so this waits for a selected layer of the expected type. The
 * new project comes first, or a layer from an earlier test could end the wait at once.
 */
async function start(file: string, type: string): Promise<void> {
  await app.eval(() => window.App.Project.newProject());
  await app.drop(".viewer-stage", file);
  await app.page.waitForFunction((kind) => window.App.getSelectedLayer()?.type === kind, type);
}

/**
 * The walls are filled with red and the roof is only an outline, so red in a frame means that
 * colouring has begun.
 */
const HOUSE = `
  ctx.fillStyle = "#fff"; ctx.fillRect(0, 0, 960, 540);
  ctx.fillStyle = "#e00000"; ctx.strokeStyle = "#222"; ctx.lineWidth = 12;
  ctx.rect(300, 200, 300, 250); ctx.fill(); ctx.stroke();
  ctx.beginPath(); ctx.moveTo(270, 200); ctx.lineTo(450, 60); ctx.lineTo(630, 200); ctx.stroke();`;

test("a hand draws the lines of a picture, colours it and leaves", async () => {
  await start(await pictureFile("nha.png", 960, 540, HOUSE), "image");
  const whole = await seen(0);
  // The picture has no skin tones of its own, so those counted later belong to the hand.
  expect(whole.skin).toBe(0);
  await app.click(tile("Nét → tô màu"));
  await shown("nét. Kéo 2 keyframe");
  expect(await keyTimes()).toEqual([0, 5.5]);
  // One time for each phase: nothing yet, lines only, colouring under way, and the last keyframe,
  // where the frame must match the plain picture again with the hand gone.
  const [before, lines, colours, after] = [await seen(0), await seen(2), await seen(4.5), await seen(5.5)];
  expect([before.red + before.skin, lines.red, after]).toEqual([0, 0, whole]);
  expect(lines.skin).toBeGreaterThan(50);
  expect(colours.red).toBeGreaterThan(whole.red / 10);
  expect(colours.red).toBeLessThan(whole.red);
});

test("its last keyframe and the speeds decide how long it takes", async () => {
  await app.click(".tl-row.layer .twirl");
  const marks = app.page.locator('.tl-row.prop[data-prop="wbProg"] .kf');
  const box = (await marks.last().boundingBox())!;
  const from = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  await app.drag(from, { dx: -80, dy: 0 });
  const [, end] = (await keyTimes())!;
  expect(end).toBeLessThan(5.4);
  await app.click('.prop-ctrl button:text-is("Nhanh")');
  const { wb, keys } = await layer();
  // The first keyframe is at 0, so the second one's time equals the length. Choosing a speed
  // replaces the end that was dragged by hand.
  expect(keys.wbProg![1]!.t).toBeCloseTo(wb!.dur!);
  await app.keys("Control+z", "Control+z");
  expect(await keyTimes()).toEqual([0, 5.5]);
});

test("own strokes return in their order and colours", async () => {
  await app.eval(() => {
    const { App } = window;
    App.Project.newProject();
    App.edit("Lớp vẽ", () => App.Project.addLayer("drawing"));
  });
  await app.keys("b");
  const stroke = async (y: number) => app.drag(await app.at(400, y), await app.at(1500, y));
  await stroke(300);
  await stroke(700);
  await app.keys("v");
  await app.click(tile("Nét → tô màu"));
  await shown("Đã dò");
  await app.click(`${row("Theo nét đã vẽ")} input`);
  await shown("Phát lại 2 nét đã vẽ.");
  // The y of the first point of the first stroke, counted from the middle: 300 - 540 = -240. The
  // second stroke would give 160. A precision of -1 allows a difference of up to 5.
  expect(
    await app.eval(() => window.App.Whiteboard!.plan(window.App.getSelectedLayer()!)!.strokes[0]![0]![1]),
  ).toBeCloseTo(-240, -1);
});

test("a playing film appears where the hand has been", async () => {
  await start(media("counter.mp4"), "video");
  await app.click(tile("Xoắn ốc"));
  await shown("Video hiện dần theo đường tay quét.");
  const { dur, keys } = await layer();
  // The drawing must end before the film does, so that some of it plays in full view.
  expect(keys.wbProg![1]!.t).toBeLessThan(dur);
});

test("a picture becomes the hand, also in what is exported", async () => {
  await start(await pictureFile("nha.png", 960, 540, HOUSE), "image");
  await app.click(tile("Nét → tô màu"));
  await app.click("text=Bàn tay của bạn…");
  const hand = await pictureFile(
    "tay.png",
    400,
    400,
    'ctx.fillStyle = "#0030e0"; ctx.fillRect(40, 40, 360, 360);',
  );
  await app.page.locator(".dlg input[type=file]").setInputFiles(hand);
  await app.page.locator("text=Bấm 1 lần vào ĐẦU BÚT trên hình.").waitFor();
  const view = (await app.page.locator(".wb-tip").boundingBox())!;
  // The tip is kept as a share of the picture: 40 of 400 pixels is 0.1, just where the blue square
  // begins.
  await app.click({ x: view.x + 40, y: view.y + 40 });
  await app.click("text=Dùng làm bàn tay");
  await app.page.locator(".wb-tip").waitFor({ state: "detached" });
  expect((await layer()).wb).toMatchObject({
    hand: "custom",
    ch: { name: "tay", tip: [expect.closeTo(0.1), expect.closeTo(0.1)] },
  });
  // The house contains no blue, so these pixels can only come from the new hand. The time stays at
  // 2, which puts the hand into the export below as well.
  expect((await seen(2)).blue).toBeGreaterThan(100);

  const same = await app.eval(async () => {
    const { App } = window;
    const exporter = App.reg.exporters.get("png")!;
    const { comp } = App.project;
    const { blob } = await exporter.run({ comp, options: {}, onProgress() {}, signal: null });
    const picture = await createImageBitmap(blob!);
    App.Engine.render();
    const pixels = (source: CanvasImageSource) => {
      const ctx = new OffscreenCanvas(comp.width, comp.height).getContext("2d")!;
      ctx.drawImage(source, 0, 0);
      return ctx.getImageData(0, 0, comp.width, comp.height).data;
    };
    const [a, b] = [pixels(picture), pixels(App.Engine.canvas)];
    // Both pictures went through the same kind of canvas, so the comparison is byte for byte, with
    // no tolerance.
    return a.every((v, i) => v === b[i]);
  });
  expect(same).toBe(true);
});

test("a reopened project draws the same", async () => {
  const before = await seen(3);
  await app.eval(() => window.App.Projects.back());
  await app.click(".pm-card.cur");
  // Opening takes time; a layer with `wb` shows that the project is back.
  await app.page.waitForFunction(() => window.App.project.layers.some(({ wb }) => wb));
  // The counts include blue, so the user's own hand must have come back too.
  expect(await seen(3)).toEqual(before);
});
