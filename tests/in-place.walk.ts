/*
 * Exercises editing inside nested compositions while the outermost one stays on screen. One
 * session with four hosts inside each other is built once, and the tests share it in file order:
 * the first unfolds the rows that the later ones click and drag. Actions go through mouse and
 * keys, and their results are read from the page's state or from the order of its rows.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

const row = (name: string) => `.tl-row.layer:has(.tl-name:text-is("${name}"))`;
/**
 * Matches any part of the bar's text, whereas `row` needs the exact name.
 */
const bar = (name: string) => `.tl-bar:has-text("${name}")`;

/** Returns the names of the displayed composition, the edited one and the selected layers. */
const place = () =>
  app.eval(() => {
    const { App } = window;
    const names = App.getSelectedLayers().map(({ name }) => name);
    return [App.Inplace.dispComp().name, App.project.comp.name, ...names];
  });

/** Returns the mouse position of a layer's centre. The layer belongs to the edited composition. */
async function middle(name: string): Promise<{ x: number; y: number }> {
  const stage = (await app.page.locator(".viewer-stage").boundingBox())!;
  const point = await app.eval((wanted) => {
    const { App } = window;
    // Finds only layers of the edited composition, so a row of that composition must have been
    // clicked before.
    const layer = App.project.layers.find((one) => one.name === wanted)!;
    const { x, y } = App.Renderer.anchorWorld(layer, App.state.time);
    return App.Viewer.compToScreen(x, y);
  }, name);
  // The viewer's coordinates count from the corner of its stage, while the mouse needs those of
  // the page.
  return { x: stage.x + point.x, y: stage.y + point.y };
}

/** Opens five nested compositions. Each is rotated, scaled down and starts half a second later than its parent. */
beforeAll(async () => {
  app = await Driver.open();
  await app.eval(() => {
    const { App } = window;
    const { Project } = App;
    const fill = (level: number) => {
      Object.assign(Project.addLayer("solid", { name: `Ô ${level}` }), { pos: [600, 700], scale: [20, 20] });
      if (level === 4) return;
      const compId = Project.createComp({ name: `Tầng ${level + 1}` });
      const host = Project.addLayer("comp", { compId, name: `Vỏ ${level + 1}`, start: level / 2 });
      Object.assign(host, { scale: [90, 80], rotation: level % 2 ? -25 : 20 });
      Project.withComp(compId, () => fill(level + 1));
    };
    App.edit("Dựng", () => fill(0));
    // Building the nested compositions has made the timeline show each of them in turn. This event makes the timeline
    // show the open composition again.
    App.emit("comp:changed");
    App.setSelection([]);
    // The hosts start at 0, 0.5, 1 and 1.5 seconds within their parents, 3 seconds in total, so at
    // 4 seconds the innermost one has begun too.
    App.Engine.seek(4);
  });
});

afterAll(() => app.close());

test("four levels unfold; a press on a row edits its composition, and the layer follows the mouse", async () => {
  // Goes from the outside in, because the row of an inner host can be clicked only once its parent
  // is unfolded.
  for (const level of [1, 2, 3, 4]) await app.click(`${row(`Vỏ ${level}`)} .tl-ipx`);
  await app.click(`${row("Ô 4")} .tl-name`);
  expect(await place()).toEqual(["Bố cục 1", "Tầng 4", "Ô 4"]);
  const before = await middle("Ô 4");
  await app.drag(before, { dx: 40, dy: -30 });
  const after = await middle("Ô 4");
  // The way through rotated and scaled parents leaves small fractions, hence the rounding.
  expect([after.x - before.x, after.y - before.y].map(Math.round)).toEqual([40, -30]);
  await app.keys("Control+z");
  expect(await middle("Ô 4")).toEqual(before);
  expect(await place()).toEqual(["Bố cục 1", "Tầng 4", "Ô 4"]);
});

test("the press that enters a composition also drags its clip", async () => {
  await app.click(`${row("Ô 0")} .tl-name`);
  expect(await place()).toEqual(["Bố cục 1", "Bố cục 1", "Ô 0"]);
  // Searches all compositions, since Ô 2 isn't in the edited one at the first call.
  const start = () =>
    app.eval(() => window.App.Project.allLayers().find(({ name }) => name === "Ô 2")!.start);
  const before = await start();
  await app.drag(bar("Ô 2"), { dx: 60, dy: 0 });
  expect(await start()).toBeGreaterThan(before + 0.2);
  expect(await place()).toEqual(["Bố cục 1", "Tầng 2", "Ô 2"]);
});

test("playing and exporting begin with the whole picture", async () => {
  await app.click(`${row("Ô 1")} .tl-name`);
  await app.keys(" ");
  // There is no third name, because starting playback also clears the selection.
  expect(await place()).toEqual(["Bố cục 1", "Bố cục 1"]);
  await app.keys(" ");
  await app.click(`${row("Ô 1")} .tl-name`);
  await app.keys("Control+m");
  expect(await place()).toEqual(["Bố cục 1", "Bố cục 1"]);
  await app.keys("Escape");
});

test("rows change places among those of their composition only", async () => {
  const order = () => app.page.locator(".tl-row.layer .tl-name").allTextContents();
  const before = await order();
  await app.drag(`${row("Ô 3")} .tl-name`, `${row("Ô 0")} .tl-name`, 12);
  expect(await order()).toEqual(before);
  // Ô 3 and Vỏ 4 both lie in Tầng 3, whereas Ô 0 belongs to the outermost composition.
  await app.drag(`${row("Ô 3")} .tl-name`, `${row("Vỏ 4")} .tl-name`, 12);
  expect(await order()).not.toEqual(before);
});
