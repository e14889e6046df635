import { execFileSync } from "node:child_process";
import { appendFileSync, copyFileSync, mkdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { media } from "./driver";
import { HostDriver, startScreen, until } from "./host-driver";

/**
 * Fills a small disk on which the desktop program stores its data. Every project has to survive. The test must be
 * allowed to mount a disk, and takes long: the browser looks for data to delete five minutes after its start.
 *
 * KIVREL_FULL_DISK=10 npm test -- tests/full-disk.walk.ts
 */
const minutes = Number(process.env.KIVREL_FULL_DISK ?? 0);
const TIMEOUT_MS = (minutes + 3) * 60_000;

const MAKE_PROJECTS = `for (const name of ["Phim", "Hình"]) {
    await App.Projects.create();
    const file = new File([await (await fetch("phim.mp4")).blob()], "phim.mp4", { type: "video/mp4" });
    await App.importFiles([file], { add: true });
    const edit = App.Draw.begin(App.Project.addLayer("drawing"));
    edit.ctx.fillStyle = "#f80";
    edit.ctx.fillRect(0, 0, 320, 180);
    App.Draw.end(edit, "Tô");
    App.project.comp.name = name;
    if (!(await App.Projects.save(true))) throw new Error("not stored");
  }`;

/** Opens every project and returns its contents. */
const READ_PROJECTS = `const found = [];
  for (const { id, name } of await App.Projects.list()) {
    await App.Projects.open(id);
    await App.ProjectFile.settled();
    const film = (await App.Media.list()[0].file.arrayBuffer()).byteLength;
    const { rt } = App.project.layers.find(({ type }) => type === "drawing");
    const pixel = [...rt.canvas.getContext("2d").getImageData(9, 9, 1, 1).data].join();
    found.push([name, film, pixel, App.project.layers.map((layer) => layer.name).join("+")].join(" "));
  }
  return found.sort()`;

const NOTICES = `return [...document.querySelectorAll("#toasts > *")].map((el) => el.textContent).join("\\n")`;

describe.runIf(minutes > 0)("a full disk", () => {
  let screen: Awaited<ReturnType<typeof startScreen>>;
  let app: HostDriver;
  let disk: string;
  let before: string[];

  /** Writes to the disk until not a single byte is free. */
  const fill = () => {
    try {
      for (;;) appendFileSync(join(disk, "ballast"), Buffer.alloc(4096));
    } catch {
      // The disk is full.
    }
  };
  const free = () => rmSync(join(disk, "ballast"));
  const begin = async () => {
    app.start();
    await until(() => app.run("return App.ready && App.Projects.homeOpen()"));
  };
  const end = async () => {
    app.host.kill("SIGTERM");
    await app.ended();
    await until(() => app.browserGone());
  };

  beforeAll(async () => {
    screen = await startScreen();
    app = new HostDriver(screen.display, { editor: true });
    copyFileSync(media("clip.mp4"), join(app.home, "program/web/phim.mp4"));
    disk = join(app.home, "disk");
    mkdirSync(disk);
    execFileSync("mount", ["-t", "tmpfs", "-o", "size=150m", "tmpfs", disk]);
    // Only these two folders lie on the small disk. The host's settings don't, because the page passes its answers to
    // the test through them.
    mkdirSync(app.data, { recursive: true });
    for (const name of ["library", "browser"]) {
      mkdirSync(join(disk, name));
      symlinkSync(join(disk, name), join(app.data, name));
    }
    await begin();
    await app.run(MAKE_PROJECTS);
    before = await app.run(READ_PROJECTS);
  });

  afterAll(async () => {
    app.host.kill("SIGKILL");
    await until(() => app.browserGone());
    execFileSync("umount", ["-l", disk]);
    await app.close();
    screen.close();
  });

  it(
    "while the editor runs costs nothing, and what could not be stored is stored when there is room",
    async () => {
      expect(before.length).toBe(2);
      fill();
      await app.run(`App.edit("Tên", () => { App.project.layers[0].name = "khi đầy" })`);
      await until(async () => (await app.run<string>(NOTICES)).includes("Không tự lưu được dự án"));
      await pause(minutes * 60_000);
      free();
      await until(() => app.run("return !App.state.dirty"));
      const after = await app.run<string[]>(READ_PROJECTS);
      expect(after.filter((text) => before.includes(text)).length).toBe(1);
      expect(after.filter((text) => text.includes("khi đầy")).length).toBe(1);
      before = after;
    },
    TIMEOUT_MS,
  );

  it(
    "before the start costs nothing",
    async () => {
      await end();
      fill();
      app.start();
      await pause(minutes * 60_000);
      free();
      await end();
      await begin();
      expect(await app.run(READ_PROJECTS)).toEqual(before);
    },
    TIMEOUT_MS,
  );
});
