/*
 * Tests a layer that switches between pictures: made from drawings, keyed by clicks on its picture
 * grid, driven by speech, and built from image files. The tests share one app and run in order,
 * and the second first has to leave the nested composition that the first one opened. Results are
 * read as colours at points of the stage, as keyframes, and as labels in the undo history.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;
beforeAll(async () => {
  app = await Driver.open({ height: 1000 });
});
afterAll(() => app.close());

const RED = "#ff0000";
const LIME = "#00ff00";
const BLACK = "#000000";
/**
 * Cells count from 1 while the keyframes hold indexes from 0, so a click on `cell(2)` gives the
 * value 1.
 */
const cell = (number: number) => `.sw-cell:nth-child(${number})`;
const row = (name: string) => app.page.locator(".tl-row", { hasText: name }).first();
/**
 * Reads the layer at index 0, so the switch layer must be the first in the project.
 */
const keys = () =>
  app.eval(() => window.App.project.layers[0]!.keys["switch:index"]!.map(({ t, v }) => [t, v]));

/**
 * Returns the mouse position of a point in the main composition. While the user edits a nested composition, `app.at`
 * expects coordinates of the nested composition, so the point is converted first.
 */
async function mouseAt(x: number, y: number) {
  const inside = await app.eval(([a, b]) => window.App.Inplace.toChild(a!, b!), [x, y]);
  return app.at(inside.x, inside.y);
}

/**
 * Adds a drawing layer and draws a level stroke from x 600 to 900 at height `y`. The colour is set
 * before the stroke because the brush takes it from `state.fg`.
 */
async function drawn(name: string, colour: string, y: number): Promise<void> {
  await app.eval(
    ([called, fg]) => {
      const { App } = window;
      App.edit("Lớp vẽ", () => void App.Project.addLayer("drawing", { name: called, start: 0 }));
      App.state.fg = fg!;
    },
    [name, colour],
  );
  await app.keys("b");
  await app.drag(await app.at(600, y), await app.at(900, y));
}

test("drawn mouths become one layer that jumps from picture to picture, and each can still be drawn on", async () => {
  await drawn("Nghỉ", RED, 400);
  await drawn("A mở to", LIME, 500);
  await app.keys("v", "Control+a");
  await app.menu("Lớp", "Tạo lớp đổi hình từ các lớp ảnh / lớp vẽ / lớp hình đã chọn");
  // Both points lie in the middle of a stroke, at x 750. With the first picture showing, the red
  // stroke is visible and the place of the green one is black.
  const places = [
    [750, 400],
    [750, 500],
  ] as const;
  await app.page.waitForFunction(() => window.App.project.layers[0]?.type === "switch");
  expect(await app.colours(...places)).toEqual([RED, BLACK]);

  await app.click(cell(1));
  await app.eval(() => window.App.Engine.seek(1));
  await app.click(cell(2));
  // The first key, at 0 s, shows picture 0; the second, at 1 s, shows picture 1, so the two
  // colours swap places.
  expect([await keys(), await app.colours(...places)]).toEqual([
    [
      [0, 0],
      [1, 1],
    ],
    [BLACK, LIME],
  ]);

  await row("Đổi hình").locator(".tl-ip, [title*='Xổ']").first().click();
  await row("A mở to").click({ position: { x: 180, y: 8 } });
  await app.eval(() => void (window.App.state.fg = "#ff0000"));
  await app.keys("b");
  // The stroke runs at height 450, between the strokes at 400 and 500, so its middle is black
  // before it and black again after undo.
  await app.drag(await mouseAt(650, 450), await mouseAt(850, 450));
  expect(await app.colours([750, 450])).toEqual([RED]);
  await app.keys("Control+z");
  expect(await app.colours([750, 450])).toEqual([BLACK]);
});

test("speech moves the mouth", async () => {
  await app.keys("v");
  await app.eval(() => void window.App.Inplace.exit());
  await app.drop({ x: 100, y: 500 }, media("song.mp3"));
  await app.page.waitForFunction(() => window.App.Media.list().length === 1);
  await app.eval(() => {
    const { App } = window;
    App.edit("Nhạc", () => void App.Project.addMedia(App.Media.list()[0]!, 0));
  });
  await app.menu("Lớp", "Tự khớp khẩu hình (lip-sync)...");
  await app.click("text=Phân tích & tạo keyframe");
  await app.page.waitForFunction(() => window.App.History.undoStack.at(-1)?.label === "Tự khớp khẩu hình");
  await app.said(/^Đã tạo \d+ keyframe khẩu hình/);
  await app.keys("Control+z");
});

test("a press that slips on a picture of the grid chooses it, and doesn't drag it into the film as a file", async () => {
  await app.eval(async () => {
    const { App } = window;
    // The first picture is filled over half its width and the second over all of it, so the two
    // files differ.
    const photos = [1, 2].map(async (number) => {
      const canvas = new OffscreenCanvas(200, 100);
      canvas.getContext("2d")!.fillRect(0, 0, 100 * number, 100);
      return new File([await canvas.convertToBlob()], `Hình ${number}.png`, { type: "image/png" });
    });
    App.setSelection([(await App.Switch!.fromFiles(await Promise.all(photos)))!.id]);
  });
  const picture = `${cell(2)} img`;
  await app.page.locator(picture).scrollIntoViewIfNeeded();
  // Counted after the switch layer was made, so a picture that landed in the film as a clip would
  // raise the number.
  const clips = await app.eval(() => window.App.project.layers.length);
  await app.drag(picture, { dx: 6, dy: 5 });
  expect(await app.eval(() => window.App.History.undoStack.at(-1)!.label)).toBe("Đổi hình → Hình 2");
  expect(await app.eval(() => window.App.project.layers.length)).toBe(clips);
});
