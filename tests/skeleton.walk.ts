import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 1000 });
});
afterAll(() => app.close());

beforeEach(async () => {
  await app.eval(() => window.App.Project.newProject());
  await app.keys("v");
  await app.page.waitForTimeout(500);
});

const button = (name: string) => `.skel-hud .btn:text-is("${name}")`;
const steps = () => app.eval(() => window.App.History.undoStack.map(({ label }) => label));
const lastToast = () => app.page.locator(".toast").last().innerText();
const seek = (t: number) => app.eval((time) => window.App.Engine.seek(time), t);

/** Where a joint of the figure stands for the mouse. */
const joint = async (name: string) => {
  const [x, y] = await app.eval((wanted) => {
    const { Skeleton } = window.App;
    return Skeleton!.jointWorld(Skeleton!.solve(Skeleton!.activeSkel()!), wanted)!;
  }, name);
  return app.at(x, y);
};

const bone = async (from: string, to: string) => {
  const [a, b] = [await joint(from), await joint(to)];
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
};

/** Where each picture stands, and what shows of it: skeletons are no part of that. */
const places = () =>
  app.eval(() => {
    const { App } = window;
    const pictures = App.project.layers.filter(({ type }) => type !== "skeleton");
    const place = pictures.map((layer) => [
      layer.name,
      App.Renderer.worldMatrix(layer, App.state.time).map((value) => Math.round(value * 100) / 100 + 0),
    ]);
    return Object.fromEntries(place) as Record<string, number[]>;
  });

const addLayers = (...layers: [name: string, type: string, x: number, y: number, w: number, h: number][]) =>
  app.eval((all) => {
    const { App } = window;
    App.edit("Dựng nhân vật", () => {
      for (const [name, type, x, y, w, h] of all) {
        const layer = App.Project.addLayer(type, { name, dur: 5 });
        Object.assign(layer, { name, pos: [x, y] });
        if (type === "solid") Object.assign(layer.data, { color: "#6d8ff0", w, h });
        else {
          const pen = layer.rt.canvas!.getContext("2d")!;
          pen.fillStyle = "#f09c6d";
          pen.fillRect(960 - w / 2, 540 - h / 2, w, h);
        }
      }
    });
    for (const { id, type } of App.project.layers) if (type === "drawing") App.emit("layer:pixels", { id });
    App.setSelection([]);
  }, layers);

const create = async (view: string, empty = false) => {
  await app.menu("Nhân vật", "Tạo bộ xương ảo...");
  await app.click(`.skel-views >> text=${view}`);
  if (empty) await app.click(".skel-check input");
  await app.click('.dlg .btn:text-is("Tạo")');
};

test("a character is hung on a skeleton by its names, posed, keyed and drawn on", async () => {
  await addLayers(
    ["tay trái", "solid", 1010, 430, 50, 130],
    ["đầu", "solid", 950, 290, 130, 130],
    ["đùi phải", "solid", 930, 690, 50, 130],
  );
  const before = await places();
  await create("Góc 3/4");
  await app.click(button("Gắn theo tên"));
  expect([await lastToast(), await places()]).toEqual([
    expect.stringContaining("Đã gắn 3 mục theo tên: đùi phải → Đùi phải"),
    before,
  ]);

  await app.keys("Escape");
  const shoulder = await joint("shoulderL");
  await app.drag(await bone("shoulderL", "elbowL"), { dx: 60, dy: -20 });
  expect(await joint("shoulderL")).toEqual(shoulder);
  const raised = await places();
  expect([raised["đầu"], (await steps()).at(-1)]).toEqual([before["đầu"], "Xoay xương: Cánh tay trái"]);
  expect(raised["tay trái"]).not.toEqual(before["tay trái"]);

  const hip = await joint("pelvis");
  await app.drag({ x: hip.x - 15, y: hip.y + 1 }, { dx: 50, dy: 0 });
  const moved = await places();
  const by = Object.keys(moved).map((name) => Math.round(moved[name]![4]! - raised[name]![4]!));
  expect([new Set(by).size, by[0]! > 50]).toEqual([1, true]);

  await app.click(await bone("shoulderL", "elbowL"));
  await app.keys("Shift+K");
  expect(await lastToast()).toContain("3 xương: Cánh tay trái, Cẳng tay trái, Bàn tay trái");
  await seek(1);
  await app.drag(await bone("shoulderL", "elbowL"), { dx: -60, dy: 40 });
  const angles = await app.eval(() => {
    const { App } = window;
    return [0, 0.5, 1].map((t) => App.Anim.value(App.Skeleton!.activeSkel()!, "bone:upperArmL", t) as number);
  });
  expect(angles[1]).toBeCloseTo((angles[0]! + angles[2]!) / 2, 6);
  expect(Math.abs(angles[2]! - angles[0]!)).toBeGreaterThan(20);

  await app.keys("b");
  const count = (await steps()).length;
  await app.drag(await app.at(1300, 300), { dx: 50, dy: 30 });
  const drawn = () => app.eval(() => window.App.project.layers.find(({ type }) => type === "drawing")?.bone?.b);
  expect(await drawn()).toBe("upperArmL");
  while ((await steps()).length > count) await app.keys("Control+z");
  expect([await drawn(), Object.keys(await places()).length]).toEqual([undefined, 3]);

  const same = await app.eval(() => {
    const { App } = window;
    const shots = [true, false].map((visible) => {
      App.Skeleton!.activeSkel()!.visible = visible;
      const canvas = document.createElement("canvas");
      [canvas.width, canvas.height] = [1920, 1080];
      App.Renderer.render(canvas.getContext("2d")!, 1);
      return canvas.toDataURL();
    });
    App.project.layers.find(({ type }) => type === "skeleton")!.visible = true;
    return shots[0] === shots[1];
  });
  expect(same).toBe(true);
});
