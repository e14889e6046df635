/*
 * Plays through one long production with a talking character: import and rig a layered picture,
 * animate it, add speech, undo and redo everything, restart, export, and go offline. The tests are
 * steps of a single story and can't run alone, since each works on the project the previous one
 * left. `app` is replaced after the kill and finds its work again through the shared profile,
 * while the server runs until the last test shuts it down on purpose. Input goes mostly through
 * mouse, keys and menus, and results come from messages, undo labels and project state.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { serve } from "../scripts/lib/serve.mjs";
import { runInAfterEffects } from "../web/plugins/interchange/after-effects/script/test-kit";
import { Driver, media } from "./driver";
import { figure, mouths } from "./figure";
import { filmDifferences, MAX_INVISIBLE_DIFFERENCE } from "./film";
import { savedText } from "./rules";

const NAME = "Nguyễn Thị Ánh Dương";
let served: Awaited<ReturnType<typeof serve>>;
let folder: string;
let app: Driver;

/**
 * Starts the browser. All starts use the same browser profile, so a later start finds the projects that were saved
 * before. `home` shows the program's start screen instead of creating a new project.
 */
const start = (home: boolean) =>
  Driver.open({
    width: 1366,
    height: 768,
    roundTrip: false,
    profile: join(folder, "profile"),
    url: served.url,
    home,
  });

