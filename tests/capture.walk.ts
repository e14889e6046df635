import { mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, it, test } from "vitest";
import { serve } from "../scripts/lib/serve.mjs";
import { Driver } from "./driver";
import { HostDriver, startScreen, until } from "./host-driver";

describe.runIf(process.platform === "linux")("capturing the screen in a browser", () => {
  let screen: Awaited<ReturnType<typeof startScreen>>;
  let user: Driver;

  beforeAll(async () => {
    screen = await startScreen();
    user = await Driver.open({ display: screen.display, roundTrip: false });
  });

  afterAll(async () => {
    await user?.close();
    screen?.close();
  });

  async function chooseRegion(): Promise<void> {
    await user.page.locator(".svl-rec-preview").waitFor();
    const { width, height } = await user.eval(() => ({ width: innerWidth, height: innerHeight }));
    await user.drag({ x: width * 0.3, y: height * 0.4 }, { dx: width * 0.3, dy: height * 0.2 });
  }

  it("brings a screenshot of the dragged region into the film", async () => {
    await user.menu("Tệp", "Chụp màn hình");
    await user.click(".dlg-foot .btn.primary");
    await chooseRegion();
    await user.said("Đã chụp và thêm vào thư viện + timeline");
    expect(await user.steps()).toHaveLength(1);
  });

  it("records until the small window's button is pressed; the film plays after saving and loading", async () => {
    await user.menu("Tệp", "Quay màn hình...");
    await user.click(".dlg-foot .btn.primary");
    await chooseRegion();
    const bar = await until(() => {
      const windows = [user.page, ...user.context.pages()];
      return windows.find((page) => page !== user.page && page.url() === "about:blank");
    });
    // The film arrives in pieces, which last a second or more.
    await user.page.waitForFunction(() => (window.App.Record.current?.chunks.length ?? 0) > 1);
    await bar.getByText("Dừng", { exact: true }).click();
    await user.said("Đã lưu QuayManHinh-");
    const film = await user.eval(async () => {
      const { App } = window;
      App.Project.loadJSON(JSON.parse(JSON.stringify(App.Project.toJSON())), { quiet: true });
      const { duration, width, height } = App.Media.list().find(({ kind }) => kind === "video")!;
      return { duration, even: (width % 2) + (height % 2) === 0, comp: App.project.comp.duration };
    });
    expect(film.duration).toBeGreaterThan(1);
    expect(film.duration).toBeLessThan(30);
    expect(film).toMatchObject({ even: true });
    expect(film.comp).toBeGreaterThanOrEqual(film.duration - 0.05);
  });
});

