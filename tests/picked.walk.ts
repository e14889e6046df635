import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ width: 1600, height: 1000, roundTrip: false });
});
afterAll(() => app.close());

/**
 * Creates a project in which something of every kind can be selected: a box with a mask, keyframes and a motion, two
 * shapes on one layer, a doll with a pin, a skeleton, and an unused composition and medium.
 */
beforeEach(async () => {
  await app.eval(async () => {
    const { App } = window;
    App.Project.newProject();
    const canvas = new OffscreenCanvas(300, 300);
    canvas.getContext("2d")!.fillRect(0, 0, 300, 300);
    const blob = await canvas.convertToBlob();
    const files = ["búp bê.png", "thừa.png"].map((name) => new File([blob], name, { type: "image/png" }));
    await App.Media.importFiles(files, { add: false });
    App.edit("Dựng cảnh", () => {
      App.Project.createComp({ name: "Cảnh phụ" });
      const box = App.Project.addLayer("solid", { name: "hộp" });
      Object.assign(box, { pos: [300, 250], expanded: true });
      Object.assign(box.data, { color: "#3366ff", w: 400, h: 400 });
      App.Masks!.addRect(box, -150, -150, 150, 150);
      App.Anim.setKey(box, "opacity", 1, 90);
      App.MotionStrength!.capture({
        name: "Lắc",
        owner: box,
        run() {
          for (const t of [3, 4]) App.MotionStrength!.collect(box, "rot", App.Anim.setKey(box, "rot", t, t));
        },
      });
      const doll = App.Project.addMedia(App.Media.list()[0]!, 0)!;
      Object.assign(doll, { pos: [500, 800] });
      const pin = { id: "p1", n: 1, rest: [0, 0], pos: [0, 0] };
      App.Puppet!.ensure(doll).pins.push(pin as never);
      const shapes = App.Project.addLayer("shape", { name: "hai hình" });
      shapes.pos = [0, 0];
      for (const x of [1400, 1700]) {
        const group = App.Shape!.addGroup(shapes);
        App.Shape!.addPath(shapes, App.Masks!.G.ellipse(x, 300, 80, 80), { group });
      }
    });
    App.Skeleton!.create("front");
    App.Engine.seek(0);
    App.History.clear();
  });
});

const bar = (name: string) => `.tl-bar:has(> .tl-bar-label:text-is("${name}"))`;
const clickAt = async (x: number, y: number) => app.click(await app.at(x, y));

/** Selects something of each kind by the mouse. */
const PICKS = {
  clip: () => app.click(`${bar("hộp")} > .tl-bar-label`),
  picture: async () => {
    await app.keys("v");
    await clickAt(500, 800);
  },
  keyframe: () => app.click(".tl-row.prop .kf"),
  motion: () => app.click(".mblk"),
  property: () => app.click('.tl-row.prop[data-prop="opacity"] .tl-head'),
  vertex: async () => {
    await app.keys("v");
    await PICKS.clip();
    await clickAt(450, 100);
  },
  shape: async () => {
    await app.keys("v");
    await clickAt(1400, 300);
  },
  pin: async () => {
    await app.click(`${bar("búp bê.png")} > .tl-bar-label`);
    await app.keys("Control+p");
    await clickAt(500, 800);
  },
  bone: async () => {
    await app.keys("v");
    const [x, y] = await app.eval(() => {
      const { Skeleton } = window.App;
      const pose = Skeleton!.solve(Skeleton!.activeSkel()!);
      const [a, b] = ["shoulderL", "elbowL"].map((name) => Skeleton!.jointWorld(pose, name)!);
      return [(a![0] + b![0]) / 2, (a![1] + b![1]) / 2] as const;
    });
    await clickAt(x, y);
  },
  medium: () => app.click('.media-item:has-text("thừa.png") .mi-name'),
  composition: () => app.click('.media-item:has-text("Cảnh phụ") .mi-name'),
};
type Kind = keyof typeof PICKS;

