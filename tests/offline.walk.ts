/*
 * Publishes successive versions of the built program on a local server and checks how an open page
 * and its service worker deal with them. The program is copied to a temporary folder, where
 * `deploy` changes it and `start` and `stop` switch the network on and off. The tests share one
 * page and run in order: the version that one test ends with is the one the next expects. `served`
 * tells which version the page itself runs, while `versions` tells what the worker holds, and the
 * two can differ. `reloaded` surrounds each action that should replace the page.
 */
import { cp, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import type { Server } from "node:http";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { version } from "../package.json";
import { offlineFiles } from "../scripts/lib/pages.mjs";
import { serve } from "../scripts/lib/serve.mjs";
import type { CacheInfo } from "../web/plugins/touch/offline/messages";
import { Driver } from "./driver";

let folder: string;
let site: string;
let server: Server;
/**
 * Zero lets the system choose a free port. `start` then keeps the chosen number for later starts,
 * because service workers and caches belong to an origin, and another port would be another
 * origin.
 */
let port: number;
let app: Driver;

const start = async () => {
  ({ server } = await serve(site, port));
  port = (server.address() as { port: number }).port;
};
const stop = async () => {
  // `close` waits for open connections to end, so connections that the browser keeps alive are cut
  // first.
  server.closeAllConnections();
  await new Promise((done) => server.close(done));
};

const BRUSH = "brushes/light/vet-sang.vqbrush";

/** Publishes another version on the test's server: another page and another brush. */
async function deploy(version: string): Promise<void> {
  const page = join(site, "index.html");
  const html = await readFile(page, "utf8");
  // The first deployment has no attribute to replace, so the second alternative matches the empty
  // place after `<html` and inserts one. Later both alternatives fit at that place. The attribute
  // is tried first, which replaces it instead of adding another.
  await writeFile(page, html.replace(/ data-version=".*?"|(?<=<html)/, ` data-version="${version}"`));
  await writeFile(join(site, BRUSH), version);
  // The build step that lists the files is run by hand, after the page and the brush have changed,
  // so that the list describes their new content. The version is written into the list afterwards,
  // because this step creates the list anew.
  (offlineFiles.writeBundle as (options: { dir: string }) => void)({ dir: site });
  const list = join(site, "offline-files.js");
  const text = await readFile(list, "utf8");
  await writeFile(list, text.replace(/"version": ".*?"/, `"version": "${version}"`));
}

/** Looks for a new version and returns what the program says about it. */
async function lookForUpdate(): Promise<string | null> {
  await app.eval(() => {
    // An answer from an earlier search would match the locator below and could be returned in
    // place of the new one.
    for (const earlier of document.querySelectorAll(".toast")) earlier.remove();
    window.App.runCommand("app.pwa");
  });
  await app.page.locator(".pwa-row .btn", { hasText: "Kiểm tra bản mới" }).click();
  // The answer appears only when the download of the new version has ended.
  const answer = app.page.locator(".toast", { hasText: /^(Có bản mới|Đang dùng|Không kiểm tra được)/ });
  const text = await answer.last().textContent();
  await app.page.click(".dlg-foot .btn.primary");
  return text;
}

const info = () => app.eval(() => window.App.PWA!.swInfo()) as Promise<CacheInfo | null>;
/**
 * The page carries its version in its own markup, so this shows what is running now, not what has
 * been downloaded.
 */
const served = () => app.eval(() => document.documentElement.dataset.version);
const controlled = () => app.page.waitForFunction(() => navigator.serviceWorker.controller !== null);
/** Returns the versions that the service worker knows, without their build numbers. */
async function versions() {
  const { current, previous, pinned, caches } = (await info())!;
  // Takes off the prefix and the part after the last hyphen: "svl-2-ab12" becomes "2". A missing
  // name stays null.
  const short = (name: string | null) => name?.replace(/^svl-(.*)-\w+$/, "$1") ?? null;
  return { current: short(current), previous: short(previous), pinned: short(pinned), caches: caches.length };
}
const reloaded = async (work: () => Promise<unknown>) => {
  // The wait for the load event is set up before the work begins, since the reload may follow at
  // once. Afterwards the program has to be ready and under the control of a worker, or the next
  // check could read a half-started page.
  const loaded = app.page.waitForEvent("load");
  await work();
  await loaded;
  await app.page.waitForFunction(() => window.App?.ready);
  await controlled();
};

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "kivrel-"));
  site = join(folder, "site");
  port = 0;
  await cp(join(dirname(fileURLToPath(import.meta.url)), "../dist/web"), site, { recursive: true });
  // The first version is published before the server starts, so the first visit already finds a
  // page with a version and a matching list.
  await deploy("1");
  await start();
  app = await Driver.open({ url: `http://127.0.0.1:${port}/`, roundTrip: false });
});

