import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

type Matrix = number[];

let app: Driver;

beforeAll(async () => {
  app = await Driver.open();
});
afterAll(() => app.close());

/** Creates an arm and a hand that hangs on it, and a third layer that stays alone. */
beforeEach(async () => {
  await app.eval(() => {
    const { App } = window;
    App.Project.newProject();
    App.edit("Cánh tay", () => {
      const add = (name: string, pos: [number, number], size: number) => {
        const layer = App.Project.addLayer("solid", { name, dur: 10 });
        Object.assign(layer.data, { w: size, h: size });
        return Object.assign(layer, { pos });
      };
      add("riêng", [1500, 300], 100);
      const arm = add("tay", [700, 500], 300);
      Object.assign(arm, { scale: [80, 80], rotation: 10 });
      const hand = add("bàn tay", [900, 650], 200);
      App.Project.setParent(hand, arm);
    });
    App.setSelection([]);
  });
  await app.keys("v");
});

/** Returns the transforms from the arm and the hand to the frame. */
const places = (): Promise<[arm: Matrix, hand: Matrix]> =>
  app.eval(() => {
    const { App } = window;
    const named = (name: string) => App.project.layers.find((layer) => layer.name === name)!;
    const place = (name: string) => App.Renderer.worldMatrix(named(name), App.state.time);
    return [place("tay"), place("bàn tay")];
  });

const select = (names: readonly string[]) =>
  app.eval((all) => {
    const { App } = window;
    App.setSelection(all.map((name) => App.project.layers.find((layer) => layer.name === name)!.id));
  }, names);

const run = (id: string) => () => app.eval((command) => void window.App.runCommand(command), id);

/** Drags a number field of the properties panel. */
async function scrub(label: string, dx: number): Promise<void> {
  const row = app.page.locator(".prop-row", { has: app.page.getByText(label, { exact: true }) });
  const box = (await row.locator(".scrub").first().boundingBox())!;
  await app.drag({ x: box.x + 5, y: box.y + box.height / 2 }, { dx, dy: 0 });
}

async function type(label: string, text: string): Promise<void> {
  const row = app.page.locator(".prop-row", { has: app.page.getByText(label, { exact: true }) });
  await row.locator(".scrub").first().click();
  await app.type(text);
  await app.keys("Enter");
}

async function pasteFromOther(): Promise<void> {
  const chosen = await app.eval(() => [...window.App.state.selection]);
  await app.eval(() => {
    const other = window.App.project.layers.find(({ name }) => name === "riêng")!;
    Object.assign(other, { scale: [60, 60], rotation: 45 });
    window.App.setSelection([other.id]);
    window.App.runCommand("attrs.copy");
  });
  await app.eval((ids) => window.App.setSelection(ids), chosen);
  await app.eval(() => void window.App.runCommand("attrs.paste"));
}

async function pull(from: readonly [number, number], dx: number, dy: number): Promise<void> {
  await app.drag(await app.at(...from), { dx, dy });
}

/** Drags a corner of the arm or the hand outwards. */
async function pullCorner(name: string): Promise<void> {
  const corner = await app.eval((one) => {
    const { App } = window;
    const layer = App.project.layers.find((layer) => layer.name === one)!;
    const { x, y } = App.Renderer.corners(layer, App.state.time)[2]!;
    return [x, y] as const;
  }, name);
  await pull(corner, 30, 30);
}

async function record(): Promise<void> {
  await app.keys("Control+Shift+m");
  const from = await app.at(900, 650);
  await app.page.mouse.move(from.x, from.y);
  await app.page.mouse.down();
  for (let i = 1; i <= 12; i++) {
    await app.page.mouse.move(from.x + 4 * i, from.y);
    await app.page.waitForTimeout(50);
  }
  await app.page.mouse.up();
  await app.said("Đã ghi");
  await app.keys("Control+Shift+m");
}

const orders = [
  ["tay", "bàn tay"],
  ["bàn tay", "tay"],
] as const;

/** Each of these changes the place of all selected layers. */
const moves: [name: string, move: () => Promise<unknown>][] = [
  ["a drag", () => pull([900, 650], 60, 20)],
  ["a corner of the arm", () => pullCorner("tay")],
  ["a corner of the hand", () => pullCorner("bàn tay")],
  [
    "the rotate tool",
    async () => {
      await app.keys("w");
      await pull([1100, 500], 0, 60);
    },
  ],
  ["flipping", run("layer.flipH")],
  ["the position's number", () => scrub("Vị trí", 50)],
  ["the scale's number", () => scrub("Tỉ lệ", 20)],
  ["a typed rotation", () => type("Xoay", "40")],
  ["pasted attributes", pasteFromOther],
  ["a recorded movement", record],
];