/** Counts everything that the project contains. */
const count = () =>
  app.eval(() => {
    const { App } = window;
    const { layers, comps } = App.project;
    const box = layers.find(({ name }) => name.startsWith("hộp"));
    const doll = layers.find(({ name }) => name.startsWith("búp bê"));
    const shapes = layers.find(({ type }) => type === "shape");
    return {
      layers: layers.length,
      keys: box?.keys["opacity"]?.length ?? 0,
      motions: box?.mblk?.length ?? 0,
      vertices: (box?.masks?.[0]?.path.length ?? 0) / 6,
      pins: doll?.puppet?.pins.length ?? 0,
      shapes: shapes ? App.Shape!.groupList(shapes).length : 0,
      skeletons: layers.filter((layer) => App.Skeleton!.isSkeleton(layer)).length,
      comps: comps.size,
      media: App.Media.list().length,
    };
  });

/** Presses a key. If the program then asks whether it may delete something for good, confirms that. */
async function press(key: string): Promise<void> {
  await app.keys(key);
  if (await app.page.locator(".dlg").count()) await app.keys("Enter");
}

type Change = Partial<Awaited<ReturnType<typeof count>>>;

async function changeBy(act: () => Promise<unknown>): Promise<Change> {
  const before = await count();
  await act();
  await app.check();
  const after = await count();
  const changed = Object.entries(after).map(([key, n]) => [key, n - before[key as keyof Change]!] as const);
  return Object.fromEntries(changed.filter(([, by]) => by));
}

const BOX = { layers: -1, keys: -1, motions: -1, vertices: -4 };
const DOLL = { layers: -1, pins: -1 };

/** What the keys Ctrl+D, Ctrl+X and Delete change after something of the kind was picked. */
const EFFECTS: Record<Kind, { "Control+d": Change; "Control+x": Change; Delete: Change }> = {
  clip: { "Control+d": { layers: 1 }, "Control+x": BOX, Delete: BOX },
  picture: { "Control+d": { layers: 1 }, "Control+x": DOLL, Delete: DOLL },
  keyframe: { "Control+d": { keys: 1 }, "Control+x": { keys: -1 }, Delete: { keys: -1 } },
  motion: { "Control+d": {}, "Control+x": {}, Delete: { motions: -1 } },
  property: { "Control+d": {}, "Control+x": {}, Delete: {} },
  vertex: { "Control+d": {}, "Control+x": { vertices: -4 }, Delete: { vertices: -1 } },
  shape: { "Control+d": {}, "Control+x": {}, Delete: { shapes: -1 } },
  pin: { "Control+d": {}, "Control+x": {}, Delete: { pins: -1 } },
  bone: { "Control+d": {}, "Control+x": {}, Delete: {} },
  medium: { "Control+d": {}, "Control+x": {}, Delete: { media: -1 } },
  composition: { "Control+d": {}, "Control+x": {}, Delete: { comps: -1 } },
};
const KINDS = Object.keys(PICKS) as Kind[];

test.each(KINDS)(
  "keys act on a %s that was picked last, and on nothing that was picked before",
  async (kind) => {
    for (const other of KINDS) if (other !== kind) await PICKS[other]();
    for (const [key, effect] of Object.entries(EFFECTS[kind])) {
      await PICKS[kind]();
      const changed = await changeBy(() => press(key));
      expect([key, changed]).toEqual([key, effect]);
      // The deletion of a medium can't be undone, so Delete comes last.
      if (key !== "Delete" && Object.keys(changed).length) await app.keys("Control+z");
    }
  },
);

test.each(["keyframe", "motion", "property", "vertex"] as const)(
  "a click on the selected layer lets go of its %s, on the timeline and in the viewer",
  async (part) => {
    // These clicks avoid the label of the clip, because a second click on the label could count as a double click.
    for (const click of [() => app.click(bar("hộp")), () => clickAt(350, 250)]) {
      await app.keys("v");
      await PICKS[part]();
      await click();
      expect(await changeBy(() => app.keys("Delete"))).toEqual(BOX);
      await app.keys("Control+z");
    }
  },
);

test("dragging the selected clip lets go of its keyframe", async () => {
  await PICKS.keyframe();
  await app.drag(bar("hộp"), { dx: 40, dy: 0 });
  expect(await changeBy(() => app.keys("Delete"))).toEqual(BOX);
});

