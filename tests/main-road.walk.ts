/*
 * Drives the built web program through a whole editing session, from importing media to exporting
 * a film. A local server delivers the build, and a browser profile in a temporary folder keeps the
 * stored projects, which lets one test kill the browser and go on in a new one. The tests must run
 * in order, since they build on the clips and names that earlier ones leave behind. Helpers turn
 * times and clip names into mouse positions, and most results are read from the page's state.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { serve } from "../scripts/lib/serve.mjs";
import { Driver, media } from "./driver";

/** What a new user does in one session, with mouse and keys only. Each test continues where the last one ended. */
let served: Awaited<ReturnType<typeof serve>>;
let folder: string;
/**
 * Replaced after the browser is killed, so helpers must read this variable at each call and not
 * keep its value.
 */
let app: Driver;

const start = () => Driver.open({ profile: join(folder, "profile"), url: served.url, home: true });

beforeAll(async () => {
  served = await serve(join(dirname(fileURLToPath(import.meta.url)), "../dist/web"));
  folder = await mkdtemp(join(tmpdir(), "kivrel-road-"));
  app = await start();
});

afterAll(async () => {
  // The browser goes first because its profile lies in the folder that is deleted last. The
  // optional calls cover a setup that failed early.
  await app?.close();
  served?.server.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const item = (name: string) => `.media-item:has-text("${name}")`;
/**
 * The name must match exactly, or `clip.mp4` would also find the bar of `clip.mp4 (dừng hình)`.
 */
const bar = (name: string) => `.tl-bar:has(> .tl-bar-label:text-is("${name}"))`;
const boxOf = async (selector: string) => (await app.page.locator(selector).first().boundingBox())!;
const xOf = (time: number) => app.eval((t) => window.App.Timeline!.timeToClientX(t), time);
const selectedLayer = () => app.eval(() => ({ ...window.App.getSelectedLayer()!, rt: undefined }));
const seek = async (time: number) => app.click({ x: await xOf(time), y: (await boxOf(".tl-scroll")).y + 10 });

/** Returns name, row, start and end of each clip from the top, in frames. */
const clips = () =>
  app.eval(() =>
    window.App.project.layers.map(({ name, row, start, dur }) => {
      const rows = window.App.Tracks.rows().map(({ id }) => id);
      // Rows count from 1, and rounding to frames at 30 per second hides tiny fractions: a start
      // of 3 and a length of 2 seconds give 90-150.
      return `${name} ${rows.indexOf(row!) + 1}: ${Math.round(start * 30)}-${Math.round((start + dur) * 30)}`;
    }),
  );

const onPicture = (x: number, y: number) => app.at(x, y);

test("media come in; what is none is refused by name", async () => {
  await app.click(".pm-new");
  await app.page.waitForFunction(() => !window.App.Projects.homeOpen());
  const files = ["clip.mp4", "silent.mp4", "picture.png", "song.mp3", "notes.txt"];
  await app.drop('.panel-body[data-panel="project"]', ...files.map(media));
  await app.page.locator(item("song.mp3")).waitFor();
  await app.page.getByText("Không hỗ trợ tệp: notes.txt").waitFor();
  expect(await app.page.locator(".media-item:not(.comp-item)").count()).toBe(4);
  expect(await clips()).toEqual([]);
});

test("clips are placed, trimmed, split, frozen, faded, coloured and renamed", async () => {
  const track = await boxOf(".tl-scroll");
  await app.drag(item("clip.mp4"), { x: await xOf(0), y: track.y + 60 }, 12);
  const first = await boxOf(bar("clip.mp4"));
  const middle = first.y + first.height / 2;
  // The first clip is 90 frames long, so this one is dropped at 3 seconds, exactly where that one
  // ends.
  await app.drag(item("silent.mp4"), { x: await xOf(3), y: middle }, 12);
  await app.drag(item("song.mp3"), { x: await xOf(0), y: middle + 60 }, 12);
  expect(await clips()).toEqual(["clip.mp4 1: 0-90", "silent.mp4 1: 90-150", "song.mp3 2: 0-120"]);

  const edge = { x: (await xOf(3)) - 2, y: middle };
  await app.page.keyboard.down("Alt");
  // The distance is half a second in pixels at the present zoom, which shortens the clip from 90
  // to 75 frames.
  await app.drag(edge, { x: edge.x - ((await xOf(0.5)) - (await xOf(0))), y: middle });
  await app.page.keyboard.up("Alt");
  await seek(1);
  await app.click(bar("clip.mp4"));
  await app.keys("Control+Shift+D", "Shift+F");
  // The cut at frame 30 leaves 45 of the 75 frames. The still picture takes 150 frames in between,
  // which moves the rest to 180-225.
  expect((await clips()).slice(0, 3)).toEqual([
    "clip.mp4 1: 0-30",
    "clip.mp4 (dừng hình) 1: 30-180",
    "clip.mp4 1: 180-225",
  ]);

  const song = await boxOf(bar("song.mp3"));
  await app.click(bar("song.mp3"));
  await app.page.mouse.move(song.x + 30, song.y + 10);
  await app.drag(`${bar("song.mp3")} .tl-fade`, { dx: 40, dy: 0 });
  expect((await selectedLayer()).fadeIn).toBeGreaterThan(0.2);
  await app.click(".tl-row.layer:nth-child(2) .tl-swatch");
  await app.click('.pal-cell[title="Lục lam"]');
  await app.doubleClick(`${bar("song.mp3")} > .tl-bar-label`);
  await app.page.locator(".tl-rename-bar").waitFor();
  await app.type("Nhạc nền");
  await app.keys("Enter");
  expect(await selectedLayer()).toMatchObject({ name: "Nhạc nền", labelColor: "#4ee2e8" });
});

test("a title is written, moved, turned and keyed; its keyframes ease", async () => {
  await seek(0);
  await app.keys("Control+Alt+T");
  await app.click(await onPicture(160, 60));
  await app.page.keyboard.press("Control+A");
  await app.type("Xin chào");
  // Ends the text input, so that the letters pressed below act as shortcuts and aren't typed.
  await app.keys("Escape");
  expect((await selectedLayer()).data.text).toBe("Xin chào");
  await app.drag(await onPicture(160, 60), await onPicture(160, 110));
  await app.keys("w");
  // The mouse goes from 40 units right of the title's centre to 40 below it, which is a quarter
  // turn clockwise.
  await app.drag(await onPicture(200, 110), await onPicture(160, 150));
  expect((await selectedLayer()).rotation).toBeCloseTo(90, 0);
  await app.keys("v", "Alt+p", "Alt+s", "Alt+t");
  await seek(1);
  // The position already has a keyframe at 0, so moving the title at 1 second adds a second one.
  await app.drag(await onPicture(160, 110), await onPicture(100, 60));
  const { keys } = await selectedLayer();
  expect(keys.pos!.map(({ t }) => t)).toEqual([0, 1]);
  await app.keys("Control+a", "Escape");
  await app.click(bar("Xin chào"));
  await app.keys("Control+Shift+k", "F9");
  const halfway = await app.eval(() => {
    const layer = window.App.getSelectedLayer()!;
    return window.App.Anim.value(layer, "pos", 0.5);
  });
  // A symmetric ease is half way at half time, and the middle between x 160 and 100 is 130.
  expect((halfway as number[])[0]).toBeCloseTo(130, 0);
});

test("the title becomes a composition of its own and is used twice", async () => {
  await app.click(bar("Xin chào"));
  await app.keys("Control+Shift+c");
  await app.page.locator(".dlg").waitFor();
  await app.keys("Enter");
  // The program chose this name, so it is read from the only composition layer there is so far.
  const nested = await app.eval(() => window.App.project.layers.find(({ type }) => type === "comp")!.name);
  await app.drag(item(nested), { x: await xOf(4), y: (await boxOf(bar("Nhạc nền"))).y + 60 }, 12);
  expect(await app.page.locator(bar(nested)).count()).toBe(2);
});

test("it plays, seeks while playing and stops", async () => {
  await app.keys("Home", " ");
  const time = () => app.eval(() => window.App.state.time);
  await expect.poll(time).toBeGreaterThan(0.3);
  await seek(5);
  expect(await app.eval(() => window.App.state.playing)).toBe(true);
  // A time beyond 5.2 shows that playback went on from the new place and didn't just jump there.
  await expect.poll(time).toBeGreaterThan(5.2);
  await app.keys(" ");
  expect(await app.eval(() => window.App.state.playing)).toBe(false);
});

test("everything is undone to the empty project and done again, each state as it was", async () => {
  const state = () => app.eval(() => window.App.Project.snapshot().str);
  const steps = await app.eval(() => window.App.History.undoStack.length);
  expect(steps).toBeGreaterThan(12);
  // `states[i]` is the project after `i` undo steps, so index 0 holds the newest state and the
  // last index the empty project.
  const states = [await state()];
  for (let i = 0; i < steps; i++) {
    await app.page.keyboard.press("Control+z");
    states.push(await state());
  }
  expect(await clips()).toEqual([]);
  for (let i = steps; i > 0; i--) {
    expect(await state()).toBe(states[i]);
    await app.page.keyboard.press("Control+y");
  }
  expect(await state()).toBe(states[0]);
  await app.check();
});

test("it is saved, and comes back after the browser was killed in the middle of an edit", async () => {
  await app.keys("Control+s");
  await app.page.getByText(/^Đã lưu /).waitFor();
  await app.click(bar("Nhạc nền"));
  await app.keys("Control+d");
  const before = await clips();
  // The copied clip must be stored before the next step, or the project could come back older than
  // both states accepted below.
  await app.page.waitForFunction(() => window.App.Projects.current && !window.App.state.dirty);
  await app.keys("Delete");
  const without = await clips();
  await app.kill();
  app = await start();
  if (await app.eval(() => window.App.Projects.homeOpen())) await app.click(".pm-card:not(.pm-new)");
  await app.page.waitForFunction(() => window.App.project.layers.length > 4);
  const after = await clips();
  // The kill may come before or after the deletion is stored, so either state is right, but
  // nothing else is.
  expect([before, without]).toContainEqual(after);
});

test("it is exported as a film that plays; a second export is given up half way", async () => {
  await app.keys("Control+m");
  await app.saveExport();
  const name = /"(.+?)"/.exec(await app.text(".export-status"))![1]!;
  const film = await app.eval(async (file) => {
    const directory = await navigator.storage.getDirectory();
    const video = document.createElement("video");
    video.src = URL.createObjectURL(await (await directory.getFileHandle(file)).getFile());
    // Goes on once the first frame is there. A film that the browser can't read rejects the
    // promise and fails the test.
    await new Promise((done, fail) => Object.assign(video, { onloadeddata: done, onerror: fail }));
    return { width: video.videoWidth, height: video.videoHeight, duration: video.duration };
  }, name);
  const comp = await app.eval(() => window.App.project.comp);
  expect(film).toMatchObject({ width: comp.width, height: comp.height });
  expect(Math.abs(film.duration - comp.duration)).toBeLessThan(0.1);
  await app.page.getByText("Bắt đầu xuất").click();
  await app.page.getByRole("button", { name: "Hủy xuất" }).click();
  // An export ends in both the dialog and the engine, so both flags must be clear before the page
  // is checked for remains.
  await app.page.waitForFunction(() => !window.App.state.exportingUI && !window.App.Engine.exporting);
  expect(await app.page.locator(".dlg").count()).toBe(0);
  expect(await app.page.title()).not.toMatch(/%|✓/);
  await app.check();
});