test.each(moves.flatMap(([name, move]) => orders.map((order) => [name, order, move] as const)))(
  "%s changes a hand once when %j are selected, and one undo takes it back",
  async (_, order, move) => {
    await select(order);
    const before = await places();
    const steps = (await app.steps()).length;
    await move();
    const after = await places();
    const { relative, changed } = await app.eval(
      ([[arm0, hand0], [arm1, hand1]]) => {
        const { mulMat, invMat } = window.App.Renderer;
        const seen = (arm: number[], hand: number[]) => mulMat(invMat(arm as never), hand as never);
        return {
          relative: [seen(arm0!, hand0!), seen(arm1!, hand1!)],
          changed: Math.max(...arm0!.map((value, i) => Math.abs(value - arm1![i]!))),
        };
      },
      [before, after] as const,
    );
    expect(changed).toBeGreaterThan(0.01);
    // The hand has kept its place on the arm, so it has changed exactly as the arm did.
    for (const [i, value] of relative[0]!.entries()) expect(relative[1]![i]).toBeCloseTo(value, 3);
    expect(await app.steps()).toHaveLength(steps + 1);
    await app.keys("Control+z");
    expect(await places()).toEqual(before);
    expect(await app.steps()).toHaveLength(steps);
  },
);

test.each(["layer.fit", "layer.fill", "layer.center"])(
  "%s gives the same result, whichever of two layers was selected first",
  async (command) => {
    const results = [];
    for (const order of orders) {
      await select(order);
      await run(command)();
      results.push(await places());
      await app.keys("Control+z");
    }
    expect(results[1]).toEqual(results[0]);
  },
);

test.each([
  ["still", []],
  ["animated", [0, 8]],
])("the rotate tool turns all selected pieces of a cut clip that is %s", async (_, keys) => {
  await app.eval((times) => {
    const { App } = window;
    const named = (name: string) => App.project.layers.find((layer) => layer.name === name)!;
    App.edit("Chia", () => {
      for (const t of times) App.Anim.setKey(named("tay"), "rotation", t, 10 + 3 * t);
      App.Project.split(named("tay"), 5);
    });
    App.Engine.seek(2);
    App.setSelection(App.project.layers.map(({ id }) => id));
  }, keys);
  const rotations = () =>
    app.eval(() => {
      const { Anim, project } = window.App;
      const atCut = project.layers.map((one) => [
        `${one.name} ${one.start}`,
        Anim.valueRaw(one, "rotation", 5),
      ]);
      return Object.fromEntries(atCut) as Record<string, number>;
    });
  const before = await rotations();
  await app.keys("w");
  await pull([1100, 500], 0, 60);
  const after = await rotations();
  const turned = after["tay 0"]!;
  expect(turned).toBeGreaterThan(before["tay 0"]! + 2);
  expect(after["tay 5"]).toBe(turned);
});

test("the rotate tool leaves a piece of a cut clip alone that has got an animation of its own", async () => {
  const later = () =>
    app.eval(() => window.App.project.layers.find(({ name, start }) => name === "tay" && start === 5)!.keys);
  await app.eval(() => {
    const { App } = window;
    const pieces = () => App.project.layers.filter(({ name }) => name === "tay");
    App.edit("Chia", () => App.Project.split(pieces()[0]!, 5));
    App.edit("Hoạt hình", () => {
      const piece = pieces().find(({ start }) => start === 5)!;
      for (const t of [6, 8]) App.Anim.setKey(piece, "rotation", t, 10 * t);
    });
    App.Engine.seek(2);
    App.setSelection(App.project.layers.map(({ id }) => id));
  });
  const before = [await later(), await places()];
  await app.keys("w");
  await pull([1100, 500], 0, 60);
  expect(await places()).not.toEqual(before[1]);
  expect(await later()).toEqual(before[0]);
});

const drags = moves.slice(0, 4);
test.each(drags)("%s also changes a selected clip that is shown later", async (_, move) => {
  const later = () =>
    app.eval(() => {
      const { App } = window;
      const layer = App.project.layers.find(({ name }) => name === "riêng")!;
      return ["pos", "scale", "rotation"].map((prop) => App.Anim.value(layer, prop, 6));
    });
  await app.eval(() => {
    const { App } = window;
    const layer = App.project.layers.find(({ name }) => name === "riêng")!;
    App.edit("Dời", () => Object.assign(layer, { start: 5, dur: 5 }));
    App.state.autoKey = true;
  });
  await select(["bàn tay", "tay", "riêng"]);
  const before = await later();
  await move();
  await app.eval(() => {
    window.App.state.autoKey = false;
  });
  expect(await later()).not.toEqual(before);
});

test.each(drags)("%s leaves the animation of a selected clip alone that isn't shown", async (_, move) => {
  const animation = () =>
    app.eval(() => window.App.project.layers.find(({ name }) => name === "riêng")!.keys);
  await app.eval(() => {
    const { App } = window;
    App.edit("Hoạt hình", () => {
      const later = App.project.layers.find(({ name }) => name === "riêng")!;
      Object.assign(later, { start: 5, dur: 5 });
      for (const t of [6, 8]) {
        App.Anim.setKey(later, "pos", t, [100, 50 * t]);
        App.Anim.setKey(later, "scale", t, [50, 10 * t]);
        App.Anim.setKey(later, "rotation", t, 10 * t);
      }
    });
    App.Engine.seek(2);
  });
  await select(["bàn tay", "tay", "riêng"]);
  const before = [await places(), await animation()];
  await move();
  expect(await places()).not.toEqual(before[0]);
  expect(await animation()).toEqual(before[1]);
});