test("whoever changes the selected layer after a click in a list means the layer again", async () => {
  await PICKS.clip();
  await PICKS.composition();
  const field = (await app.page.locator(".prop-row .scrub").first().boundingBox())!;
  await app.drag({ x: field.x + 5, y: field.y + 5 }, { dx: 30, dy: 0 });
  expect(await changeBy(() => app.keys("Delete"))).toEqual(BOX);
});

test("whoever presses a button after a click on a medium no longer means the medium", async () => {
  await PICKS.clip();
  await PICKS.medium();
  await app.click('.tool-btn[data-tool="select"]');
  expect(await changeBy(() => app.keys("Delete"))).toEqual(BOX);
});

test("whoever works in the panel after a click on a mask's name still means the mask", async () => {
  await PICKS.clip();
  await app.click(".props-panel .path-name");
  await app.click(".props-panel .psec-head");
  expect(await changeBy(() => app.keys("Delete"))).toEqual({ vertices: -4 });
});

test.each([
  ["a brush", "brush", '.bp-card:has-text("Mực của tôi")', ".bp-live"],
  ["a card of the library", "charlib", ".cl-card", ".cl-tabs"],
])(
  "Delete asks about %s that was clicked, also after a press beside it in its panel",
  async (_, panel, card, beside) => {
    await app.eval(async () => {
      const { App } = window;
      App.BrushLib!.saveCurrent("brush", "Mực của tôi");
      await App.CharLib!.saveMedia({ file: App.Media.list()[0]!.file! });
    });
    await PICKS.clip();
    await app.eval((id) => window.App.UI.revealPanel(id), panel);
    await app.click(card);
    await app.click(beside);
    // Only Delete affects the clicked brush or card. Other keys still affect the selected layer.
    await app.keys("Control+c");
    await app.said("Đã sao chép 1 lớp");
    expect(await changeBy(() => app.keys("Delete"))).toEqual({});
    expect(await app.page.locator(".dlg").innerText()).toMatch(
      /Xóa (preset "Mực của tôi"|“búp bê.*” khỏi thư viện)/,
    );
    await app.keys("Escape");
  },
);

test.each([
  ["property", {}],
  ["motion", { motions: -1 }],
] as const)(
  "a %s that was clicked stays selected while found keyframes are deleted",
  async (kind, change) => {
    await PICKS[kind]();
    await app.keys("Alt+]");
    expect(await changeBy(() => app.keys("Delete"))).toEqual({ keys: -1 });
    expect(await changeBy(() => app.keys("Delete"))).toEqual(change);
  },
);

test("the row of a keyframe that was clicked stays selected when the keyframe is deleted, and not the whole clip", async () => {
  await PICKS.property();
  await PICKS.keyframe();
  expect(await changeBy(() => app.keys("Delete"))).toEqual({ keys: -1 });
  expect(await changeBy(() => app.keys("Delete"))).toEqual({});
});

test("keys act on keyframes that were just pasted, and on a drawing that was just made", async () => {
  await PICKS.keyframe();
  await app.keys("Control+c");
  await PICKS.vertex();
  expect(await changeBy(() => app.keys("Control+v"))).toEqual({ keys: 1 });
  expect(await changeBy(() => app.keys("Delete"))).toEqual({ keys: -1 });
  await PICKS.bone();
  await app.keys("b");
  await app.drag(await app.at(1300, 800), { dx: 50, dy: 30 });
  await app.keys("v");
  expect(await changeBy(() => app.keys("Delete"))).toEqual({ layers: -1 });
});

test("keys act on a figure that was picked by its hips, although a new copy of a clip is selected", async () => {
  await PICKS.clip();
  await app.keys("Control+d", "v");
  const [x, y] = await app.eval(() => {
    const { Skeleton } = window.App;
    return Skeleton!.jointWorld(Skeleton!.solve(Skeleton!.activeSkel()!), "pelvis")!;
  });
  await clickAt(x, y);
  expect(await changeBy(() => app.keys("Delete"))).toEqual({});
});