test.runIf(process.platform === "linux")(
  "a recording that is cut off by the browser's end is offered at the next start",
  async () => {
    const screen = await startScreen();
    const served = await serve(join(import.meta.dirname, "../dist/web"));
    const profile = mkdtempSync(join(tmpdir(), "kivrel-capture-"));
    const start = (home = false) =>
      Driver.open({ display: screen.display, url: served.url, profile, home, roundTrip: false });
    let user = await start();
    try {
      await user.menu("Tệp", "Quay màn hình...");
      await user.page.locator(".record-choice input").first().uncheck();
      await user.click(".dlg-foot .btn.primary");
      await user.page.waitForFunction(() => (window.App.Record.current?.chunks.length ?? 0) > 2);
      await user.kill();
      user = await start(true);
      await user.page.locator(".dlg").getByText("Khôi phục", { exact: true }).click();
      await user.said("Đã lưu QuayManHinh-");
      const length = await user.eval(async () => {
        const folder = await navigator.storage.getDirectory();
        for await (const [name, handle] of folder.entries()) {
          if (!name.startsWith("QuayManHinh-")) continue;
          const file = await (handle as FileSystemFileHandle).getFile();
          const [item] = await window.App.Media.importFiles([file]);
          return item?.duration;
        }
        return 0;
      });
      expect(length).toBeGreaterThan(1.5);
    } finally {
      await user.close();
      served.server.close();
      screen.close();
      rmSync(profile, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
    }
  },
);

describe.runIf(process.platform === "linux")("capturing the screen in the desktop window", () => {
  let screen: Awaited<ReturnType<typeof startScreen>>;
  let app: HostDriver;

  beforeAll(async () => {
    screen = await startScreen();
    app = new HostDriver(screen.display, { editor: true, sharing: true });
    mkdirSync(join(app.home, "Quay"));
    app.answerDialog(join(app.home, "Quay"));
    app.start();
    await until(() => app.run("return App.Projects.homeOpen()"));
    await app.run("await App.Projects.create()");
  });

  afterAll(async () => {
    await app?.close();
    screen?.close();
  });

  /**
   * Returns the ids and widths of the visible windows. The recording bar has the editor's title too, but is narrow.
   */
  const visibleWindows = () =>
    app
      .xdotool("search", "--onlyvisible", "--name", "^Kivrel — ")
      .split("\n")
      .filter(Boolean)
      .map((id) => [id, Number(/Geometry: (\d+)/.exec(app.xdotool("getwindowgeometry", id))?.[1])] as const);
  const editorSeen = () => visibleWindows().some(([, width]) => width > 1000);
  const bar = () => until(() => visibleWindows().find(([, width]) => width < 500)?.[0]);
  const recording = () => app.run<boolean>("return App.Record.busy");

  /** Clicks with the real mouse, because browsers share a screen only after a real click. */
  async function press(mode: string): Promise<void> {
    const [x, y] = await app.run<number[]>(`
      App.Record.open("${mode}");
      const { x, y, width, height } = document.querySelector(".dlg-foot .btn.primary").getBoundingClientRect();
      return [screenX + x + width / 2, screenY + outerHeight - innerHeight + y + height / 2]`);
    app.xdotool("mousemove", `${Math.round(x!)}`, `${Math.round(y!)}`, "click", "1");
  }

  /** Starts a screen recording. Selects the region to record by dragging the mouse across the screen. */
  async function record(): Promise<void> {
    await press("record");
    await app.window("Chọn vùng");
    await until(() => !editorSeen());
    // The window appears before its content. Like a user, the test drags again if nothing has happened.
    while (app.xdotool("search", "--onlyvisible", "--name", "Chọn vùng")) {
      app.xdotool("mousemove", "300", "200", "mousedown", "1");
      for (const place of ["400", "500", "600"]) app.xdotool("mousemove", place, place);
      app.xdotool("mouseup", "1");
      await pause(700);
    }
    await until(recording);
  }

  it("hides the editor, records the region and comes back as it was", async () => {
    const size = "return [outerWidth, outerHeight]";
    const before = await app.run(size);
    await record();
    const small = await bar();
    // A second start of the program hands its files to the first one. It must not show the hidden editor.
    await app.ended(app.start());
    await pause(1500);
    expect(editorSeen()).toBe(false);
    // Clicks the last button of the bar, "Dừng", which ends the recording.
    app.xdotool("mousemove", "--window", small, "360", "65", "click", "1");
    await until(editorSeen);
    await until(() => app.run("return App.Media.list().length"));
    const film = await app.run(
      "const [{ width, height, duration }] = App.Media.list(); return { width, height, duration }",
    );
    expect(film).toMatchObject({ width: 300, height: 400 });
    expect(readdirSync(join(app.home, "Quay"))).toHaveLength(1);
    await until(async () => `${await app.run(size)}` === `${before}`);
  });

  it("keeps the bar out of a recording of the whole screen; the editor's window pauses and ends it", async () => {
    await app.run(`localStorage.setItem("svl.recordOpts", JSON.stringify({ sys: false, region: false }))`);
    const count = await app.run<number>("return App.Media.list().length");
    await press("record");
    await until(recording);
    await until(() => !editorSeen());
    await until(() => app.run(`return /● 00:0[1-9]/.test(document.title)`));
    expect(visibleWindows()).toEqual([]);
    // Activates the window as a click in the taskbar does.
    const [id] = app.xdotool("search", "--name", "^Kivrel — ").split("\n");
    app.xdotool("windowactivate", id!);
    await until(() => app.run("return App.Record.current?.paused"));
    await until(editorSeen);
    await app.run(`document.querySelectorAll("#svl-rec-bar button")[1].click()`);
    await until(() => !editorSeen());
    await until(() => app.run("return App.Record.current?.paused === false"));
    app.xdotool("windowactivate", id!);
    await until(() => app.run("return App.Record.current?.paused"));
    await app.run("App.Record.stop()");
    await until(() => app.run(`return App.Media.list().length === ${count + 1}`));
    expect(await app.run("return document.title")).not.toContain("●");
    await app.run(`localStorage.removeItem("svl.recordOpts")`);
  });

  it("brings the editor back with its own bar when the small window is closed", async () => {
    const count = await app.run<number>("return App.Media.list().length");
    await record();
    app.xdotool("windowfocus", "--sync", await bar(), "key", "alt+F4");
    await until(editorSeen);
    expect(await app.run(`return document.getElementById("svl-rec-bar").textContent`)).toContain("Dừng");
    await app.run("App.Record.stop()");
    await until(() => app.run(`return App.Media.list().length === ${count + 1}`));
  });
});
