/*
 * Drives the app built in dist/web through clicks, keys and strokes, then reads pixels and the
 * page's `window.App` to see what came of them. The tests share one `app`, one project and one
 * profile folder, and later tests find layers by the names that earlier ones typed, so they must
 * run in order and none can run alone. Positions are composition coordinates, which `app.at` turns
 * into mouse positions. `start` runs a second time after the program is killed, so the last test
 * exports the film that was loaded again from the profile.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { serve } from "../scripts/lib/serve.mjs";
import { Driver, media } from "./driver";
import { difference, filmDifferences, smallPicture as lookAt, MAX_INVISIBLE_DIFFERENCE } from "./film";

/**
 * Makes an animated film from nothing in one session, with mouse, keys and pen, to check that the features work
 * together. Each test continues where the last one ended.
 */
let served: Awaited<ReturnType<typeof serve>>;
let folder: string;
let app: Driver;

type Pair = readonly [x: number, y: number];

/**
 * The profile path is the same on every call, so the second start finds the project that the first
 * session saved.
 */
const start = () =>
  Driver.open({
    profile: join(folder, "profile"),
    url: served.url,
    home: true,
    roundTrip: false,
    width: 1440,
    height: 900,
  });

// The order matters: `start` reads both `served.url` and `folder`, so the program is opened last.
beforeAll(async () => {
  served = await serve(join(dirname(fileURLToPath(import.meta.url)), "../dist/web"));
  folder = await mkdtemp(join(tmpdir(), "kivrel-film-"));
  app = await start();
});

