import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver } from "./driver";

let user: Driver;
beforeAll(async () => {
  user = await Driver.open();
});
afterAll(() => user.close());

const row = (name: string) => `.tl-row.layer:has(.tl-name:text-is("${name}"))`;
const whip = (name: string) => `${row(name)} .tl-parent .whip`;

/** Returns the name of each layer, followed by the name of its parent. */
const links = () =>
  user.eval(() => {
    const { layers } = window.App.project;
    return layers.map(({ name, parent }) => `${name}<${layers.find(({ id }) => id === parent)?.name ?? ""}`);
  });
const places = () =>
  user.eval(() =>
    window.App.project.layers.map((layer) =>
      window.App.Renderer.worldMatrix(layer, 0).map(Math.round).join(),
    ),
  );

/** Returns the mouse position of a layer's anchor point. */
const anchorOf = (name: string) =>
  user.eval((wanted) => {
    const { project, Renderer, Viewer } = window.App;
    const layer = project.layers.find((one) => one.name === wanted)!;
    const { x, y } = Renderer.anchorWorld(layer, 0);
    const point = Viewer.compToScreen(x, y);
    const stage = Viewer.overlay!.getBoundingClientRect();
    return { x: stage.x + point.x, y: stage.y + point.y };
  }, name);

test("an arm is linked with the pick whip and bends when its hand is dragged", async () => {
  await user.eval(() => {
    const { App } = window;
    const segment = (name: string, x: number) => {
      const layer = App.Project.addLayer("solid", { name });
      Object.assign(layer, { name, pos: [x, 500], anchor: [-90, 0], data: { ...layer.data, w: 200, h: 60 } });
    };
    App.edit("Tay", () => {
      segment("Bắp", 700);
      segment("Cẳng", 880);
      segment("Bàn", 1060);
    });
    App.emit("project:changed", { structure: true });
  });
  const before = await places();
  await user.drag(whip("Cẳng"), `${row("Bắp")} .tl-name`);
  await user.drag(whip("Bàn"), `${row("Cẳng")} .tl-bar`);
  expect([await links(), await places()]).toEqual([["Bàn<Cẳng", "Cẳng<Bắp", "Bắp<"], before]);

  await user.drag(whip("Bắp"), `${row("Bàn")} .tl-name`);
  expect(await user.text()).toContain("sẽ tạo vòng lặp");
  await user.page.keyboard.down("Shift");
  await user.drag(whip("Bàn"), { dx: 300, dy: 200 });
  await user.page.keyboard.up("Shift");
  expect([(await links())[0], (await places())[0]]).toEqual([
    "Bàn<",
    expect.not.stringContaining(before[0]!),
  ]);
  await user.keys("Control+z");
  expect([await links(), await places()]).toEqual([["Bàn<Cẳng", "Cẳng<Bắp", "Bắp<"], before]);

  await user.click(`${row("Bàn")} .tl-name`);
  await user.eval(() => window.App.runCommand("ik.create"));
  await user.eval(() => window.App.setSelection([]));
  const elbow = await anchorOf("Cẳng");
  await user.drag(await anchorOf("Bàn"), { dx: -25, dy: 30 });
  const bent = await anchorOf("Cẳng");
  const [hand, target] = [await anchorOf("Bàn"), await anchorOf("Đích IK - Bàn")];
  expect(Math.hypot(bent.x - elbow.x, bent.y - elbow.y)).toBeGreaterThan(5);
  expect(Math.hypot(hand.x - target.x, hand.y - target.y)).toBeLessThan(0.5);
});