afterAll(async () => {
  // If the setup failed early, there may be no page and no running server. Both cases are
  // tolerated, so that the folder is still removed.
  await app?.close();
  await stop().catch(() => {});
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

test("after one visit the program starts without a network, and every file of it is there", async () => {
  await controlled();
  expect(await versions()).toEqual({ current: "1", previous: null, pinned: null, caches: 1 });
  await stop();
  const failed: string[] = [];
  // Collects requests that fail from here on. The list is compared after the reload and the
  // fetches below have gone through the worker.
  app.page.on("requestfailed", (request) => failed.push(request.url()));
  await app.load();
  const files = await app.eval(async () => {
    const text = await (await fetch("offline-files.js")).text().catch(() => "");
    // Opens the first cache that isn't "svl-meta" and takes the addresses stored in it. Each one
    // is then fetched while the server is down.
    const names = [
      ...(await (await caches.open((await caches.keys()).find((name) => name !== "svl-meta")!)).keys()),
    ];
    const answers = await Promise.all(names.map(async ({ url }) => (await fetch(url)).ok));
    return [text.length, names.length, answers.every(Boolean)];
  });
  // `every` is true for an empty list, so the number of files is checked as well.
  expect(files[1]).toBeGreaterThan(15);
  // The browser itself asks the server for the worker script to look for an update. That request
  // can't succeed here and is left out.
  expect([files[2], failed.filter((url) => !url.endsWith("sw.js"))]).toEqual([true, []]);
  expect(await app.eval(async () => (await fetch("không-có.png")).status)).toBe(504);
  // Without a network, every address that the user opens shows the editor. Only a page inside a frame shows its own
  // content.
  await app.page.goto(`${app.url}phim?x=2`);
  await app.page.waitForFunction(() => window.App?.ready);
  const framed = await app.eval(async () => {
    const frame = document.createElement("iframe");
    frame.src = "/plugins/capture/screen/overlay.html";
    // The listener is attached before the frame enters the document, so its load event can't be
    // missed.
    const loaded = new Promise((done) => frame.addEventListener("load", done));
    document.body.append(frame);
    await loaded;
    return (
      frame.contentDocument!.getElementById("app") === null && frame.contentDocument!.body.innerHTML !== ""
    );
  });
  expect(framed).toBe(true);
  // Answers of server programs aren't cached, because they change.
  expect(await app.eval(() => fetch("/api/x").then(String, () => "no network"))).toBe("no network");
  expect(await lookForUpdate()).toContain("Không kiểm tra được bản mới");
  // The server returns on the same port, because the next test needs it.
  await start();
});

test("a version that doesn't arrive whole leaves the program as it is, also without a network", async () => {
  await deploy("2");
  // The server still has the brush of the previous version.
  await writeFile(join(site, BRUSH), "1");
  // The list was made for a brush with the content "2", but the server delivers "1". The update
  // must be refused as a whole instead of mixing two versions.
  expect(await lookForUpdate()).toContain("Không kiểm tra được bản mới");
  await stop();
  await app.load();
  expect([await served(), (await versions()).current]).toEqual(["1", "1"]);
  await start();
});

test("a new version waits until the work is safe; the one before stays and can be taken again", async () => {
  await app.load();
  await app.eval(
    () => void window.App.edit("Thêm", () => window.App.Project.addLayer("text", { name: "Chữ" })),
  );
  // A second window stays on version 1 during the whole test. It shows what an old page still
  // receives after newer versions have taken over.
  const oldPage = await app.context.newPage();
  await oldPage.goto(app.url);
  await deploy("2");
  expect(await lookForUpdate()).toBe("Có bản mới");
  await app.page.waitForSelector("#svl-update");
  // The download is complete, but neither the page nor the worker changes before the user agrees.
  expect([await served(), (await versions()).current]).toEqual(["1", "1"]);
  await app.eval(() => {
    const { App } = window;
    const drawing = App.edit("Thêm", () => App.Project.addLayer("drawing", { name: "Vẽ" }));
    // The user goes on painting while the new version starts.
    navigator.serviceWorker.addEventListener("controllerchange", () => {
      const edit = App.Draw.begin(drawing);
      edit.ctx.fillRect(0, 0, 99, 99);
      App.Draw.grow(edit, 50, 50, 50);
      App.Draw.end(edit, "Tô");
    });
  });
  await reloaded(() => app.page.click("#svl-update .primary"));
  expect([await served(), await versions()]).toEqual([
    "2",
    { current: "2", previous: "1", pinned: null, caches: 2 },
  ]);
  // The project is brought back some time after the program is ready, so the check is repeated
  // until the layers appear.
  await expect
    .poll(() => app.eval(() => window.App.project.layers.map(({ name }) => name)))
    .toEqual(["Vẽ", "Chữ"]);
  await expect
    .poll(() => app.eval(() => window.App.Draw.painted(window.App.project.layers[0]!)))
    .toEqual({ x0: 0, y0: 0, x1: 99, y1: 99 });
  const brushIn = (page: Page) => page.evaluate(async (path) => (await fetch(path)).text(), BRUSH);
  // The same address gives two answers at the same time: each window gets the brush of the version
  // it was loaded with.
  expect([await brushIn(app.page), await brushIn(oldPage)]).toEqual(["2", "1"]);
  const backups = await app.eval(async () =>
    (await window.App.PWA!.listBackups()).map(({ reason, project }) => [reason, project !== null]),
  );
  // The reason names the version from package.json, not the number given to `deploy`.
  expect(backups).toEqual([[`Trước khi cập nhật từ v${version}`, true]]);

  // `void` keeps the call from returning its promise. The reload destroys the page, and waiting
  // for an answer from it would fail.
  await reloaded(() => app.eval(() => void window.App.PWA!.rollback()));
  expect([await served(), (await versions()).pinned]).toEqual(["1", "1"]);
  await reloaded(() => app.eval(() => void window.App.PWA!.unpin()));
  expect([await served(), (await versions()).pinned]).toEqual(["2", null]);

  // Going back once more pins version 1, so version 3 arrives while an old version is held.
  // Accepting it has to remove the pin.
  await reloaded(() => app.eval(() => void window.App.PWA!.rollback()));
  await deploy("3");
  await app.eval(() => window.App.PWA!.checkUpdate());
  await app.page.waitForSelector("#svl-update");
  await reloaded(() => app.page.click("#svl-update .primary"));
  // A window that still runs the first version loads some files only when they are needed. They stay available.
  expect([await served(), await versions(), await brushIn(oldPage)]).toEqual([
    "3",
    { current: "3", previous: "2", pinned: null, caches: 3 },
    "1",
  ]);
  await oldPage.close();
});

/** Returns what the user sees and works with, such as the selected layers and the size of the brush. */
const place = () =>
  app.eval(() => {
    const { App } = window;
    const { time, selection, tool, fg } = App.state;
    const brush = App.Brush.get("brush").size;
    return [
      App.Project.allLayers().length,
      App.project.nav,
      time,
      selection,
      tool,
      fg,
      brush,
      App.Viewer.zoom,
    ];
  });

test("only a page that nobody uses is reloaded for a new version, and then looks as before", async () => {
  await app.load();
  await app.eval(() => {
    const { App } = window;
    App.edit("Thêm", () => App.Project.addLayer("text", { name: "Ngoài" }));
    // A second composition is opened, so the restored page has to find its way back into it and
    // not just to the main one.
    App.Project.openComp(App.Project.createComp());
    const id = App.edit("Thêm", () => App.Project.addLayer("text", { name: "Trong" }).id);
    App.Engine.seek(1.5);
    App.setSelection([id]);
    App.setTool("brush");
    App.Brush.set("brush", "size", 77);
    App.state.fg = "#123456";
    App.Viewer.setZoom(1.25);
    // The waiting times are cut to one second, so the four seconds below are long enough for a
    // reload to happen if one were allowed.
    App.PWA!.AUTO_UPDATE_S = App.PWA!.IDLE_S = App.PWA!.IDLE_WITH_UNDO_S = 1;
  });
  const before = await place();
  await app.page.getByLabel("Tên lớp").fill("");
  // The name is left half typed, with the cursor still in the field. A reload during the wait
  // would lose it, and the full name at the end couldn't come about.
  await app.page.keyboard.type("Một câu d");
  await deploy("4");
  await app.eval(() => window.App.PWA!.checkUpdate());
  await app.page.waitForSelector("#svl-update");
  await app.page.waitForTimeout(4000);
  await app.page.keyboard.type("ài");
  // Nobody clicks the update here. Enter ends the typing, and the reload then has to follow by
  // itself.
  await reloaded(() => app.page.keyboard.press("Enter"));
  expect(await served()).toBe("4");
  await expect.poll(place).toEqual(before);
  expect(await app.eval(() => window.App.getSelectedLayer()!.name)).toBe("Một câu dài");
});

test("a selection path that is being drawn isn't thrown away, and a user who stays is left in place", async () => {
  await app.load();
  await app.eval(() => {
    const { App } = window;
    App.PWA!.AUTO_UPDATE_S = App.PWA!.IDLE_S = App.PWA!.IDLE_WITH_UNDO_S = 1;
    App.setTool("selpen");
  });
  for (const x of [300, 900]) {
    const { x: left, y: top } = await app.at(x, 300);
    await app.page.mouse.click(left, top);
  }
  await deploy("5");
  await app.eval(() => window.App.PWA!.checkUpdate());
  await app.page.waitForSelector("#svl-update");
  await app.page.waitForTimeout(4000);
  // Two clicks made two points. Both must still be there after four seconds, with version 4
  // running.
  expect([await served(), await app.eval(() => window.App.PixelSel!.penPath().pts.length)]).toEqual(["4", 2]);

  // Answers the question that the browser asks before leaving, and refuses to leave. It has to be
  // ready before the click that brings up the question.
  const stay = app.page.waitForEvent("dialog").then((question) => question.dismiss());
  await app.eval(() => {
    const ask = (event: Event) => event.preventDefault();
    window.addEventListener("beforeunload", ask);
    // The function that removes the listener is kept on `window`, because a later call into the
    // page can't reach this local variable.
    Object.assign(window, { stopAsking: () => window.removeEventListener("beforeunload", ask) });
  });
  await app.page.click("#svl-update .primary");
  await stay;
  // After the refusal no stored place may remain in the session.
  expect(await app.eval(() => sessionStorage.getItem("svl-place"))).toBeNull();
  // The page reloads as soon as nothing prevents it any more: neither a question before leaving the page nor an
  // unfinished selection path.
  await reloaded(() =>
    app.eval(() => {
      (window as unknown as { stopAsking(): void }).stopAsking();
      window.App.PixelSel!.penClear();
    }),
  );
  expect(await served()).toBe("5");
});

test("work that can't be put away is never thrown away by a reload that nobody asked for", async () => {
  await app.load();
  await app.eval(() => {
    const { App } = window;
    App.PWA!.AUTO_UPDATE_S = App.PWA!.IDLE_S = App.PWA!.IDLE_WITH_UNDO_S = 1;
    // Three ways of putting the work away are made to fail: one rejects, one returns false and one
    // reports "failed". The replacements last until the page is loaded again.
    App.ProjectFile.buildPackage = () => Promise.reject(new Error("đầy"));
    App.Projects.save = async () => false;
    App.Projects.saveDocument = async () => "failed";
    App.edit("Thêm", () => App.Project.addLayer("text", { name: "Chưa lưu" }));
  });
  await deploy("6");
  await app.eval(() => window.App.PWA!.checkUpdate());
  await app.page.waitForSelector("#svl-update");
  await app.page.waitForTimeout(4000);
  // The layer is still there and still marked as unsaved, so no reload has taken place.
  expect(await app.eval(() => [window.App.project.layers[0]?.name, window.App.state.dirty])).toEqual([
    "Chưa lưu",
    true,
  ]);
  // The offer stays visible, so the user can still decide about the new version.
  expect([await served(), await app.page.locator("#svl-update").isVisible()]).toEqual(["5", true]);
  // The work is still unsaved, so closing the page may bring up a question. It is accepted, so
  // that it can't hold up the end of the tests.
  app.page.once("dialog", (question) => void question.accept());
});