// The optional calls cover a setup that stopped before the server or the program existed. The
// program closes before its profile folder is deleted, and the deletion is retried while files are
// still held.
afterAll(async () => {
  await app?.close();
  served?.server.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const item = (name: string) => `.media-item:has-text("${name}")`;
const row = (name: string) => `.tl-row.layer:has(.tl-name:text-is("${name}"))`;
const whip = (name: string) => `${row(name)} .tl-parent .whip`;
const select = (name: string) => app.click(`${row(name)} .tl-name`);
const button = (name: string) => app.click(`.btn:text-is("${name}")`);
const colour = (hex: string) => app.click(`.palette .swatch[title^="${hex}"]`);
/**
 * Each position is converted just before its click, so a view that moved after the previous click
 * does no harm.
 */
const press = async (...places: Pair[]) => {
  for (const place of places) await app.click(await app.at(...place));
};
const drag = async (from: Pair, to: Pair) => app.drag(await app.at(...from), await app.at(...to));

/**
 * The exact match keeps a label from also finding rows whose longer label contains it. Control+A
 * makes the typed number replace the old one, and Enter commits it.
 */
async function field(label: string, value: number): Promise<void> {
  const line = app.page.locator(".prop-row", { has: app.page.getByText(label, { exact: true }) });
  await line.locator(".scrub").first().click();
  await app.page.keyboard.press("Control+A");
  await app.type(String(value));
  await app.keys("Enter");
}

/**
 * Acts on whatever layer is selected, with no check of which one that is. Call it right after the
 * step that creates or selects the layer.
 */
async function rename(name: string): Promise<void> {
  await app.page.keyboard.press("Enter");
  await app.page.keyboard.press("Control+A");
  await app.type(name);
  await app.keys("Enter");
}

/**
 * Moves the playhead by a real click on the timeline, 10 pixels below the top of its scroll area.
 * The time must therefore be in view, and the timeline must already know its scale.
 */
async function seek(time: number): Promise<void> {
  const x = await app.eval((t) => window.App.Timeline!.timeToClientX(t), time);
  const { y } = (await app.page.locator(".tl-scroll").boundingBox())!;
  await app.click({ x, y: y + 10 });
}

/** Adds a drawing layer with one stroke in the given colour. */
async function paint(name: string, hex: string, ...points: Pair[]): Promise<void> {
  // The colour and the brush are set before the stroke. The new layer stays selected, which is
  // what lets `rename` name it at the end.
  await colour(hex);
  await app.keys("Alt+n", "b");
  await app.stroke(...points);
  await app.keys("v");
  await rename(name);
}

/** Clicks the clip that lies at the given time, in seconds, in the first row of the timeline. */
async function pressClip(time: number): Promise<void> {
  const x = await app.eval((t) => window.App.Timeline!.timeToClientX(t), time);
  const { y } = (await app.page.locator(".tl-bar").first().boundingBox())!;
  await app.click({ x, y: y + 14 });
}

async function layerMenu(name: string, group: string, entry: string): Promise<void> {
  await app.click(`${row(name)} .tl-name`, { button: "right" });
  await app.page.locator(".menu-popup").getByText(group, { exact: true }).hover();
  await app.click(`.menu-popup >> text=${entry}`);
}

/**
 * A row sent down later ends up below those sent before it, so the order of the calls is the final
 * order from top to bottom.
 */
const toBottom = (name: string) => layerMenu(name, "Thứ tự", "Đưa hàng xuống dưới cùng");

async function fill(hex: string): Promise<void> {
  await app.click('.shape-swatch[data-part="fill"]');
  await app.click(`.shape-colors .swatch[title="${hex}"]`);
}

/**
 * Lists the layers from the top row down, a child as "child < parent". An unknown parent id gives
 * an empty name, so a broken link shows up in the comparison.
 */
const layers = () =>
  app.eval(() => {
    const { layers } = window.App.project;
    const nameOf = (id?: string | null) => layers.find((layer) => layer.id === id)?.name ?? "";
    return layers.map(({ name, parent }) => (parent ? `${name} < ${nameOf(parent)}` : name));
  });

/** Returns the position of the selected layer's anchor point in the composition. */
const anchor = () =>
  app.eval(() => {
    const { App } = window;
    const { x, y } = App.Renderer.anchorWorld(App.getSelectedLayer()!, App.state.time);
    return [x, y] as const;
  });

/** Returns a small copy of the viewer's picture. Its pixels are averages, so video encoding hardly changes them. */
const look = () => lookAt(app);

const BLACK = "#000000";
const HOUSE = "#ff8c1a";
const SKIN = "#f5d6b4";
const SHIRT = "#ff9500";
const SHOES = "#8e8e93";

test("a figure is painted part by part, filled, shaded inside its outline and smudged", async () => {
  await app.click(".pm-new");
  await app.page.waitForFunction(() => !window.App.Projects.homeOpen());
  // This dialog sets the composition to 640 by 360, and the coordinates in all later tests are
  // chosen for that size.
  await app.keys("Control+k");
  await field("Rộng (px)", 640);
  await field("Cao (px)", 360);
  await app.click(".dlg .btn.primary");

  await paint("đùi phải", "#0a84ff", [187, 212], [186, 235], [186, 252]);
  await paint("cẳng chân phải", SHOES, [186, 256], [185, 280], [184, 299], [176, 303]);
  await paint("đùi trái", "#0a84ff", [209, 212], [210, 235], [210, 252]);
  await paint("cẳng chân trái", SHOES, [210, 256], [211, 280], [212, 299], [220, 303]);
  await paint("bắp tay phải", SHIRT, [178, 140], [175, 155], [173, 168]);
  await paint("cẳng tay phải", SKIN, [173, 172], [171, 185], [169, 196]);
  await paint("bàn tay phải", SKIN, [168, 202], [167, 206], [167, 210]);
  await paint("thân", "#ff3b30", [208, 140], [206, 206], [190, 206], [188, 140], [198, 140], [198, 206]);
  // The head's last point repeats its first, (182, 102). The closed outline is what keeps the fill
  // below inside the head.
  await paint("đầu", SKIN, [182, 102], [188, 90], [206, 89], [214, 102], [208, 120], [188, 121], [182, 102]);
  await paint("bắp tay trái", SHIRT, [218, 140], [221, 155], [223, 168]);
  await paint("cẳng tay trái", SKIN, [223, 172], [225, 185], [227, 200]);

  await select("đầu");
  // The stroke drew only an outline, so the middle of the head still shows the black background.
  // This makes sure that the later skin colour comes from the fill.
  expect(await app.colours([198, 105])).toEqual(["#000000"]);
  await colour(SKIN);
  await app.keys("Shift+g");
  await press([198, 105]);
  expect(await app.colours([198, 105])).toEqual([SKIN]);
  await select("thân");
  // The slash key locks painting to the pixels the layer already has. The stroke crosses both
  // sampled points, but (198, 170) lies on the torso and turns pink, while (275, 198) lies beside
  // it and stays black. The second slash at the end of the test unlocks the layer again.
  await app.keys("/", "b");
  await colour("#ff2d92");
  await app.stroke([160, 150], [198, 170], [280, 200]);
  expect(await app.colours([198, 170], [275, 198])).toEqual(["#ff2d92", "#000000"]);
  await app.click('[title="Hòa màu"]');
  await app.stroke([190, 150], [198, 165], [204, 180]);
  await app.keys("/", "v", "Escape");
});

test("it hangs on a skeleton by the names of its parts; one arm reaches for a target, the cape bends", async () => {
  await app.menu("Nhân vật", "Tạo bộ xương ảo...");
  await app.click('.dlg .btn:text-is("Tạo")');
  // The skeleton appears in the middle of the picture, at x 320. It is moved onto the hips of the
  // figure, painted around x 198, before the parts are attached.
  await drag([320, 191], [198, 202]);
  await button("Gắn theo tên");
  // Eleven is the number of parts painted in the first test, so every name was recognised.
  await app.said("Đã gắn 11 mục theo tên");
  await app.keys("Escape", "Escape");
  await app.click(`${row("Bộ xương")} [title^="Ẩn/hiện CẢ HÀNG"]`);

  await app.drag(whip("cẳng tay trái"), `${row("bắp tay trái")} .tl-name`);
  await app.drag(whip("cẳng tay phải"), `${row("bắp tay phải")} .tl-name`);
  await app.drag(whip("bàn tay phải"), `${row("cẳng tay phải")} .tl-name`);
  // The filter keeps the order of the rows, newest layer first, so the forearm painted last leads
  // the list. The chain from hand to forearm to upper arm must stand before the two-bone IK is
  // made from the hand.
  expect((await layers()).filter((name) => name.includes("<"))).toEqual([
    "cẳng tay trái < bắp tay trái",
    "bàn tay phải < cẳng tay phải",
    "cẳng tay phải < bắp tay phải",
  ]);
  await layerMenu("bàn tay phải", "Rigging & khẩu hình", "Tạo IK 2 khúc");
  await app.said("Đã tạo IK");
  await app.keys("Escape");
  await select("Đích IK - bàn tay phải");
  await drag(await anchor(), [140, 160]);
  // The hand was painted around (168, 206). Skin at the target and black at the old place show
  // that the arm followed and left no copy behind.
  expect(await app.colours([140, 164], [168, 206])).toEqual([SKIN, BLACK]);
  await app.keys("Escape");

  await paint("áo choàng", "#5e5ce6", [186, 142], [176, 170], [168, 225], [176, 225], [180, 190], [188, 150]);
  await app.keys("Control+p");
  for (const pin of [
    [188, 142],
    [180, 185],
    [176, 222],
  ] as const) {
    await press(pin);
  }
  await drag([176, 222], [150, 214]);
  // The painted cape reaches no further left than about x 168, so colour at x 146 can only come
  // from the pin dragged to x 150.
  expect(await app.colours([146, 214])).not.toEqual([BLACK]);
  await app.keys("v", "Escape");
  await app.drag(whip("áo choàng"), `${row("thân")} .tl-name`);
});

test("one hand waves; the other waves back, from the last movement to the first", async () => {
  await seek(0);
  await select("cẳng tay trái");
  await app.keys("Alt+r");
  for (const [time, angle] of [
    [0.5, -130],
    [1, -70],
    [1.5, -110],
    [2, 0],
  ] as const) {
    // The playhead moves first because the typed angle becomes a key at the current time. Alt+r
    // has already set the key at 0.
    await seek(time);
    await field("Xoay", angle);
  }
  await app.keys("r");
  const [from, to] = await app.eval(() => [0, 2].map((t) => window.App.Timeline!.timeToClientX(t)));
  const lane = (await app.page.locator(".tl-row.prop .tl-track").first().boundingBox())!;
  // The box starts 20 pixels to the right of the key at 2 seconds, so that the drag selects keys
  // and does not move one. It ends at the key at 0 and takes in all five.
  await app.drag({ x: to! + 20, y: lane.y + lane.height - 2 }, { x: from!, y: lane.y + 3 });
  await app.keys("Control+Alt+r", "Control+c");
  await seek(0);
  await select("bàn tay phải");
  await app.keys("Control+v");
  // Reversing turns each time t into 2 - t: the -130 set at 0.5 now stands at 1.5, and the -110
  // from 1.5 at 0.5. The paste starts at the playhead, hence the seek to 0 before it.
  expect(
    await app.eval(() => window.App.getSelectedLayer()!.keys.rotation!.map(({ t, v }) => [t, v])),
  ).toEqual([
    [0, 0],
    [0.5, -110],
    [1, -70],
    [1.5, -130],
    [2, 0],
  ]);
});

test("nested and used twice, it stands in a street of shapes, where a film plays behind a window", async () => {
  await app.keys("Control+a", "Control+Shift+c");
  await app.type("nhân vật");
  await app.keys("Enter", "Control+d");
  await rename("người bạn");
  await app.keys("Alt+Shift+h");
  // The copy was mirrored just before and now moves by (-40, -10). The next test relies on both
  // when it looks for the copy's eye.
  await drag([300, 200], [260, 190]);

  await app.keys("Escape", "q");
  await fill("#4f8cff");
  await app.click('label.shape-part:has-text("Viền")');
  // The rectangle reaches 10 pixels beyond the picture on the left, right and bottom, so no gap
  // shows at the edges of the street.
  await drag([-10, 300], [650, 370]);
  await rename("đường phố");
  await app.keys("Escape");
  await fill("#ff8c1a");
  await drag([60, 40], [330, 300]);
  await rename("nhà");
  await app.click('[data-mode="mask"]');
  // In mask mode the drag adds a mask to the selected house instead of a new shape, and "subtract"
  // turns it into a hole. The mode goes back to "auto" so that the next rectangle is a layer
  // again.
  await drag([250, 80], [310, 150]);
  await app.page.locator(".prop-card.active select").selectOption("subtract");
  await app.click('[data-mode="auto"]');
  await app.keys("v");
  await toBottom("đường phố");
  await toBottom("nhà");

  await app.drop(".viewer-stage", media("clip.mp4"));
  await app.page.locator(row("clip.mp4")).waitFor();
  await toBottom("clip.mp4");
  await app.keys("F2", "Shift+q");
  await fill("#ffffff");
  // The pane is 2 pixels larger than the hole on every side, so the edge of the window is the edge
  // of the house. It is sent down after the film and so lies directly below it.
  await drag([248, 78], [312, 152]);
  await rename("ô cửa");
  await app.keys("v");
  await toBottom("ô cửa");
  await select("clip.mp4");
  await app.keys("Control+Alt+g");
  expect(await layers()).toEqual(["người bạn", "nhân vật", "đường phố", "nhà", "clip.mp4", "ô cửa"]);
  // The point (252, 82) lies on the white pane but reads black, so the pane itself does not show.
  // The next check looks at (280, 115), the exact middle of the hole, where the film must be
  // visible.
  expect(await app.colours([100, 60], [400, 330], [252, 82])).toEqual([HOUSE, "#4f8cff", BLACK]);
  expect(await app.colours([280, 115])).not.toEqual([BLACK]);
});

test("the figure is painted in place; both of them change, and undo stays where the hand is", async () => {
  await app.click(`${row("nhân vật")} .tl-ipx`);
  await select("đầu");
  await colour("#000000");
  await app.keys("b");
  await app.stroke([191, 100], [191, 103]);
  await app.stroke([206, 100], [206, 103]);
  // Samples the second eye of the figure, the first eye of the mirrored copy and the house. The
  // first eye was painted at x 191, so the copy shows it at 640 - 191 - 40 = 409, and at y 102 -
  // 10 = 92.
  const eyes = () => app.colours([206, 102], [409, 92], [100, 60]);
  expect(await eyes()).toEqual([BLACK, BLACK, HOUSE]);
  await app.keys("Control+z");
  // Undo removes just the second stroke. The copy's sampled eye belongs to the first one and stays
  // black, and the house stays in view because the editing still takes place inside the street.
  expect(await eyes()).toEqual([SKIN, BLACK, HOUSE]);
  expect(await app.eval(() => window.App.project.comp.name)).toBe("nhân vật");
  // The second eye is brought back before the nested composition is left, so the film keeps both.
  await app.keys("Control+y", "v");
  await app.click(`${row("nhân vật")} .tl-ipx`);
});

test("evening falls, a flag cut from a photo waves, the title shakes, and a hand draws the moon", async () => {
  await app.drop(".viewer-stage", media("picture.png"));
  await app.page.locator(row("picture.png")).waitFor();
  await app.keys("Alt+w");
  await press([320, 180]);
  await app.keys("Control+Shift+j", "v");
  await rename("lá cờ");
  await select("picture.png");
  await app.keys("Delete");
  await select("lá cờ");
  // The corner moves from (240, 120) to (48, 24) as seen from the centre (320, 180), which shrinks
  // the flag to a fifth. The centre stays put, so the next drag can grab the flag there.
  await drag([560, 300], [368, 204]);
  await drag([320, 180], [570, 60]);
  await button("Lượn sóng");
  await app.keys("Escape");

  await app.menu("Lớp", "Mới", 'Lớp điều chỉnh (Adjustment Layer — trước đây "Lớp chỉnh màu")');
  await field("Nhiệt độ màu", -40);
  await field("Độ sáng", -15);
  // The adjustment layer changes what lies below it, so from here on the house no longer has its
  // palette colour.
  expect(await app.colours([100, 60])).not.toEqual([HOUSE]);

  await app.keys("Escape", "Control+Alt+t");
  await colour("#ffffff");
  await press([320, 40]);
  await app.page.keyboard.press("Control+A");
  await app.type("Đêm phố");
  await app.keys("Escape", "v");
  await button("Rung lắc nhấn mạnh");
  await app.keys("Escape");

  const moon = [450, 60] as const;
  await paint("mặt trăng", "#ffcc00", moon, [470, 48], [492, 60], [488, 84], [466, 92], [450, 80], moon);
  await app.click('.wb-tile:has-text("Nét → tô màu")');
  // The sampled point lies on the moon's outline and was just painted. Black means that at this
  // time the hand has not drawn it yet.
  expect(await app.colours(moon)).toEqual([BLACK]);
});

test("clips are cut to the song: slow, backwards, frozen, and what follows moves up", async () => {
  await app.keys("Escape");
  // Files dropped on the project panel become items, not layers. Each gets its row later, at the
  // playhead, when its add button is clicked.
  await app.drop('.panel-body[data-panel="project"]', media("silent.mp4"), media("song.mp3"));
  await app.page.locator(item("song.mp3")).waitFor();
  await seek(0);
  await app.click(`${item("song.mp3")} .mi-add`);
  await app.click(`${row("song.mp3")} .tl-wavexb`);
  await app.keys("Shift+N");
  await seek(3);
  await app.click(`${item("silent.mp4")} .mi-add`);
  await app.keys("Control+r");
  await app.click('.dlg .btn:text-is("0.5x")');
  await app.click('.dlg input[type="checkbox"]');
  await button("Áp dụng");
  await seek(4);
  await app.keys("Control+Shift+d");
  await pressClip(3.5);
  await app.keys("Delete");
  // The same place is clicked twice on purpose. Deleting the piece before the cut moves the rest
  // up from 4 to 3, so the second click hits what followed.
  await pressClip(3.5);
  await app.keys("Shift+f");
  await seek(5);
  await app.keys("]");
  // The clips leave no gap: 3 + 1 = 4 and 4 + 1 = 5. The frozen piece is cut off at the playhead,
  // and the last one moves up to meet it.
  expect(
    await app.eval(() => {
      const { layers } = window.App.project;
      return layers.filter(({ name }) => name.startsWith("silent")).map(({ start, dur }) => [start, dur]);
    }),
  ).toEqual([
    [3, 1],
    [4, 1],
    [5, 2],
  ]);
});

test("everything is undone to the empty project and done again, each state as it was", async () => {
  const state = () => app.eval(() => window.App.Project.snapshot().str);
  await seek(1);
  const [steps, picture] = [await app.eval(() => window.App.History.undoStack.length), await look()];
  // `states[i]` is the project after i undos, so the list holds one more entry than there are
  // steps. With three steps, the way back compares entries 3, 2 and 1 before each redo, and entry
  // 0 after the last.
  const states = [await state()];
  for (let i = 0; i < steps; i++) {
    await app.page.keyboard.press("Control+z");
    states.push(await state());
  }
  // An empty project also shows that the history kept every step from the very first one.
  expect(await layers()).toEqual([]);
  for (let i = steps; i > 0; i--) {
    expect(await state()).toBe(states[i]);
    await app.page.keyboard.press("Control+y");
  }
  expect(await state()).toBe(states[0]);
  await seek(1);
  expect(difference(await look(), picture)).toBeLessThan(MAX_INVISIBLE_DIFFERENCE);
});

test("killed in the middle of a stroke, the program goes on with the saved film", async () => {
  await app.keys("Control+s");
  await app.page.getByText(/^Đã lưu /).waitFor();
  // The kill must not come before the save is complete, so the test waits for the message and then
  // for a project that has no unsaved changes.
  await app.page.waitForFunction(() => window.App.Projects.current && !window.App.state.dirty);
  await app.keys("Escape");
  await seek(1);
  // Taken before the stroke begins. The mouse button is never released, so the unfinished stroke
  // must be missing from the film that comes back.
  const picture = await look();
  await select("lá cờ");
  await app.keys("b");
  const { x, y } = await app.at(560, 60);
  await app.page.mouse.move(x, y);
  await app.page.mouse.down();
  await app.page.mouse.move(x + 30, y + 10, { steps: 5 });
  await app.kill();
  // The shared variable is replaced, so the export test and the cleanup work with the new program.
  app = await start();
  if (await app.eval(() => window.App.Projects.homeOpen())) await app.click(".pm-card:not(.pm-new)");
  await app.page.waitForFunction(() => window.App.project.layers.length > 4);
  // The timeline may still be computing its scale after the restart, so the seek is repeated until it works.
  const time = async () => {
    await seek(1);
    return app.eval(() => window.App.state.time);
  };
  await expect.poll(time).toBe(1);
  expect(difference(await look(), picture)).toBeLessThan(MAX_INVISIBLE_DIFFERENCE);
});

test("the exported film shows what the viewer shows", async () => {
  await app.keys("Control+m");
  await app.saveExport();
  // The largest difference is compared, so a single frame that deviates is enough to fail.
  expect(Math.max(...(await filmDifferences(app, 20)))).toBeLessThan(MAX_INVISIBLE_DIFFERENCE);
});
