import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;

const layers = () => app.eval(() => window.App.project.layers.map(({ name, type }) => `${type} ${name}`));
/** Returns the selected share of the layer's pixels (0 to 1), or null without a selection. */
const share = () =>
  app.eval(() => {
    const { mask } = window.App.PixelSel!.get() ?? {};
    return mask ? Math.round((mask.reduce((sum, v) => sum + v, 0) / 255 / mask.length) * 1000) / 1000 : null;
  });

/** Returns the red, green and blue values of a colour such as "#ffff00". */
const channels = (hex: string) => [1, 3, 5].map((i) => Number.parseInt(hex.slice(i, i + 2), 16));

const WHITE = "#ffffff";
const RED = "#ff0000";

beforeAll(async () => {
  app = await Driver.open();
});
afterAll(() => app.close());

/** Opens a photo of a red disc on white, as large as the composition. */
beforeEach(async () => {
  await app.eval(async () => {
    const { App } = window;
    App.Project.newProject();
    const canvas = new OffscreenCanvas(800, 600);
    const pen = canvas.getContext("2d")!;
    pen.fillStyle = "white";
    pen.fillRect(0, 0, 800, 600);
    pen.fillStyle = "red";
    pen.arc(400, 300, 150, 0, 7);
    pen.fill();
    await App.Media.importFiles([
      new File([await canvas.convertToBlob()], "hình.png", { type: "image/png" }),
    ]);
    const layer = App.edit("Thêm", () => App.Project.addMedia(App.Media.list()[0]!, 0))!;
    await App.layerType(layer)!.whenReady!(layer);
    App.setSelection([]);
    App.History.clear();
    App.markDirty(false);
  });
  await app.keys("v");
});

test("a figure is cut out of its white background, onto a layer of its own and back", async () => {
  await app.keys("Alt+W");
  await app.click(await app.at(100, 100));
  await expect.poll(share).toBeCloseTo(0.853, 2);
  await app.keys("Control+Shift+I");
  expect(await share()).toBeCloseTo(0.147, 2);
  expect(await app.eval(() => window.App.state.tool)).toBe("selwand");

  await app.keys("Control+Shift+J");
  expect(await layers()).toEqual(["drawing hình.png (vùng chọn)", "drawing hình.png"]);
  expect([await share(), await app.colours([400, 300], [100, 100])]).toEqual([null, [RED, WHITE]]);
  await app.keys("Delete");
  expect(await app.colours([400, 300], [100, 100])).toEqual(["#000000", WHITE]);
  await app.keys("Control+Z", "Control+Z");
  expect([await layers(), await app.colours([400, 300])]).toEqual([["image hình.png"], [RED]]);
  expect(await share()).toBeCloseTo(0.147, 2);
  await app.keys("Control+Y");
  expect([(await layers()).length, await share()]).toEqual([2, null]);
});

test("the quick brush grows to the edges of an object, also when it comes from outside, and Alt takes away", async () => {
  await app.click(".tl-row.layer .tl-name");
  await app.keys("Alt+Shift+W");
  await app.drag(await app.at(-60, 300), await app.at(60, 300));
  const near = (await share())!;
  expect(near).toBeGreaterThan(0.01);
  await app.drag(await app.at(330, 300), await app.at(470, 300), 20);
  const both = (await share())!;
  expect(both).toBeGreaterThan(near + 0.1);
  await app.page.keyboard.down("Alt");
  await app.drag(await app.at(330, 300), await app.at(470, 300), 20);
  await app.page.keyboard.up("Alt");
  expect(await share()).toBeCloseTo(near, 2);
  expect(await app.steps()).toEqual(["Chọn nhanh", "Chọn nhanh", "Chọn nhanh (trừ)"]);
  expect(await app.eval(() => window.App.state.dirty)).toBe(false);
});

test("paths become selections: of the selection pen, and of a mask, which goes", async () => {
  const triangle = [
    [100, 100],
    [500, 100],
    [100, 500],
  ] as const;
  await app.keys("Alt+B");
  for (const [x, y] of triangle) await app.click(await app.at(x, y));
  await app.keys("Control+Enter");
  expect(await share()).toBeCloseTo(80_000 / 480_000, 2);
  await app.keys("Escape");
  expect(await share()).toBeNull();

  await app.keys("g");
  await app.click(".tl-row.layer .tl-name");
  for (const [x, y] of [...triangle, [102, 102]] as const) await app.click(await app.at(x, y));
  const masks = () => app.eval(() => window.App.project.layers[0]!.masks?.length ?? 0);
  expect(await masks()).toBe(1);
  await app.keys("Control+Enter");
  expect([await masks(), await share()]).toEqual([0, expect.closeTo(0.167, 2)]);
  await app.keys("Control+Z");
  expect([await masks(), await share()]).toEqual([1, null]);
});

test("keys act on pixels where there are any, and otherwise on layers", async () => {
  await app.click(".tl-row.layer .tl-name");
  await app.keys("Control+D");
  expect((await layers()).length).toBe(2);
  await app.keys("Control+Z", "Alt+M");
  await app.drag(await app.at(300, 200), await app.at(500, 400));
  expect(await share()).toBeCloseTo(40_000 / 480_000, 3);
  await app.keys("Control+C", "Control+V");
  expect((await layers())[0]).toBe("drawing hình.png (vùng chọn)");
  await app.click(".tl-row.layer:nth-child(2) .tl-name");
  await app.keys("Delete");
  expect(await share()).not.toBeNull();
  await app.keys("Control+D");
  expect([(await layers()).length, await share()]).toEqual([2, null]);
  await app.click(await app.at(50, 50));
  expect(await share()).toBeNull();
});

test("part of a film becomes a still from the playhead to the end of the clip", async () => {
  await app.eval(() => window.App.Project.newProject());
  await app.drop(".viewer-stage", media("clip.mp4"));
  await expect.poll(layers).toHaveLength(1);
  await app.eval(() => window.App.Engine.seek(0.5));
  await app.eval(() => window.App.FrameStep.settle());
  await app.keys("Alt+Shift+M");
  const { width, height } = await app.eval(() => window.App.project.comp);
  await app.drag(await app.at(width * 0.2, height * 0.2), await app.at(width * 0.8, height * 0.8));
  const [videoColour] = await app.colours([width / 2, height / 2]);
  await app.keys("Control+J");
  const [still, film] = await app.eval(() =>
    window.App.project.layers.map(({ type, start, dur, visible }) => ({
      type,
      start,
      end: start + dur,
      visible,
    })),
  );
  expect(still).toMatchObject({ type: "drawing", start: 0.5, end: expect.closeTo(film!.end, 6) });
  // The viewer showed the video before, and shows the new still picture now. The two pictures are decoded in
  // different ways, so their colours may differ by rounding.
  const [stillColour] = await app.colours([width / 2, height / 2]);
  expect(channels(stillColour!)).toEqual(channels(videoColour!).map((value) => expect.closeTo(value, -1)));
});
