/*
 * Breaks the running desktop program in different ways and checks that the user's work survives.
 * Processes are ended or killed, the browser's storage is deleted, and parts of the program are
 * removed while it runs. All tests use the same home folder and the real editor, and each one
 * leaves the program running for the next. Most of them make a change, cause the trouble, wait for
 * the page to be ready again and read the change back. Before a new start, the old host and its
 * browser must both be gone, because they use the same data folder.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { media } from "./driver";
import { HostDriver, startScreen, until } from "./host-driver";

/** Code that returns the colour in the middle of the viewer. */
const PIXEL = `const { canvas } = App.Engine;
  const { data } = canvas.getContext("2d").getImageData(canvas.width / 2, canvas.height / 2, 1, 1);
  return [...data].join()`;

describe.runIf(process.platform === "linux")("the desktop window in trouble", () => {
  let screen: Awaited<ReturnType<typeof startScreen>>;
  let app: HostDriver;

  beforeAll(async () => {
    screen = await startScreen();
    // The real editor is needed for projects, media and export. Drawing in the graphics process is
    // what gives the test that kills this process something to lose.
    app = new HostDriver(screen.display, { editor: true, card: true });
    app.start();
    await app.window("^Kivrel");
  });

  afterAll(async () => {
    await app?.close();
    screen?.close();
  });

  /** Makes a change that isn't stored yet. */
  const edit = (name: string) =>
    app.run(`if (App.Projects.homeOpen()) await App.Projects.create();
      const [layer] = App.project.layers.length ? App.project.layers : [App.Project.addLayer("text", {})];
      App.edit("Tên", () => { layer.name = ${JSON.stringify(name)} }); void 0`);

  /**
   * Waits until the condition is true in the reloaded page. Errors are ignored, because the page may reload once more
   * and lose the running code.
   */
  const untilTrue = (what: string) =>
    until(() => app.run(`return App.ready && ${what}`, 3000).catch(() => false));

  // Expects the start screen after a new start, opens the first project in the list and returns
  // the name of its first layer, which is the name that edit sets.
  const reopened = async () => {
    await untilTrue("App.Projects.homeOpen()");
    await app.run("const [{ id }] = await App.Projects.list(); await App.Projects.open(id)");
    return app.run("return App.project.layers[0].name");
  };

  it.each(["SIGTERM", "SIGINT", "SIGHUP"] as const)(
    "keeps the last change when %s ends it",
    async (signal) => {
      // The signal's name becomes the layer's name, so a value left from the round before can't
      // pass for the new one.
      await edit(signal);
      app.host.kill(signal);
      // A process that a signal kills outright has the exit code null. Zero means that the host
      // caught the signal and ended by itself, which gives it time to have the page's change
      // stored.
      expect(await app.ended()).toBe(0);
      await until(() => app.browserGone());
      app.start();
      expect(await reopened()).toBe(signal);
    },
  );

  it("keeps the last change when all processes end at once", async () => {
    await edit("không ai kịp lưu");
    // SIGKILL can't be caught, so nothing can be saved afterwards. The change must be stored
    // before the processes are killed.
    await until(() => app.run("return !App.state.dirty"));
    // Saves an arrangement of the editor's panels. The browser would write it to disk only half a minute later, so
    // the host must store a copy at once.
    await app.run(`App.UI.Workspace.save("Của tôi"); void 0`);
    // Asks the host for its own copy instead of asking the editor. A copy that doesn't exist yet
    // reads as empty text, so the code returns false and is run again.
    const kept = `
      const found = await svlNative.values.files("svl_workspaces_v1", ["text"]).catch(() => ({}));
      return ((await found.text?.text()) ?? "").includes("Của tôi")`;
    await until(() => app.run(kept));
    for (const pid of app.processes()) process.kill(pid, "SIGKILL");
    await until(() => app.browserGone());
    // The driver takes a new process as its host only when the old one is known to have ended.
    // Starting earlier would leave app.host on the dead process.
    await app.ended();
    app.start();
    expect(await reopened()).toBe("không ai kịp lưu");
    await until(() => app.run(`return App.UI.Workspace.list().includes("Của tôi")`));
  });

  it("keeps the library of characters and media in files of its own", async () => {
    // Reads the library anew and turns each item into one line, such as "clmot,một,true,1": id,
    // name without its extension, favourite mark and the text of the stored file.
    const listed = () =>
      app.run<string[]>(`const items = await App.CharLib.refresh();
        return Promise.all(items.map(async ({ id, name, fav, blobs }) => [id, name, fav, await blobs.media.text()].join()))`);
    // The second id contains a slash and two dots. Used unchanged as a file name, it would lead
    // out of its place in the folder.
    await app.run(`const save = (id, name, text) => App.CharLib.saveMedia({ id, file: new File([text], name, { type: "image/png" }) });
      await save("clmot", "một.png", "1");
      await save("cl-lạ/..", "hai.png", "hai");
      await App.CharLib.setFav("clmot"); void 0`);
    expect(await listed()).toEqual(["clmot,một,true,1", "cl-lạ/..,hai,false,hai"]);
    // Two items make exactly two entries, so the odd id has neither created a nested folder nor
    // ended up elsewhere.
    expect(readdirSync(join(app.data, "characters")).length).toBe(2);
    app.host.kill("SIGTERM");
    await app.ended();
    await until(() => app.browserGone());
    app.start();
    await untilTrue("true");
    expect(await listed()).toEqual(["clmot,một,true,1", "cl-lạ/..,hai,false,hai"]);
    await app.run(`for (const { id } of App.CharLib.list()) await App.CharLib.remove(id); void 0`);
    expect([await listed(), readdirSync(join(app.data, "characters"))]).toEqual([[], []]);
  });

  it("saves and loads again after the browser's network process has been replaced", async () => {
    const path = join(app.home, "phim.kivrel");
    app.answerDialog(path);
    // The service is found by the text in its command line. The save follows at once, without
    // waiting for a replacement, so it must cope with the gap.
    for (const pid of app.processes("network.mojom.NetworkService")) process.kill(pid, "SIGKILL");
    expect(await app.run("return App.ProjectFile.save(true)")).toBe(true);
    expect(existsSync(path)).toBe(true);
    for (const pid of app.processes("network.mojom.NetworkService")) process.kill(pid, "SIGKILL");
    // The reload ends the code that asks for it, so no result can be awaited. The mark on
    // globalThis disappears with the old page, and its absence shows that a new one has loaded.
    app.postCode("globalThis.old = 1; await svlNative.reload()");
    await untilTrue("!globalThis.old");
  });

  it("loses no picture when the browser's graphics process restarts", async () => {
    await app.run(`await App.Projects.create();
      App.Project.setComp({ width: 640, height: 360 })`);
    // The colour counts only when the engine has nothing left to draw. Otherwise a picture from
    // before the last change could be taken for the result.
    const shows = (color: string) =>
      until(async () => (await app.run(PIXEL)) === color && !(await app.run("return App.Engine._dirty")));
    // The colour #f80 is short for #ff8800, which reads back as 255,136,0 with the full alpha of
    // 255.
    await app.run(`const edit = App.Draw.begin(App.Project.addLayer("drawing"));
      edit.ctx.fillStyle = "#f80";
      edit.ctx.fillRect(0, 0, 640, 360);
      App.Draw.grow(edit, 320, 180, 400);
      App.Draw.end(edit, "Tô")`);
    await shows("255,136,0,255");
    // The listener must stand before the process is killed, or the event could pass unheard and
    // the wait below would never end.
    await app.run(`globalThis.back = false; App.once("graphics:restored", () => { back = true })`);
    for (const pid of app.processes("--type=gpu-process")) process.kill(pid, "SIGKILL");
    await until(() => app.run("return back"));
    await shows("255,136,0,255");
    // The steps in the history must survive the restart as well: undo has to give the black
    // picture and redo the orange one.
    await app.run("App.History.undo()");
    await shows("0,0,0,255");
    await app.run("App.History.redo()");
    await shows("255,136,0,255");
  });

  it("loads a crashed page again, with its project", async () => {
    await edit("trước khi hỏng");
    // A killed page can't store anything more, so the save has to succeed first.
    await until(() => app.run("return App.Projects.save()"));
    for (const pid of app.processes("--type=renderer")) process.kill(pid, "SIGKILL");
    // After a crash the project must open again by itself, without the start screen that a new
    // start of the program shows.
    await untilTrue("!App.Projects.homeOpen() && App.project.layers[0]?.name");
    expect(await app.run("return App.project.layers[0].name")).toBe("trước khi hỏng");
  });

  /** Closes the window, deletes the data that the browser has stored for the page, and opens the window again. */
  const loseBrowserStorage = async () => {
    app.host.kill("SIGTERM");
    await app.ended();
    await until(() => app.browserGone());
    // Deleted only after the browser has gone, because a running browser keeps these folders open
    // and could write to them again.
    for (const name of ["IndexedDB", "Local Storage", "File System"])
      rmSync(join(app.data, "browser/Default", name), { recursive: true, force: true });
    app.start();
    await untilTrue("App.Projects.homeOpen()");
  };

  it("keeps projects with drawings and media when the browser loses all its storage", async () => {
    const film = readFileSync(media("clip.mp4"));
    // Placed among the page's own files, the film can be fetched by the page and imported as a
    // File, without a file dialog.
    writeFileSync(join(app.home, "program/web/phim.mp4"), film);
    const id = await app.run<string>(`await App.Projects.create();
      const file = new File([await (await fetch("phim.mp4")).blob()], "phim.mp4", { type: "video/mp4" });
      await App.importFiles([file], { add: true });
      const edit = App.Draw.begin(App.Project.addLayer("drawing"));
      edit.ctx.fillStyle = "#f80";
      edit.ctx.fillRect(0, 0, 640, 360);
      App.Draw.end(edit, "Tô");
      await App.Projects.save();
      return App.Projects.current`);
    await loseBrowserStorage();
    expect(await app.run(`return App.Projects.open("${id}")`)).toBe(true);
    // The film is read only after this wait. Its length must equal that of the source, so a file
    // restored in part fails the check.
    await app.run("await App.ProjectFile.settled()");
    expect(await app.run("return App.Media.list()[0].file.arrayBuffer().then((all) => all.byteLength)")).toBe(
      film.length,
    );
    // Reads the drawing layer's own canvas and not the viewer. The point 9, 9 lies inside the
    // filled area of 640 by 360.
    const pixel = `const { rt } = App.project.layers.find(({ type }) => type === "drawing");
      return [...rt.canvas.getContext("2d").getImageData(9, 9, 1, 1).data].join()`;
    expect(await app.run(pixel)).toBe("255,136,0,255");
    // The browser's storage is deleted a second time, now after a save. The project must still find its media files.
    await edit("sau khi mất");
    expect(await app.run("return App.Projects.save()")).toBe(true);
    await loseBrowserStorage();
    expect(await app.run(`return App.Projects.open("${id}")`)).toBe(true);
    expect(await app.run("return App.Media.list()[0].missing")).toBe(false);
  });

  it("still exports films when a new version has replaced its files", async () => {
    // The removed parts are never put back, so this test stands last.
    await edit("phim");
    // A page reads these parts of the program only when it needs them.
    for (const part of ["web/assets", "page.js", "files.js"])
      rmSync(join(app.home, "program", part), { recursive: true });
    // A duration of 0.2 seconds keeps the export short. The size is returned because results
    // travel as JSON, which can't carry a Blob.
    const size = `App.project.comp.duration = 0.2;
      return (await App.runExporter("video")).blob.size`;
    expect(await app.run(size)).toBeGreaterThan(1000);
  });
});
