import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

const at = (x: number, y: number) => app.at(x, y);
const seek = (t: number) => app.eval((time) => window.App.Engine.seek(time), t);

/** Returns for each point of the composition whether something is painted there. The background is black. */
const filled = (...points: [number, number][]) =>
  app.eval((all) => {
    const { App } = window;
    App.Engine.render();
    const canvas = document.createElement("canvas");
    canvas.width = 1920;
    canvas.height = 1080;
    const ctx = canvas.getContext("2d")!;
    ctx.drawImage(App.Engine.canvas, 0, 0, 1920, 1080);
    return all.map(([x, y]) => Math.max(...ctx.getImageData(x, y, 1, 1).data.slice(0, 3)) > 40);
  }, points);

/** Returns the mouse position of a vertex of the edited path. */
const vertex = async (i: number) => {
  const [x, y] = await app.eval((k) => {
    const { App } = window;
    const layer = App.getSelectedLayer()!;
    const path = App.Masks!.getActive(layer)!;
    const value = App.Anim.value(layer, `mask:${path.id}:path`, App.state.time) as number[];
    const [a, b, c, d, e, f] = App.Masks!.matrix(layer, path, App.state.time);
    const [px, py] = [value[k * 6]!, value[k * 6 + 1]!];
    return [a * px + c * py + e, b * px + d * py + f] as const;
  }, i);
  return at(x, y);
};

const masks = () =>
  app.eval(() =>
    (window.App.getSelectedLayer()?.masks ?? []).map(({ path, closed }) => [path.length / 6, closed]),
  );
const groups = () =>
  app.eval(() => window.App.Shape!.groupList(window.App.getSelectedLayer()!).map(({ name }) => name));

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 1000 });
});
afterAll(() => app.close());

beforeEach(async () => {
  await app.eval(() => window.App.Project.newProject());
  await app.keys("v");
});

const addPicture = () =>
  app.eval(() => {
    const { App } = window;
    App.edit("Nền", () => Object.assign(App.Project.addLayer("solid").data, { color: "#3366ff" }));
  });

test("a box cuts a layer, a second mask is drawn by points, and its curve is animated", async () => {
  await addPicture();
  await app.keys("q");
  await app.click(await at(300, 300));
  expect([await masks(), (await app.steps()).length]).toEqual([[], 1]);
  await app.drag(await at(200, 200), await at(800, 800));
  expect(await filled([500, 500], [1200, 500])).toEqual([true, false]);
  await app.page.locator(".prop-card select").selectOption("subtract");
  expect(await filled([500, 500], [1200, 500])).toEqual([false, true]);

  await app.keys("g");
  for (const [x, y] of [
    [300, 300],
    [700, 300],
    [500, 700],
  ] as const)
    await app.click(await at(x, y));
  await app.click(await at(303, 303));
  // Undo opens the path again, which can then be continued.
  await app.keys("Control+z");
  await app.click(await at(300, 700));
  expect((await masks())[1]).toEqual([4, false]);
  await app.keys("Control+z");
  await app.click(await at(303, 303));
  expect(await masks()).toEqual([
    [4, true],
    [3, true],
  ]);
  expect(await filled([500, 400], [250, 600])).toEqual([true, false]);

  await app.keys("v");
  await app.click('[title*="hoạt hình hình dạng"] >> nth=1');
  await seek(2);
  await app.drag(await vertex(2), await at(500, 300));
  expect(await filled([500, 600])).toEqual([false]);
  await seek(0);
  expect(await filled([500, 600])).toEqual([true]);
  await app.keys("m");
  expect(await app.page.locator(".tl-row.prop").count()).toBe(2);
  await app.doubleKey("m");
  expect(await app.page.locator(".tl-row.prop").count()).toBe(8);
});

test("the pen ends by Enter and Escape, forgets a lone vertex, and Escape takes a drag back", async () => {
  await addPicture();
  await app.keys("g");
  await app.click(await at(500, 500));
  await app.keys("Enter");
  expect([await masks(), await app.page.locator(":focus").count()]).toEqual([[], 0]);
  await app.click(await at(500, 500));
  await app.click(await at(900, 500));
  const before = await app.steps();
  const from = await at(700, 800);
  await app.page.mouse.move(from.x, from.y);
  await app.page.mouse.down();
  await app.page.mouse.move(from.x + 40, from.y, { steps: 3 });
  await app.keys("Escape");
  await app.page.mouse.up();
  expect([await masks(), await app.steps()]).toEqual([[[2, false]], before]);
  await app.keys("Escape");
  await app.click(await at(300, 300));
  expect(await masks()).toHaveLength(2);
});

test("vertices are deleted before their layer, and another number of them ends the path's animation", async () => {
  await addPicture();
  await app.keys("q");
  await app.drag(await at(200, 200), await at(800, 800));
  await app.click('[title*="hoạt hình hình dạng"]');
  await app.keys("v");
  await app.click(await vertex(0));
  await app.keys("Delete");
  expect([await masks(), await app.text("#toasts")]).toEqual([
    [[3, true]],
    expect.stringContaining("Đã bỏ keyframe đường dẫn vì đổi số đỉnh"),
  ]);
  await app.keys("Delete");
  expect(await app.eval(() => window.App.project.layers.length)).toBe(0);
  await app.keys("Control+z", "Control+z");
  expect(await masks()).toEqual([[4, true]]);
});

