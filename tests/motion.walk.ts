/*
 * Drags layers with the mouse in the running editor while it records, and checks the keyframes
 * that remain. One Driver serves the tests in turn, and a new project before each test keeps them
 * apart. A recording test selects something, calls `hold` to begin a take and looks at the editor
 * while the button is still down. It then releases the mouse or cancels, waits for the message and
 * compares `state` with what should be left. The first test pastes a copied shape as keyframes
 * instead.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open();
});
afterAll(() => app.close());

beforeEach(async () => {
  await app.eval(() => {
    const { App } = window;
    App.Project.newProject();
    // The mode gets a known value first, because the shortcut at the end of this setup would
    // otherwise act on whatever the test before left behind.
    App.MotionRec!.set(false);
    App.edit("Hai ô", () => {
      for (const [name, x] of [
        ["trái", 500],
        ["phải", 1200],
      ] as const) {
        const layer = App.Project.addLayer("solid", { name, dur: 10 });
        Object.assign(layer.data, { w: 300, h: 300 });
        layer.pos = [x, 500];
      }
    });
    App.setSelection([]);
  });
  await app.keys("v", "Control+Shift+m");
});

/**
 * `:text-is` compares the whole name, so a layer whose name merely contains the wanted one isn't
 * matched.
 */
const row = (name: string) => `.tl-row.layer:has(.tl-name:text-is("${name}")) .tl-name`;

/** Presses the mouse on a point of the composition and moves it to the right for `ms` milliseconds. */
async function hold(x: number, y: number, ms: number): Promise<void> {
  // The start is converted to page coordinates, so the steps below are page pixels: 800 ms gives
  // 16 steps of 4 pixels, 64 in total. The button stays down, and the caller has to release it.
  const from = await app.at(x, y);
  await app.page.mouse.move(from.x, from.y);
  await app.page.mouse.down();
  for (let i = 1; i <= ms / 50; i++) {
    await app.page.mouse.move(from.x + 4 * i, from.y);
    await app.page.waitForTimeout(50);
  }
}

/**
 * Returns whether the player and the layers are back in their normal state after a recording, and which layers have
 * position keyframes.
 */
const state = () =>
  app.eval(() => {
    const { App } = window;
    const { playing, rate, master } = App.Engine;
    // New layers go to the front of the list. Reversed, `keyed` begins with "trái" and "phải",
    // followed by what a test has added.
    const layers = App.project.layers.toReversed();
    // A layer counts as keyed from two keyframes on, since a single one makes no motion.
    return {
      calm: !playing && rate === 1 && master?.gain.value === 1 && !layers.some(({ rt }) => rt.rec),
      keyed: layers.map(({ keys }) => (keys.pos?.length ?? 0) > 1),
    };
  });

test("a copied shape is pasted as keyframes where a position is chosen, and as a layer elsewhere", async () => {
  await app.keys("Control+Shift+m", "F2", "q");
  await app.drag(await app.at(200, 100), await app.at(1700, 900));
  await app.keys("v", "Control+c");
  const head = '.tl-row.layer:has(.tl-name:text-is("trái"))';
  await app.click(`${head} .twirl`);
  await app.click('.tl-row.prop:has-text("Vị trí") .tl-head');
  await app.keys("Control+v");
  // Still three entries: the paste went into the position of "trái" and added no layer. The next
  // paste, with the layer row chosen, adds a fourth entry.
  expect((await state()).keyed).toEqual([true, false, false]);
  await app.click(row("Lớp hình"));
  await app.keys("Control+c", "Control+v");
  expect((await state()).keyed).toEqual([true, false, false, false]);
});

test("the selected layer follows the mouse while the film plays, and the motion remains as keyframes", async () => {
  await app.click(row("trái"));
  await hold(500, 500, 800);
  expect(await app.eval(() => [window.App.Engine.playing, window.App.MotionRec!.isRecording()])).toEqual([
    true,
    true,
  ]);
  // Reads the rendered position at the current time, so the same function measures the running
  // take and later its keyframes.
  const place = () =>
    app.eval(() => {
      const { App } = window;
      return App.Renderer.layerState(App.getSelectedLayer()!, App.state.time).pos[0];
    });
  const held = await place();
  // The layer started at x = 500, so this asks for a movement of more than 200 composition units.
  expect(held).toBeGreaterThan(700);
  await app.page.mouse.up();
  await app.said(/^Đã ghi \d+ keyframe/);
  expect(await state()).toEqual({ calm: true, keyed: [true, false] });
  expect(Math.abs((await place()) - held)).toBeLessThan(150);
  // A single undo has to remove the whole take.
  await app.keys("Control+z");
  expect(await state()).toEqual({ calm: true, keyed: [false, false] });
});