test("whoever types a name while files are imported can go on typing", async () => {
  await PICKS.clip();
  await app.keys("Enter");
  await app.eval(async () => {
    const { App } = window;
    const file = App.Media.list()[0]!.file!;
    await App.importFiles([new File([file], "mới.png", { type: "image/png" })], { add: true });
  });
  await app.type("Hòm");
  await app.keys("Backspace", "Enter");
  const names = () => app.eval(() => window.App.project.layers.map(({ name }) => name));
  expect(await names()).toEqual(expect.arrayContaining(["mới.png", "Hò"]));
  expect(await app.eval(() => window.App.getSelectedLayers().map(({ name }) => name))).toEqual(["Hò"]);
});

test("menus delete what they name", async () => {
  await PICKS.keyframe();
  await app.click(`${bar("hộp")} > .tl-bar-label`, { button: "right" });
  expect(await changeBy(() => app.page.getByText("Xóa", { exact: true }).click())).toEqual(BOX);
  await app.keys("Control+z");
  await PICKS.vertex();
  await app.click(".tl-row.prop .kf", { button: "right" });
  expect(await changeBy(() => app.page.getByText("Xóa keyframe đã chọn").click())).toEqual({ keys: -1 });
});

test("with a bone selected, Delete takes its skeleton, but only if that is selected", async () => {
  await app.click(`${bar("Bộ xương")} > .tl-bar-label`);
  await PICKS.bone();
  expect(await changeBy(() => app.keys("Delete"))).toEqual({ layers: -1, skeletons: -1 });
});

test("clips that are added to the selection after a bone was picked are what keys act on", async () => {
  await app.click(`${bar("Bộ xương")} > .tl-bar-label`);
  await PICKS.bone();
  await app.page.keyboard.down("Control");
  await app.click(`${bar("búp bê.png")} > .tl-bar-label`);
  await app.page.keyboard.up("Control");
  expect(await app.eval(() => window.App.Skeleton!.sel.bones.length)).toBe(1);
  expect(await changeBy(() => app.keys("Delete"))).toEqual({ layers: -2, skeletons: -1, pins: -1 });
});

test("a clip that is imported during a drag has an undo step of its own", async () => {
  const { mouse } = app.page;
  const { x, y } = await app.at(500, 800);
  await mouse.move(x, y);
  await mouse.down();
  await mouse.move(x + 50, y, { steps: 4 });
  await app.eval(() => {
    const { App } = window;
    const file = App.Media.list()[0]!.file!;
    void App.importFiles([new File([file], "mới.png", { type: "image/png" })], { add: true });
  });
  await expect.poll(() => app.eval(() => window.App.Media.list().length)).toBe(3);
  await mouse.up();
  await expect.poll(() => app.steps()).toEqual(["Di chuyển lớp", "Thêm mới.png"]);
});

test("whoever picks a drawing after a bone draws on the drawing", async () => {
  const strokes = () =>
    app.eval(() => {
      const drawings = window.App.project.layers.filter(({ type }) => type === "drawing");
      return drawings.map(({ name, bone }) => [name, bone?.b]);
    });
  await app.eval(() => {
    const { App } = window;
    const paper = App.edit("Tờ giấy", () => App.Project.addLayer("drawing", { name: "giấy" }));
    App.edit("Gắn", () => App.Skeleton!.attachRigid(paper, App.Skeleton!.activeSkel()!, "head"));
  });
  await PICKS.bone();
  await app.click(`${bar("giấy")} > .tl-bar-label`);
  await app.keys("b");
  await app.drag(await app.at(1300, 800), { dx: 50, dy: 30 });
  expect(await strokes()).toEqual([["giấy", "head"]]);
});

test("a click on a text selects it, although it covers the selected shape", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Chữ", () => {
      const text = App.Project.addLayer("text", { name: "chữ", index: 0 });
      Object.assign(text.data, { text: "MMM" });
      text.pos = [1400, 300];
    });
    App.setSelection([]);
  });
  await app.keys("v");
  await clickAt(1700, 300);
  const selected = () => app.eval(() => window.App.getSelectedLayers().map(({ name }) => name));
  expect(await selected()).toEqual(["hai hình"]);
  const onText = await app.eval(() => {
    const { App } = window;
    for (let x = 1340; x < 1460; x++)
      for (let y = 260; y < 340; y += 4)
        if (App.Renderer.hitTest(x, y, 0)?.name === "chữ") return [x, y] as const;
    return null;
  });
  await clickAt(...onText!);
  expect(await selected()).toEqual(["chữ"]);
});