test("drawings become groups of one layer in the colours of the toolbar, or masks where that is asked for", async () => {
  await app.keys("F2", "q");
  await app.click('.shape-swatch[data-part="fill"]');
  await app.click('.shape-colors .swatch[title="#ff4d4d"]');
  await app.drag(await at(200, 200), await at(800, 800));
  await app.keys("Shift+Q");
  await app.drag(await at(600, 200), await at(1200, 800));
  expect([await groups(), await filled([300, 300], [1000, 500])]).toEqual([
    ["Hình 1", "Hình 2"],
    [true, true],
  ]);
  await app.click('[title="Ẩn nhóm này"]');
  expect(await filled([300, 300], [1000, 500])).toEqual([true, false]);
  await app.click('[title="Đưa nhóm xuống dưới"]');
  expect(await groups()).toEqual(["Hình 2", "Hình 1"]);
  await app.click('[data-mode="mask"]');
  await app.drag(await at(200, 200), await at(400, 800));
  expect([await filled([300, 500], [600, 500]), (await masks()).length]).toEqual([[true, false], 1]);
  await app.click('[data-mode="auto"]');
  await app.load();
  await app.keys("q");
  await app.drag(await at(200, 200), await at(800, 800));
  const color = await app.eval(
    () => window.App.Shape!.groupList(window.App.getSelectedLayer()!)[0]!.fill.color,
  );
  expect(color).toBe("#ff4d4d");
});

test("a selected shape takes the colour that is picked, and its corners can be taken while boxes are drawn", async () => {
  await app.keys("F2", "q");
  await app.drag(await at(200, 200), await at(800, 800));
  await app.click('.shape-swatch[data-part="fill"]');
  await app.click('.shape-colors .swatch[title="#ff4d4d"]');
  expect(await app.colours([300, 300])).toEqual(["#ff4d4d"]);
  await app.click('.palette .swatch[title^="#34c759"]');
  expect(await app.colours([300, 300])).toEqual(["#34c759"]);
  await app.drag(await vertex(0), await at(500, 500));
  expect([await groups(), await filled([300, 300], [700, 700])]).toEqual([["Hình 1"], [false, true]]);
});

test("a group is moved by itself; Escape leaves its vertices, then the group, then the layer", async () => {
  await app.keys("F2", "q");
  await app.drag(await at(200, 200), await at(600, 600));
  await app.drag(await at(1000, 200), await at(1400, 600));
  await app.keys("v", "F2");
  const count = (await app.steps()).length;
  await app.click(await at(300, 300));
  expect((await app.steps()).length).toBe(count);
  await app.drag(await at(300, 300), await at(300, 700));
  expect(await filled([400, 300], [400, 900], [1200, 300])).toEqual([false, true, true]);
  expect((await app.steps()).at(-1)).toBe("Dời hình (Hình 1)");
  await app.keys("Control+z");
  expect(await filled([400, 300])).toEqual([true]);

  await app.doubleClick(await at(300, 300));
  await app.drag(await vertex(0), await at(500, 500));
  expect(await filled([300, 300])).toEqual([false]);
  const chosen = () =>
    app.eval(() => {
      const { ShapeXf, state } = window.App;
      return [ShapeXf!.state.vtx, Boolean(ShapeXf!.state.gid), state.selection.length];
    });
  for (const expected of [
    [true, true, 1],
    [false, true, 1],
    [false, false, 1],
    [false, false, 0],
  ]) {
    expect(await chosen()).toEqual(expected);
    await app.keys("Escape");
  }
});

test("a shape that is dragged by its middle keeps its movement; one of a locked layer stays", async () => {
  await app.keys("F2", "q");
  await app.drag(await at(200, 200), await at(600, 600));
  await app.drag(await at(1000, 200), await at(1400, 600));
  await app.keys("v", "F2");
  await app.eval(() => {
    const { App } = window;
    const layer = App.project.layers[0]!;
    const group = App.Shape!.groupList(layer)[0]!;
    App.edit("Chuyển động", () => {
      for (const t of [0, 2]) App.Anim.setKey(layer, group.prop("posX"), t, 0);
      App.Anim.setKey(layer, group.prop("posY"), 0, 0);
      App.Anim.setKey(layer, group.prop("posY"), 2, 300);
      App.Anim.setKey(layer, group.prop("rot"), 0, 0);
      App.Anim.setKey(layer, group.prop("rot"), 2, 20);
    });
  });
  const placeAt = async (t: number) => {
    await seek(t);
    return app.eval(() => {
      const { App } = window;
      const layer = App.project.layers[0]!;
      const [group] = App.Shape!.groupList(layer);
      return App.ShapeXf!.pathMat(layer, group!, App.state.time).map((v) => Math.round(v * 100) / 100);
    });
  };
  const before = [await placeAt(2), await placeAt(0)];
  await app.click(await at(300, 300));
  const middle = await app.eval(() => {
    const { App } = window;
    const { anchorComp } = App.ShapeXf!.geo(App.Viewer)!;
    return [anchorComp.x, anchorComp.y] as const;
  });
  await app.drag(await at(...middle), await at(middle[0] + 90, middle[1] + 60));
  expect((await app.steps()).at(-1)).toBe("Điểm neo hình (Hình 1)");
  expect([await placeAt(2), await placeAt(0)]).toEqual(before);

  await app.eval(() => {
    const { App } = window;
    App.edit("Khóa", () => void (App.project.layers[0]!.locked = true));
  });
  const count = (await app.steps()).length;
  await app.drag(await at(300, 300), await at(300, 500));
  expect([(await app.steps()).length, await placeAt(0)]).toEqual([count, before[1]]);
});