test("a layer that runs along a path tells why it does not follow the mouse", async () => {
  await app.keys("Control+Shift+m", "F2", "q");
  await app.drag(await app.at(200, 100), await app.at(1700, 900));
  await app.keys("v");
  await app.eval(() => {
    const { App } = window;
    const layer = App.project.layers.find(({ name }) => name === "trái")!;
    App.Motion!.attach([layer], App.Motion!.sources(layer)[0]!);
    App.setSelection([layer.id]);
  });
  // The drag begins near the middle of the upper edge of the drawn shape, which runs from x = 200
  // to 1700.
  await app.drag(await app.at(960, 100), { dx: 60, dy: 40 });
  await app.said("vị trí của lớp do “Chuyển động theo đường” quyết định");
});

test("a pin of a puppet follows the mouse as well", async () => {
  await app.eval(() => {
    const { App } = window;
    App.Project.newProject();
    const layer = App.Project.addLayer("drawing", { name: "vải", dur: 10 });
    const pen = layer.rt.canvas!.getContext("2d") as OffscreenCanvasRenderingContext2D;
    pen.fillStyle = "#cc4444";
    pen.fillRect(300, 300, 600, 400);
    // The pixels were painted straight into the canvas, so the program has to be told about them
    // before the puppet tool is started.
    App.Draw.pixelsChanged(layer);
    App.runCommand("tool.puppet");
  });
  for (const x of [400, 800]) await app.click(await app.at(x, 500));
  const pin = () =>
    app.eval(() => {
      const { App } = window;
      const layer = App.getSelectedLayer()!;
      return Math.round(App.Puppet!.pinNow(layer, layer.puppet!.pins![1]!, App.state.time)[0]);
    });
  const before = await pin();
  await hold(800, 500, 600);
  expect(await pin()).toBeGreaterThan(before + 100);
  await app.page.mouse.up();
  await app.said(/^Đã ghi \d+ keyframe/);
});

test("Escape writes nothing; what is not selected does not begin a take", async () => {
  await app.click(row("trái"));
  await hold(500, 500, 200);
  await app.page.keyboard.press("Escape");
  await app.page.mouse.up();
  await app.said("Đã hủy ghi chuyển động");
  expect(await state()).toEqual({ calm: true, keyed: [false, false] });
  await hold(500, 500, 200);
  // Deleting the layer in the middle of a take cancels it as Escape does. The undo then brings the
  // layer back, without keyframes.
  await app.keys("Delete");
  await app.page.mouse.up();
  await app.said("Đã hủy ghi chuyển động");
  await app.keys("Control+z");
  expect(await state()).toEqual({ calm: true, keyed: [false, false] });
  await app.click(row("trái"));
  // This point belongs to "phải" while "trái" is selected, so no take may begin.
  await hold(1200, 500, 200);
  expect(await app.eval(() => window.App.MotionRec!.isRecording())).toBe(false);
  await app.page.mouse.up();
});

test("a take begins anew from the end and ends with the composition, also while playback loops", async () => {
  await app.keys("Control+a");
  await app.eval(() => {
    const { Engine } = window.App;
    Engine.loop = true;
    // The time lies far behind the 10 seconds of the layers, yet the first keyframe is expected at
    // 0.
    Engine.seek(100);
  });
  await hold(500, 500, 400);
  await app.page.mouse.up();
  expect(await state()).toEqual({ calm: true, keyed: [true, true] });
  const first = () => app.eval(() => window.App.getSelectedLayer()!.keys.pos![0]!.t);
  expect(await first()).toBe(0);
  await app.keys("Control+z");
  await app.eval(() => window.App.Engine.seek(9.5));
  // From 9.5 s, a hold of 1.5 s runs past 10 s. The take must therefore have ended by itself
  // before the button is released, even though looping is on.
  await hold(500, 500, 1500);
  expect(await app.eval(() => window.App.MotionRec!.isRecording())).toBe(false);
  await app.page.mouse.up();
  expect([await first(), (await state()).keyed]).toEqual([9.5, [true, true]]);
});