// The two layered pictures are generated into the temporary folder, so the imports below need no
// stored files for them. They must be written before a test drops them.
beforeAll(async () => {
  served = await serve(join(dirname(fileURLToPath(import.meta.url)), "../dist/web"));
  folder = await mkdtemp(join(tmpdir(), "kivrel-"));
  await writeFile(join(folder, `${NAME}.psd`), figure());
  await writeFile(join(folder, "Miệng.psd"), mouths());
  app = await start(false);
});
afterAll(async () => {
  await app?.close();
  served?.server.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const layers = () => app.eval(() => window.App.project.layers.length);
/**
 * Gives the label of the newest undo step, or undefined when the history is empty.
 */
const lastStep = async () => (await app.steps()).at(-1);
const seek = (t: number) => app.eval((time) => window.App.Engine.seek(time), t);
/**
 * Returns the selector of a layer's name in the timeline. If several layers have this name, the highest row is found.
 */
const row = (name: string) => `.tl-row.layer .tl-name:text-is("${name}")`;
/**
 * `nth` counts from 0, so this is the second row from the top with that name. It works only while
 * the character stands twice in the timeline.
 */
const walker = `${row(NAME)} >> nth=1`;

/**
 * Stops at the import dialog without confirming it, because callers either accept it at once or
 * choose another option first.
 */
async function openDocument(path: string): Promise<void> {
  await app.drop("[data-panel=viewer]", path);
  await app.page.locator(".dlg", { hasText: "Cách nhập" }).waitFor();
}

test("a layered picture becomes a character of the library, which stands twice in the next project", async () => {
  await openDocument(join(folder, `${NAME}.psd`));
  await app.keys("Enter");
  await app.said(/^Đã rig 15\/18 bộ phận/);
  await app.menu("Nhân vật", "Lưu vào thư viện...");
  await app.keys("Enter");
  await app.menu("Nhân vật", "Hiện panel Thư viện");
  const card = app.page.locator(".cl-card", { hasText: NAME });
  await card.waitFor();
  await app.menu("Tệp", "Dự án mới");
  // The new project must be empty first, so that the figures counted below can come from the
  // library card alone.
  await expect.poll(layers).toBe(0);
  for (const [i, x] of [400, 1500].entries()) {
    // The position is measured anew for each drag, as the card may have moved after the first one.
    const box = (await card.boundingBox())!;
    await app.drag({ x: box.x + 40, y: box.y + 40 }, await app.at(x, 540));
    await expect.poll(layers).toBe(i + 1);
  }
});

test("one walks along a drawn path and waves, by half and a little later", async () => {
  await app.keys("F2", "g");
  for (const [x, y] of [
    [200, 600],
    [600, 560],
    [1000, 600],
  ] as const)
    await app.click(await app.at(x, y));
  await app.keys("Enter", "v");
  await app.click(walker);
  // Control adds the path to the selection that already holds the walker. The message then counts
  // one clip, since the path itself is not attached.
  await app.page.keyboard.down("Control");
  await app.click(row("Lớp hình"));
  await app.page.keyboard.up("Control");
  await app.menu("Hoạt ảnh", "Gắn vào đường đi (clip chọn đi dọc đường dẫn)");
  await app.said("Đã gắn 1 clip vào đường đi");

  await app.click(walker);
  await app.click(".cm-toggle");
  await app.click('.cm-body >> text="Đi bộ tại chỗ"');
  // The wave starts at the current time, so it begins at 2 s before the block is dragged to the
  // right.
  await seek(2);
  await app.click('.cm-body >> text="Vẫy tay"');
  await app.click(`.tl-row.layer:has(.tl-name:text-is("${NAME}")) >> nth=1 >> .twirl`);
  const bar = '.mblk:has-text("Vẫy tay") .mblk-name';
  await app.click(bar);
  await app.page.locator(".motion-scale input[type=range]").first().fill("50");
  await app.drag(bar, { dx: 80, dy: 0 });
  const { begins, strength } = await app.eval(() => {
    const { blk } = window.App.MotionBlocks!.selected()!;
    return { begins: blk.t0, strength: window.App.MotionBlocks!.pct(blk) };
  });
  // The drag has to move the start by more than half a second, from 2 to beyond 2.5. The exact
  // time depends on the timeline's scale and is left open.
  expect([begins! > 2.5, strength]).toEqual([true, 50]);
});

test("the head of the other follows the mouse while the film plays", async () => {
  // Opens the figure's own composition, so the coordinates after this are those of the figure and
  // no longer of the film.
  await app.doubleClick(await app.at(1500, 540));
  await app.click(await app.at(240, 180));
  await app.keys("Control+Shift+M");
  const { x, y } = await app.at(240, 180);
  await app.page.mouse.move(x, y);
  await app.page.mouse.down();
  // Ten moves with pauses of 50 ms give at least half a second of recording. The pointer goes 20
  // to the right while its height changes between 0 and 2, so the positions differ; without the
  // pauses they would fall almost together in time.
  for (let i = 1; i <= 10; i++) {
    await app.page.mouse.move(x + 2 * i, y + (i % 3));
    await app.page.waitForTimeout(50);
  }
  await app.page.mouse.up();
  await app.said(/^Đã ghi \d+ keyframe/);
  await app.keys("Control+Shift+M");
  // Goes back to the main composition, where the next tests expect to work.
  await app.click('.crumbs >> text="Bố cục 1"');
});

test("five mouths speak; a lantern sways, and grows with the loudness", async () => {
  await seek(0);
  await app.drop("[data-panel=viewer]", media("song.mp3"));
  await openDocument(join(folder, "Miệng.psd"));
  await app.click("text=Tạo 1 BỐ CỤC");
  await app.keys("Enter");
  await app.said("Đã nhập PSD: 5 lớp ảnh");
  await app.click(row("M"));
  // Shift extends the selection from the first clicked row to the second, which takes in all five
  // mouths.
  await app.page.keyboard.down("Shift");
  await app.click(row("Nghỉ"));
  await app.page.keyboard.up("Shift");
  await app.menu("Lớp", "Tạo lớp đổi hình từ các lớp ảnh / lớp vẽ / lớp hình đã chọn");
  await expect.poll(lastStep).toBe("Tạo lớp đổi hình");
  await app.menu("Lớp", "Tự khớp khẩu hình (lip-sync)...");
  await app.keys("Enter");
  await expect.poll(lastStep).toBe("Tự khớp khẩu hình");

  await app.click(row("song.mp3"));
  await app.menu("Lớp", "Amplitude / Chuyển âm thanh thành keyframe...");
  await app.keys("Enter");
  await app.page.locator(row("Biên độ: song.mp3")).waitFor();
  await app.drop("[data-panel=viewer]", media("picture.png"));
  await app.page.locator(row("picture.png")).waitFor();
  await app.click('.props .anim-row:has-text("Tỉ lệ") .scrub');
  await app.keys("Control+A");
  await app.type("100");
  await app.keys("Enter");
  await app.click("text=+ Thêm liên kết biên độ");
  await app.page.keyboard.down("Alt");
  await app.click('.props .anim-row:has-text("Xoay") .icon-btn');
  await app.page.keyboard.up("Alt");
  // The expression field must have the focus, or the select-all and the text after it would go to
  // something else.
  await app.page.locator(".expr-text:focus").waitFor();
  await app.keys("Control+A");
  // Swings between -10 and 10, with one full sway in about 3.14 s.
  await app.type("Math.sin(time * 2) * 10");
  await app.keys("Control+Enter");
  await expect.poll(lastStep).toBe("Biểu thức");
});

test("in place, the eyebrows on the head follow the voice as well; the head comes to rest later", async () => {
  const line = (name: string) => `.tl-row.layer:has(.tl-name:text-is("${name}"))`;
  await app.click(`${line(NAME)} >> nth=0 >> .tl-ipx`);
  // The eyebrows must hang on the head, otherwise they would not follow its recorded movement.
  expect(await app.text(`${line("Lông mày")} .tl-parent option:checked`)).toMatch(/ Đầu$/);
  await app.click(row("Lông mày"));
  await app.click("text=+ Thêm liên kết biên độ");
  expect(await lastStep()).toBe("Thêm liên kết biên độ");
  const keys = '.tl-row.prop[data-prop="pos"] .kf';
  const last = `${keys} >> nth=-1`;
  await app.click(last);
  // Dragging the last position key to the right makes the movement end later without changing the
  // place where it ends.
  await app.drag(last, { dx: 60, dy: 0 });
  expect(await lastStep()).toBe("Dời keyframe");
});

test("all of it is cut, nested, undone to the start and redone to the end", async () => {
  // Drops the `expanded` and `ipx` fields from the saved text, so that a difference in these alone
  // does not fail the comparison.
  const saved = async () => (await app.eval(savedText)).replace(/,"(expanded|ipx)":\w+/g, "");
  // Takes the focus from any field, so the keys below reach the program and not a text input.
  await app.eval(() => (document.activeElement as HTMLElement).blur());
  await seek(2.5);
  await app.click(row("song.mp3"));
  await app.keys("Control+Shift+D");
  expect(await lastStep()).toBe("Chia tách clip");
  await app.keys("Control+A", "Control+Shift+C");
  await app.keys("Enter");
  await expect.poll(layers).toBe(1);
  // The text and the number of steps are taken together, before the first undo. The loops then
  // press exactly that many times, so one step that needs two presses or restores too little shows
  // up in the checks.
  const [end, { length }] = [await saved(), await app.steps()];
  for (let i = 0; i < length; i++) await app.page.keyboard.press("Control+Z");
  await expect.poll(app.steps.bind(app)).toEqual([]);
  expect(await layers()).toBe(0);
  for (let i = 0; i < length; i++) await app.page.keyboard.press("Control+Y");
  await expect.poll(async () => (await app.steps()).length).toBe(length);
  expect(await saved()).toBe(end);
});

test("saved and killed, it goes on", async () => {
  await app.keys("Control+S");
  await app.said("Đã lưu Bố cục 1.kivrel");
  // Writing the project file is separate from the library, so this waits for the library too
  // before the browser is killed.
  await app.page.waitForFunction(() => window.App.Projects.current && !window.App.state.dirty);
  await app.kill();
  app = await start(true);
  await app.click(".pm-card:not(.pm-new)");
  await app.page.waitForSelector("#pm-home", { state: "hidden" });
  expect(await layers()).toBe(1);
});

test("it leaves as a film, for After Effects, and as a layered picture that rigs itself again", async () => {
  await app.menu("Bố cục", "Tự khớp thời lượng");
  // Three seconds keep the export short, and the comparison below is given the same length.
  await app.eval(() => window.App.edit("Ngắn", () => window.App.Project.setComp({ duration: 3 })));
  await seek(0.5);
  await app.keys("Control+M");
  await app.saveExport();
  // The largest difference decides, so a single bad value can't hide in an average.
  expect(Math.max(...(await filmDifferences(app, 3)))).toBeLessThan(MAX_INVISIBLE_DIFFERENCE);
  await app.keys("Escape");

  const built = await app.eval(async () => {
    const { jsx, files, folder } = await window.App.AEExport!.build();
    return { jsx, root: `/home/${folder}`, paths: files.map(({ path }) => path) };
  });
  const { jsx, root, paths } = built;
  // The paths get a made-up root, so that "a.png" in folder "X" becomes "/home/X/a.png". The
  // script is placed under the same root, next to the files it imports.
  const files = paths.map((path) => `${root}/${path}`);
  const { warnings } = runInAfterEffects(jsx, { files, script: `${root}/import.jsx` });
  // Other warnings are allowed, but none may say that something was skipped.
  expect(warnings.filter((text) => text.includes("bỏ qua"))).toEqual([]);

  await app.menu("Tệp", "Xuất PSD...");
  const download = app.page.waitForEvent("download");
  await app.keys("Enter");
  const path = join(folder, "Khung hình.psd");
  await (await download).saveAs(path);
  await openDocument(path);
  await app.keys("Enter");
  // The exported picture must rig as many parts as the first import did, now with 15 pivots read
  // from its own layers.
  await app.said(/^Đã rig 15\/18 bộ phận.*15 điểm xoay từ lớp pivot/);
});

test("without a network it opens on a tablet, plays lightly, and is sharp when it stops", async () => {
  // The service worker must control the page before the server stops, otherwise the reload below
  // would have nothing to load from.
  await app.page.waitForFunction(() => navigator.serviceWorker.controller !== null);
  // Open connections are cut first, because `close` calls back only when none is left.
  served.server.closeAllConnections();
  await new Promise((done) => served.server.close(done));
  await app.cdp.send("Emulation.setTouchEmulationEnabled", { enabled: true, maxTouchPoints: 5 });
  await app.page.setViewportSize({ width: 1180, height: 820 });
  const before = await layers();
  // Saved before the reload, so that no unsaved change can hold the page back and the layer count
  // can be compared.
  await app.eval(() => window.App.Projects.save());
  await app.load({ home: true });
  expect(await layers()).toBe(before);

  await app.page.locator("[data-role=proxy-level]").selectOption("0.5");
  const width = () => app.eval(() => window.App.Engine.canvas.width);
  // Read after the level is chosen but while the film stands still. A width of 1920 would drop to
  // 960 during playback and must return to 1920 when it stops.
  const sharp = await width();
  await app.click("[data-act=play]");
  await expect.poll(width).toBe(sharp / 2);
  await expect.poll(() => app.eval(() => window.App.state.time)).toBeGreaterThan(0.5);
  await app.click("[data-act=play]");
  await expect.poll(width).toBe(sharp);
});
