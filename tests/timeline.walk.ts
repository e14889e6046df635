/*
 * Tests the rest of the timeline in a running page: selecting and reordering rows, switches,
 * renaming, label colours, zooming and the timeline of a nested composition. The page stays open
 * for the whole run, but a new project with four rows of two clips is built before each test.
 * Gestures find their targets through the selectors that `row` and `bar` make, and results are
 * read from `window.App` or from the text on the page. Changes to the window itself survive a new
 * project, so a test that resizes it must restore it.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

const NAMES = ["Trời", "Biển", "Thuyền", "Người"];
/**
 * `index` counts from 1, as `nth-child` does, while the arrays that the tests read count from 0.
 */
const row = (index: number, part = ".tl-name") => `.tl-row.layer:nth-child(${index}) ${part}`;
const bar = (name: string) => `.tl-bar:has(> .tl-bar-label:text-is("${name}"))`;

/** Returns the names of the selected layers. */
const selected = () => app.eval(() => window.App.getSelectedLayers().map((layer) => layer.name));
const rowNames = () => app.page.locator(".tl-row.layer .tl-name").allInnerTexts();

async function holding(key: string, work: () => Promise<void>): Promise<void> {
  await app.page.keyboard.down(key);
  await work();
  await app.page.keyboard.up(key);
}

beforeAll(async () => {
  app = await Driver.open();
});
afterAll(() => app.close());

/** Opens four rows. Each has a clip from 0 to 1 s, and one from 1.5 to 2.5 s whose name ends with "2". */
beforeEach(async () => {
  await app.eval((names) => {
    const { App } = window;
    App.Project.newProject();
    App.project.comp.autoFit = false;
    App.edit("Bắt đầu", () => {
      // The names arrive in reverse because a new layer goes on top of the others. The one added
      // last, "Trời", therefore ends up in the first row.
      for (const name of names) {
        const first = App.Project.addLayer("solid", { name, start: 0, dur: 1 });
        const second = App.Project.addLayer("solid", { name: `${name} 2`, start: 1.5, dur: 1 });
        // A new layer gets its own row. Giving both clips the same row puts them side by side,
        // which their times allow: 0 to 1 and 1.5 to 2.5.
        second.row = first.row;
      }
    });
    App.setSelection([]);
  }, NAMES.toReversed());
});

test("heads select rows, with Ctrl more of them, with Shift all up to there; bars select clips", async () => {
  await app.click(row(1));
  expect(await selected()).toEqual(["Trời", "Trời 2"]);
  await holding("Control", () => app.click(row(3)));
  expect(await selected()).toEqual(["Trời", "Trời 2", "Thuyền", "Thuyền 2"]);
  // Without Ctrl the same press replaces the selection instead of adding to it.
  await app.click(row(3));
  expect(await selected()).toEqual(["Thuyền", "Thuyền 2"]);
  await app.click(bar("Trời 2"));
  // The range begins at the row of the selected clip. Rows 2 and 3 join with all their clips,
  // while row 1 keeps just the clip that was pressed, so "Trời" is absent from the result.
  await holding("Shift", () => app.click(row(3)));
  expect((await selected()).toSorted()).toEqual(["Biển", "Biển 2", "Thuyền", "Thuyền 2", "Trời 2"]);
});

test("a switch changes all selected rows as one step", async () => {
  const hidden = () => app.eval(() => window.App.project.layers.filter((layer) => !layer.visible).length);
  await app.click(row(1));
  await holding("Control", () => app.click(row(2)));
  // The pressed row belongs to the selection, so the switch hides both rows with two clips each.
  await app.click(row(2, "[title^='Ẩn/hiện']"));
  expect(await hidden()).toBe(4);
  // Row 4 is not selected. Its switch changes its own two clips and leaves the selected rows
  // alone, so 4 becomes 6.
  await app.click(row(4, "[title^='Ẩn/hiện']"));
  expect(await hidden()).toBe(6);
  // Two undos bring back all six clips, which shows that each press made a single step.
  await app.keys("Control+Z", "Control+Z");
  expect(await hidden()).toBe(0);
});

test("double presses rename: a clip on its label, a row on its name", async () => {
  await app.doubleClick(`${bar("Biển")} > .tl-bar-label`);
  await app.page.locator(".tl-rename-bar").waitFor();
  await app.type("Sóng");
  await app.keys("Enter");
  // The exact label is sought, so the clip "Biển 2" in the same row does not count.
  expect(await app.page.locator(bar("Sóng")).count()).toBe(1);
  await app.doubleClick(row(2));
  await app.page.locator(".tl-rename").waitFor();
  await app.type("Nước");
  await app.keys("Enter");
  expect((await rowNames())[1]).toBe("Nước");
  // Renames once more but leaves with Escape, which must throw away the typed name and keep
  // "Nước".
  await app.doubleClick(row(2));
  await app.page.locator(".tl-rename").waitFor();
  await app.type("Khác");
  await app.keys("Escape");
  expect((await rowNames())[1]).toBe("Nước");
});

