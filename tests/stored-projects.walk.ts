/*
 * Walks through the life of stored projects: created from a dropped file, found again after a
 * restart, renamed, copied, exported, deleted, and recovered after a crash. The tests build on
 * each other, because `app`, the browser profile in `folder` and the projects in it carry over
 * from one to the next. A test that closes or kills the browser must therefore assign a new `app`
 * from `start`. Most checks follow one path: change something, wait with `stored` until it is
 * saved, restart or reload, then read the state back from the page.
 */
import { copyFile, mkdtemp, readFile, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Dialog } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { serve } from "../scripts/lib/serve.mjs";
import { Driver, media } from "./driver";

let served: Awaited<ReturnType<typeof serve>>;
let folder: string;
let app: Driver;

/** Starts the browser with the same profile as before, as the same user would. */
const start = () =>
  Driver.open({ profile: join(folder, "profile"), url: served.url, home: true, roundTrip: false });

// The server must run and the folder must exist before `start`, which uses the address of one and
// puts the profile into the other. The served files are those in dist/web, so the app has to be
// built beforehand.
beforeAll(async () => {
  served = await serve(join(dirname(fileURLToPath(import.meta.url)), "../dist/web"));
  folder = await mkdtemp(join(tmpdir(), "kivrel-"));
  app = await start();
});

