import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;

beforeAll(async () => {
  app = await Driver.open({ width: 1440, height: 900 });
});

afterAll(() => app.close());

const layers = () =>
  app.eval(() =>
    window.App.project.layers.map(({ name, pos, scale, rotation }) => ({ name, pos, scale, rotation })),
  );

/** Returns the layers with these names, in this order. */
async function named(...names: string[]) {
  const all = await layers();
  return names.map((name) => all.find((layer) => layer.name === name)!);
}

const select = (...names: string[]) =>
  app.eval((wanted) => {
    const { App } = window;
    const found = wanted.map((name) => App.project.layers.find((layer) => layer.name === name)!.id);
    App.setSelection(found);
  }, names);

/** Returns the selector of the number behind a label in the Properties panel. */
const number = (label: string) => `.prop-row:has(.prop-label:text-is("${label}")) .scrub`;

async function type(label: string, text: string): Promise<void> {
  await app.click(number(label));
  await app.type(text);
  await app.keys("Enter");
}

const row = (name: string) => `.media-item:has(.mi-name:text-is("${name}"))`;

test("files dropped on the panel wait there; a double click adds one once, also right after its button", async () => {
  await app.drop(".project-panel", media("song.mp3"), media("picture.png"));
  await app.page.waitForSelector(row("picture.png"));
  expect(await layers()).toEqual([]);
  await app.doubleClick(row("song.mp3"));
  await app.doubleClick(row("picture.png"));
  expect((await layers()).map((layer) => layer.name)).toEqual(["picture.png", "song.mp3"]);
  await app.quickClicks(`${row("picture.png")} .mi-add`, row("picture.png"), row("picture.png"));
  expect(await layers()).toHaveLength(3);
  await app.page.hover(row("picture.png"));
  await app.click(`${row("picture.png")} .mi-del`);
  await app.said("Media đang được dùng trong timeline, hãy xóa lớp trước.");
  expect(await app.page.locator(row("picture.png")).count()).toBe(1);
});

test("a clip gets no longer than its medium", async () => {
  await select("song.mp3");
  await type("Thời lượng", "100");
  const [duration, length] = await app.eval(() => {
    const { App } = window;
    const song = App.getSelectedLayer()!;
    return [App.Media.get(song.data.mediaId)!.duration, song.dur];
  });
  expect(length).toBeCloseTo(duration!, 1);
});

test("two layers are moved by the same distance, and set to the same place", async () => {
  await app.eval(() => {
    const { App } = window;
    App.edit("Hai hình", () => {
      for (const [name, x] of [
        ["trái", 100],
        ["phải", 300],
      ] as const) {
        Object.assign(App.Project.addLayer("solid", { name }), { pos: [x, 500], scale: [50, 25] });
      }
    });
  });
  await select("trái", "phải");
  const x = async () => (await named("trái", "phải")).map((layer) => layer.pos[0]);
  await app.drag(number("Vị trí"), { dx: 10, dy: 0 });
  expect(await x()).toEqual([110, 310]);
  await type("Vị trí", "50");
  expect(await x()).toEqual([50, 50]);
  await type("Tỉ lệ", "100");
  expect((await named("trái", "phải")).map((layer) => layer.scale)).toEqual([
    [100, 50],
    [100, 50],
  ]);
});

test("what is typed stays with its layer when another one is pressed", async () => {
  await select("trái");
  await app.click(number("Xoay"));
  await app.type("30");
  await app.click('.tl-bar:has-text("phải")');
  expect((await named("trái", "phải")).map((layer) => layer.rotation)).toEqual([30, 0]);
});

test("chosen attributes go onto three clips as one step", async () => {
  await select("trái");
  await app.keys("Control+Alt+C");
  const rotations = async () => (await layers()).map((layer) => layer.rotation);
  const before = await rotations();
  await app.eval(() => {
    const { App } = window;
    App.setSelection(App.project.layers.filter((layer) => layer.name !== "trái").map((layer) => layer.id));
  });
  await app.keys("Control+Alt+Shift+V");
  await app.click('.dlg label:has-text("Vị trí")');
  await app.click('.dlg .btn:has-text("Dán")');
  expect(new Set(await rotations())).toEqual(new Set([30]));
  expect((await named("picture.png"))[0]!.pos).not.toEqual([50, 500]);
  await app.keys("Control+Z");
  expect(await rotations()).toEqual(before);
});

test("a clip that gets a matte or a path shows the settings at once", async () => {
  const isOpen = (title: string) =>
    app.page.locator(`.psec-head:has-text("${title}") + .psec-body`).isVisible();
  await app.eval(() => {
    const { App } = window;
    App.edit("Đường", () => {
      const way = App.Shape!.create();
      way.name = "đường";
      App.Shape!.addPath(way, App.Masks!.G.ellipse(0, 0, 80, 50), { closed: true });
    });
  });
  for (const [title, command, ...names] of [
    ["Khuôn (Track Matte", "matte.quick", "phải"],
    ["Theo đường", "motion.attach", "phải", "đường"],
  ] as const) {
    await select(...names);
    expect(await isOpen(title)).toBe(false);
    await app.eval((id) => void window.App.runCommand(id), command);
    expect(await isOpen(title)).toBe(true);
  }
});

test("a file that is gone is linked again", async () => {
  await app.eval(async () => {
    const { App } = window;
    const song = App.Media.list().find((item) => item.kind === "audio")!;
    const folder = await navigator.storage.getDirectory();
    const stream = await (await folder.getFileHandle("song.mp3", { create: true })).createWritable();
    await stream.write(song.file!);
    await stream.close();
    (window as { openNext?: string }).openNext = "song.mp3";
    const saved = App.Project.toJSON();
    App.Media.reset();
    App.Project.loadJSON(saved, { quiet: true });
  });
  await app.page.locator(`${row("song.mp3")} .hint`, { hasText: "Thiếu tệp" }).waitFor();
  await app.click(`${row("song.mp3")} .btn`);
  await app.page.waitForSelector(`${row("song.mp3")} .mi-add`);
  expect(await app.eval(() => window.App.Media.list().filter((item) => item.missing).length)).toBe(1);
});

test("in a contrast theme colours stay visible, and the tool in use stands out", async () => {
  const shown = (selector: string) =>
    app.page.locator(selector).evaluateAll((all) => all.map((one) => getComputedStyle(one).backgroundColor));
  const swatches = await shown(".palette .swatch");
  expect(new Set(swatches).size).toBeGreaterThan(10);
  for (const colorScheme of ["dark", "light"] as const) {
    await app.page.emulateMedia({ forcedColors: "active", colorScheme });
    expect(await shown(".palette .swatch")).toEqual(swatches);
    const [inUse] = await shown(".toolbar .icon-btn.on");
    expect(await shown(".toolbar .icon-btn:not(.on)")).not.toContain(inUse);
    // The label of a clip and the clip itself have different colours.
    const clip = app.page.locator(".tl-bar-label").first();
    const colours = await clip.evaluate((label) => [
      getComputedStyle(label).color,
      getComputedStyle(label.parentElement!).backgroundColor,
    ]);
    const [text, bar] = await app.eval((all) => {
      const { Volume } = window.App;
      return all.map((colour) => Volume!.luma(Volume!.parseCssColor(colour)));
    }, colours);
    expect(Math.abs(text! - bar!)).toBeGreaterThan(0.4);
  }
  await app.page.emulateMedia({ forcedColors: null, colorScheme: null });
});