test("a label colour goes to the whole row when asked", async () => {
  await app.click(row(3, ".tl-swatch"));
  // Ticks the choice that extends the colour to the whole row, so both clips of row 3 receive it.
  await app.click(".pal-row input");
  await app.click('.pal-cell[title="Lục lam"]');
  const colors = () => app.eval(() => window.App.project.layers.map((layer) => layer.labelColor ?? ""));
  expect((await colors()).filter(Boolean)).toEqual(["#4ee2e8", "#4ee2e8"]);
  // The choice is not ticked this time, so clearing the colour affects one clip and the other
  // keeps it.
  await app.click(row(3, ".tl-swatch"));
  await app.click(".pal-cell.none");
  expect((await colors()).filter(Boolean)).toHaveLength(1);
});

test("a row dragged by its head changes places, and next to itself nothing happens", async () => {
  const rows = () => app.eval(() => window.App.Tracks.rows().map(({ clips }) => clips[0]!.name));
  const steps = () => app.eval(() => window.App.History.undoStack.length);
  const box = async (index: number) => (await app.page.locator(row(index, ".tl-head")).boundingBox())!;
  const [first, second, third] = [await box(1), await box(2), await box(3)];
  const from = { x: first.x + 150, y: first.y + 14 };
  const before = await steps();
  // The upper edge of row 2 is the gap directly below row 1, so the dragged row would land where
  // it already is. No step may be recorded for that.
  await app.drag(from, { x: from.x, y: second.y + 4 });
  expect(await rows()).toEqual(NAMES);
  expect(await steps()).toBe(before);
  // The lower part of row 3 means the gap below it, so "Trời" goes after "Thuyền". The places
  // measured at the start still hold because the first drag moved nothing.
  await app.drag(from, { x: from.x, y: third.y + 24 });
  expect(await rows()).toEqual(["Biển", "Thuyền", "Trời", "Người"]);
});

test("Ctrl and the wheel keep the time under the mouse", async () => {
  // The second value is the time at x = 800, the same x at which the mouse is placed below.
  const view = () => app.eval(() => [window.App.Timeline!.getPps(), window.App.Timeline!.xToTime(800)]);
  const [pps, time] = (await view()) as [number, number];
  await app.page.mouse.move(800, 560);
  await holding("Control", async () => {
    for (let i = 0; i < 5; i++) await app.page.mouse.wheel(0, -100);
  });
  const [closer, same] = (await view()) as [number, number];
  // Each turn of the wheel multiplies the zoom by 1.15, so five of them make it about 2.01 times
  // as large.
  expect(closer).toBeCloseTo(pps * 1.15 ** 5, 3);
  // One decimal allows the time to drift by less than 0.05 s.
  expect(same).toBeCloseTo(time, 1);
});

test("names of rows can be read at the least size of the window", async () => {
  const size = app.page.viewportSize()!;
  await app.page.setViewportSize({ width: 900, height: 600 });
  const names = app.page.locator(".tl-row.layer .tl-name");
  // An element whose content is wider than its visible part shows a name that is cut off.
  expect(
    await names.evaluateAll((all) => all.filter((one) => one.scrollWidth > one.clientWidth).length),
  ).toBe(0);
  await app.page.setViewportSize(size);
});

test("the timeline of a nested composition: its time follows, a press opens it, a locked viewer keeps it out", async () => {
  const state = () =>
    app.eval(() => ({ comp: window.App.project.comp.name, t: Number(window.App.state.time.toFixed(3)) }));
  await app.eval(() => {
    const { App } = window;
    const scene = App.Project.precompose(App.project.layers.slice(0, 2), "Cảnh")!;
    // The nested scene starts at 1 s. At 1.5 s in the outer composition its own timeline must
    // therefore show half a second, which is frame 15.
    Object.assign(scene, { start: 1 });
    App.Engine.seek(1.5);
    App.UI.openPanel("timeline", scene.data.compId);
    App.UI.movePanel(`timeline:${scene.data.compId}`, `timeline:${App.project.openId}`, "right");
  });
  const scene = app.page.locator(".timeline").last();
  await expect.poll(() => scene.locator(".tl-time").innerText()).toBe("0:00:00:15");
  const name = (await scene.locator(".tl-name").first().boundingBox())!;
  const ruler = (await scene.locator(".tl-ruler").boundingBox())!;

  await app.eval(() => void (window.App.state.viewerLock = true));
  await app.click(name);
  await app.said("KHÓA vào bố cục “Bố cục 1”");
  // 80 pixels are 1 s on the ruler of the scene. Adding its start gives 2 s in the outer
  // composition, which stays open because the viewer is locked.
  await app.click({ x: ruler.x + 80, y: ruler.y + 10 });
  expect(await state()).toEqual({ comp: "Bố cục 1", t: 2 });

  await app.eval(() => void (window.App.state.viewerLock = false));
  await app.click(name);
  // Opening the scene keeps the same moment: 2 s outside, less the start at 1 s, is 1 s inside.
  expect(await state()).toEqual({ comp: "Cảnh", t: 1 });
  // The pressed name must not jump to another place when its composition opens.
  expect((await scene.locator(".tl-name").first().boundingBox())!).toEqual(name);
  // The click that opened the composition also selected the layer. The timeline must show the selection without
  // another action.
  await scene.locator(".tl-row.sel").waitFor();

  // Pressing a button of another timeline opens that timeline's composition. The button must still work.
  await app.page.locator(".timeline").first().locator("[data-tlcmd='timeline.snap']").click();
  await expect.poll(async () => (await state()).comp).toBe("Bố cục 1");
  expect(await app.eval(() => window.App.Snap.state())).toBe(2);
});