// The optional calls cover a setup that failed before the browser or the server existed. The
// browser is closed before the folder is removed, since its profile lies in there, and the retries
// help while files are still held open.
afterAll(async () => {
  await app?.close();
  served?.server.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Waits until the open project has an entry in the library and no change is waiting to be saved.
 */
const stored = () =>
  app.page.waitForFunction(() => window.App.Projects.current !== null && !window.App.state.dirty);
/**
 * Changes the name of the first layer, not of the project. `layerName` reads it back, which makes
 * it a small marker for the state that survived.
 */
const rename = (name: string) =>
  app.eval((text) => window.App.edit("Tên", () => void (window.App.project.layers[0]!.name = text)), name);
const layerName = () => app.eval(() => window.App.project.layers[0]?.name);
/** The card for a new project is left out: its text "Tạo dự án mới" contains names like "Mới". */
const card = (name: string) => `.pm-card:not(.pm-new):has-text("${name}")`;
const cards = () => app.page.locator(".pm-card:not(.pm-new) .pm-name").allInnerTexts();

/**
 * The entry must match exactly, so a longer entry that merely contains the text is not clicked.
 */
async function cardMenu(name: string, entry: string): Promise<void> {
  await app.click(card(name), { button: "right" });
  await app.page.locator(".menu-popup").getByText(entry, { exact: true }).click();
}

test("a new user finds one thing to do; Escape does not lead into nothing", async () => {
  await expect
    .poll(() => app.text(".pm-count"))
    .toBe("Chưa có dự án nào — bấm Tạo dự án mới hoặc kéo tệp video / ảnh vào.");
  expect(await app.page.locator(".pm-close").isVisible()).toBe(false);
  await app.keys("Escape");
  expect(await app.page.locator("#pm-home").isVisible()).toBe(true);
  await app.keys("Enter");
  expect(await app.page.locator("#pm-home").isVisible()).toBe(false);
});

test("a project is there at the next start, without the file that it was made from", async () => {
  // Works on a copy, because the file is deleted below and other tests still need the original.
  const source = join(folder, "phim.mp4");
  await copyFile(media("clip.mp4"), source);
  await app.drop("[data-panel=viewer]", source);
  await stored();
  // The thumbnail of the project's card is updated a moment after the first change.
  await expect.poll(() => app.eval(async () => (await window.App.Projects.list())[0]?.thumb)).toBeTruthy();
  await app.close();
  await rm(source);

  app = await start();
  await expect.poll(cards).toEqual(["Bố cục 1"]);
  // Accepts both today and yesterday, so a run that crosses midnight between saving and reading
  // still passes.
  expect(await app.text(".pm-sub")).toMatch(/^Hôm (nay|qua) \d\d:\d\d • \d+ KB • 320×180$/);
  expect(await app.page.locator(".pm-th img").getAttribute("src")).toMatch(/^data:image\/jpeg/);
  await app.click(card("Bố cục 1"));
  await app.page.waitForSelector("#pm-home", { state: "hidden" });
  const { size } = await stat(media("clip.mp4"));
  // The source has been deleted by now, so a full byte count shows that the film itself was stored
  // with the project.
  expect(await app.eval(async () => (await window.App.Media.list()[0]!.file!.arrayBuffer()).byteLength)).toBe(
    size,
  );
});

/** Reloads the page. If the browser warns that changes aren't stored yet, stays on the page and tries again. */
async function reload(): Promise<void> {
  const stay = (question: Dialog) => question.dismiss();
  app.page.on("dialog", stay);
  // A dismissed warning makes `load` reject. That becomes `false` here, so the poll tries again
  // until the changes are stored and the page can be left.
  const hasLeft = () =>
    app.load({ home: true }).then(
      () => true,
      () => false,
    );
  await expect.poll(hasLeft).toBe(true);
  // Without this, each reload would leave a listener behind, and two of them would try to answer
  // the same dialog.
  app.page.off("dialog", stay);
}

test("the page loaded again goes on with the same project and its last change", async () => {
  await rename("Vừa đổi");
  await reload();
  expect([await layerName(), await app.page.locator("#pm-home").isVisible()]).toEqual(["Vừa đổi", false]);
});

test("the home screen ends playback, and its keys leave the project behind it alone", async () => {
  // Selects the layer so that Delete would have something to remove if the key reached the project
  // behind the home screen.
  await app.eval(() => window.App.setSelection([window.App.project.layers[0]!.id]));
  await app.keys("Space");
  await app.page.waitForFunction(() => window.App.state.playing);
  await app.keys("Control+Shift+H");
  await app.page.waitForSelector(".pm-card.cur");
  expect(await app.eval(() => window.App.state.playing)).toBe(false);
  await app.keys("Delete", "Escape");
  expect([await layerName(), await app.page.locator("#pm-home").isVisible()]).toEqual(["Vừa đổi", false]);
});

test("projects are renamed, copied, written to files and deleted", async () => {
  await app.click(".mb-back");
  await cardMenu("Bố cục 1", "Đổi tên…");
  // The field must have the focus before typing, otherwise the text goes elsewhere.
  await app.page.waitForFunction(() => document.activeElement?.matches(".dlg input"));
  await app.type("Phim nhà");
  await app.keys("Enter");
  await app.page.waitForSelector(card("Phim nhà"));
  await cardMenu("Phim nhà", "Nhân bản");
  await app.page.waitForSelector(card("Phim nhà (bản sao)"));

  // The wait is set up before the click that triggers the download, because an event that fires
  // earlier would be missed.
  const download = app.page.waitForEvent("download");
  await cardMenu("Phim nhà (bản sao)", "Lưu ra tệp .svl…");
  const file = await download;
  expect(file.suggestedFilename()).toBe("Phim nhà (bản sao).kivrel");
  // A ZIP archive begins with the letters PK, so this tells that the file is a packed one.
  expect((await readFile(await file.path())).subarray(0, 2).toString()).toBe("PK");
  await app.page.getByText("Đã lưu Phim nhà (bản sao).kivrel", { exact: false }).waitFor();

  await cardMenu("Phim nhà (bản sao)", "Xóa…");
  await app.page.locator(".dlg").getByText("Xóa", { exact: true }).click();
  // Two cards are left: the remaining project and the card for a new project, which this selector
  // includes.
  await app.page.waitForFunction(() => document.querySelectorAll(".pm-card").length === 2);
  expect(await cards()).toEqual(["Phim nhà"]);
});

test("a project file and pictures dropped on the home screen make one new project", async () => {
  const path = join(folder, "gói.kivrel");
  const download = app.page.waitForEvent("download");
  await cardMenu("Phim nhà", "Lưu ra tệp .svl…");
  await (await download).saveAs(path);
  await app.drop(".pm-grid", media("picture.png"), path);
  // One layer comes from the project file and one from the picture, which shows that both went
  // into the same project.
  await app.page.waitForFunction(() => window.App.project.layers.length === 2);
  await stored();
  await app.click(".mb-back");
  await app.page.waitForFunction(() => document.querySelectorAll(".pm-card").length === 3);
  expect(await cards()).toEqual(["Phim nhà", "Phim nhà"]);
  await app.keys("Escape");
});

test("without the library, work that a crash interrupted is offered at the next start", async () => {
  await app.eval(() => {
    // Only the project library fails to write. The recovery copy is in another database.
    const { transaction } = IDBDatabase.prototype;
    // Fails at once for writes to this one database and passes every other call on with its own
    // `this`. The change lives in the page only, so the next start can write to the library again.
    IDBDatabase.prototype.transaction = function (...args) {
      if (this.name === "svl-projects" && args[1] === "readwrite")
        throw new DOMException("Đầy", "QuotaExceededError");
      return transaction.apply(this, args);
    };
  });
  await rename("Chỉ trong bản dự phòng");
  // The kill has to wait for the recovery copy, otherwise the next start would have nothing to
  // offer.
  await expect.poll(() => app.eval(async () => (await window.App.AutoSave.get())?.name)).toBe("Phim nhà");
  await app.kill();

  app = await start();
  await app.page.locator(".dlg").getByText("Khôi phục", { exact: true }).click();
  await app.said("Đã khôi phục dự án từ phiên trước");
  expect(await layerName()).toBe("Chỉ trong bản dự phòng");
  await stored();
  // Once the recovered project is in the library, the recovery copy has to go, or it would be
  // offered again.
  await expect.poll(() => app.eval(() => window.App.AutoSave.get())).toBe(null);
});

test("killed in the middle of a save, the project is whole", async () => {
  const id = await app.eval(() => window.App.Projects.current!);
  // The loop has no end, so its promise is not awaited. It rejects when the browser is killed, and
  // the empty `catch` keeps that from failing the run.
  void app
    .eval(async () => {
      const { App } = window;
      for (let i = 0; ; i++) {
        // Each round gives the layer and a new 4 MB file the same number, so a project that mixes
        // two saves can be recognised.
        App.project.layers[0]!.name = `Lần ${i}`;
        const file = new File([new Uint8Array(4e6).fill(i)], `${i}.wav`);
        App.Media.items.set(`x${i}`, {
          ...App.Media.list()[0]!,
          id: `x${i}`,
          name: `Lần ${i}`,
          size: 4e6,
          file,
        });
        App.markDirty();
        await App.Projects.save();
        Object.assign(window, { saves: i });
      }
    })
    .catch(() => {});
  // The counter is set after a finished save and starts at 0, so a value of 3 means that four
  // saves are complete. Before the first one it is undefined, which compares as false.
  await app.page.waitForFunction(() => (window as { saves?: number }).saves! > 2);
  await app.kill();

  app = await start();
  expect(await app.eval((known) => window.App.Projects.open(known), id)).toBe(true);
  const last = await app.eval(() => window.App.Media.list().at(-1)!.name);
  // If the kill falls into round 7, both names may say 6 or both may say 7, but they must agree,
  // and no media may be reported.
  expect([last, await app.eval(async () => (await window.App.ProjectFile.checkMedia()).length)]).toEqual([
    await layerName(),
    0,
  ]);
});

test("a clip pasted into another project shows its own film, and needs the first project no more", async () => {
  await app.eval(() => window.App.Projects.create());
  await app.drop("[data-panel=viewer]", media("clip.mp4"));
  await stored();
  const first = await app.eval(() => window.App.Projects.current!);
  await app.keys("Control+a", "Control+c");
  await app.eval(() => window.App.Projects.create());
  await app.drop("[data-panel=viewer]", media("counter.mp4"));
  await app.page.waitForFunction(() => window.App.project.layers.length === 1);
  await app.keys("Control+v");
  await app.page.waitForFunction(() => window.App.project.layers.length === 2);
  await stored();
  // Removing the first project and reloading leaves the second project's own stored files as the
  // source of both films.
  await app.eval((id) => window.App.Projects.remove(id), first);
  await reload();
  const films = () =>
    app.eval(() =>
      Promise.all(
        window.App.project.layers.map(async ({ name, data }) => {
          const { file } = window.App.Media.get(data.mediaId)!;
          return `${name} ${(await file!.arrayBuffer()).byteLength}`;
        }),
      ),
    );
  const sizes = await Promise.all(["clip.mp4", "counter.mp4"].map((name) => stat(media(name))));
  expect(await films()).toEqual([`clip.mp4 ${sizes[0]!.size}`, `counter.mp4 ${sizes[1]!.size}`]);
});

test("a project that another window renames keeps its name when it is saved here", async () => {
  // This edit bypasses `App.edit`; the rename after it is what gets the new project name saved, so
  // the other window can find the card.
  await app.eval(() => void (window.App.project.comp.name = "Cũ"));
  await rename("Một");
  await stored();
  // A page of the same context shares the stored data, so it acts as a second window of the same
  // user.
  const other = await app.context.newPage();
  await other.goto(app.url);
  await other.locator(card("Cũ")).click({ button: "right" });
  await other.locator(".menu-popup").getByText("Đổi tên…", { exact: true }).click();
  await other.waitForFunction(() => document.activeElement?.matches(".dlg input"));
  await other.keyboard.press("Control+a");
  await other.keyboard.type("Mới");
  await other.keyboard.press("Enter");
  await other.locator(card("Mới")).waitFor();
  await other.close();
  // This window was opened with the old name. Saving another change from here must not write that
  // name back over the new one.
  await rename("Hai");
  await stored();
  const names = await app.eval(async () => (await window.App.Projects.list()).map(({ name }) => name));
  expect([names[0], names.includes("Cũ"), await app.eval(() => window.App.project.comp.name)]).toEqual([
    "Mới",
    false,
    "Mới",
  ]);
});
