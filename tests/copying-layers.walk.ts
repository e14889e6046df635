import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

const row = (name: string) => `.tl-row.layer:has(.tl-name:text-is("${name}")) .tl-name`;
const seek = (t: number) => app.eval((time) => window.App.Engine.seek(time), t);
const clips = () =>
  app.eval(() => window.App.project.layers.map(({ name, start, dur }) => `${name} ${start}-${start + dur}`));
const comps = () => app.eval(() => window.App.Project.allComps().map(({ comp }) => comp.name));

beforeAll(async () => {
  app = await Driver.open();
});
afterAll(() => app.close());

/** Creates a project with a nested composition that contains a figure: a body, and an arm whose parent is the body. */
beforeEach(async () => {
  await app.eval(() => {
    const { App } = window;
    const { Project } = App;
    Project.newProject();
    App.edit("Dựng", () => {
      const compId = Project.createComp({ name: "Cảnh" });
      Project.withComp(compId, () => {
        const body = Project.addLayer("solid", { name: "Thân", start: 0, dur: 6 });
        const arm = Project.addLayer("solid", { name: "Tay", start: 1, dur: 4 });
        Object.assign(arm, { parent: body.id, scale: [20, 20] });
      });
      Project.addLayer("comp", { compId, name: "Vỏ", start: 0, dur: 6 });
    });
    App.setSelection([]);
  });
});

const openComp = (name: string) => app.doubleClick(`.comp-item:has(.mi-name:text-is("${name}"))`);
const openRoot = () => app.doubleClick('.comp-item:has-text("(gốc)")');

test("the parts of a split clip have contents of their own", async () => {
  await app.click(row("Vỏ"));
  await seek(3);
  await app.keys("Control+Shift+D");
  expect([await clips(), await comps()]).toEqual([
    ["Vỏ 0-3", "Vỏ 3-6"],
    ["Bố cục 1", "Cảnh", "Cảnh 2"],
  ]);
  await openComp("Cảnh 2");
  expect(await clips()).toEqual(["Tay 3-5", "Thân 3-6"]);
  await app.click(row("Tay"));
  await app.keys("Delete");
  await openComp("Cảnh");
  expect(await clips()).toEqual(["Tay 1-3", "Thân 0-3"]);
  await app.keys("Control+Z", "Control+Z");
  expect(await comps()).toEqual(["Bố cục 1", "Cảnh"]);
});

test("a child and its parent go to another composition together", async () => {
  await openComp("Cảnh");
  await app.click(row("Thân"));
  await app.page.keyboard.down("Control");
  await app.click(row("Tay"));
  await app.page.keyboard.up("Control");
  await app.keys("Control+C");
  await openRoot();
  await seek(2);
  await app.keys("Control+V");
  expect(await clips()).toEqual(["Tay 3-7", "Thân 2-8", "Vỏ 0-6"]);
  const linked = () =>
    app.eval(() => {
      const [arm, body] = window.App.project.layers;
      return arm!.parent === body!.id;
    });
  expect(await linked()).toBe(true);
  await app.keys("Control+Z", "Control+Shift+V");
  expect([await clips(), await linked()]).toEqual([["Tay 1-5", "Thân 0-6", "Vỏ 0-6"], true]);
});

test("two drawings become one that looks the same", async () => {
  await app.eval(() => {
    const { App } = window;
    for (const [i, colour] of ["red", "blue"].entries()) {
      const layer = App.edit("Vẽ", () => App.Project.addLayer("drawing", { name: colour, start: 0, dur: 6 }));
      Object.assign(layer, { rotation: 20 * i, opacity: 100 - 40 * i });
      const pen = layer.rt.canvas!.getContext("2d")!;
      pen.fillStyle = colour;
      pen.fillRect(500 + i * 200, 300, 500, 400);
      App.emit("layer:pixels", { id: layer.id });
    }
    App.Engine.render();
  });
  const shown = () =>
    app.eval(() => {
      const { App } = window;
      App.Engine.render();
      const ctx = new OffscreenCanvas(64, 36).getContext("2d")!;
      ctx.drawImage(App.Engine.canvas, 0, 0, 64, 36);
      return [...ctx.getImageData(0, 0, 64, 36).data];
    });
  const before = await shown();
  await app.click(row("red"));
  await app.page.keyboard.down("Control");
  await app.click(row("blue"));
  await app.page.keyboard.up("Control");
  await app.menu("Lớp", "Gộp layer vẽ");
  expect(await clips()).toEqual(["blue 0-6", "Vỏ 0-6"]);
  const after = await shown();
  expect(Math.max(...after.map((v, i) => Math.abs(v - before[i]!)))).toBeLessThan(8);
  await app.keys("Control+Z");
  expect((await clips()).length).toBe(3);
  expect(await shown()).toEqual(before);
});
