import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { HostDriver, startScreen, until } from "./host-driver";

/** Returns a minimal project document with one text layer. */
const film = (name: string) =>
  JSON.stringify({
    format: "Selvaro",
    version: 3,
    comp: { id: "C1", name, width: 640, height: 360, fps: 25, duration: 5 },
    layers: [{ id: "L1", type: "text", name: "Chữ", start: 0, dur: 2 }],
  });

describe.runIf(process.platform === "linux")("the editor in its own window", () => {
  let screen: Awaited<ReturnType<typeof startScreen>>;
  let app: HostDriver;

  beforeAll(async () => {
    screen = await startScreen();
    app = new HostDriver(screen.display, { editor: true });
    for (const name of ["Một", "Hai", "Ba"]) writeFileSync(join(app.home, `${name}.json`), film(name));
    writeFileSync(join(app.home, "Hỏng.kivrel"), "PK hỏng");
  });

  afterAll(async () => {
    await app?.close();
    screen?.close();
  });

  const open = () => app.run<string>("return App.Projects.homeOpen() ? '' : App.project.comp.name");
  const stored = () => app.run<string[]>("return (await App.Projects.list()).map(({ name }) => name).sort()");

  it("opens the files given at the start in turn, also after one that can't be read", async () => {
    app.start(["Một.json", "Hỏng.kivrel", "Hai.json"]);
    await until(async () => (await open()) === "Hai");
    await until(async () => (await stored()).join() === "Hai,Một");
  });

  it("shows the open project again when its file is opened, with all that was changed since", async () => {
    const path = join(app.home, "Phim.kivrel");
    app.answerDialog(path);
    await app.run(
      `await App.ProjectFile.save(true); App.project.layers[0].name = "Chưa có trong tệp"; App.markDirty()`,
    );
    const cards = (await stored()).length;
    await app.ended(app.start([path]));
    await app.run(`await App.NativeApp.openPath(${JSON.stringify(path)})`);
    expect(await app.run("return App.project.layers[0].name")).toBe("Chưa có trong tệp");
    expect(await stored()).toHaveLength(cards);
  });

  it("plays, saves and exports by its keys, into the files that the user has chosen", async () => {
    await app.key("space");
    await until(() => app.run("return App.state.time > 0.2"));
    await app.key("space");
    await until(() => app.run("return !App.state.playing"));

    const project = join(app.home, "Phim.kivrel");
    const { mtimeMs } = statSync(project);
    await app.key("ctrl+d");
    await app.key("ctrl+s");
    await until(() => statSync(project).mtimeMs > mtimeMs);

    const film = join(app.home, "Phim ra.mp4");
    app.answerDialog(film);
    await app.key("ctrl+m");
    await until(() => app.run("return document.activeElement.innerText === 'Bắt đầu xuất'"));
    await app.key("Return");
    const status = "return document.querySelector('.export-status')?.innerText";
    await until(async () => /^Xong! .*Phim ra\.mp4/.test(await app.run(status)));
    expect(readFileSync(film, "latin1").slice(4, 8)).toBe("ftyp");
    await app.key("Escape");
  });

  it("opens the chat with support in the user's own browser, once, also from the framed guide", async () => {
    await app.run(`App.Support.guide();
      const frame = document.querySelector(".kivrel-guide-frame");
      await new Promise((done) => frame.addEventListener("load", done));
      frame.contentDocument.querySelector("a[data-support]").click();
      document.querySelector(".dlg-foot .btn.primary").click()`);
    await until(() => app.read("opened-links"));
    // Opens the link once more. If the click above had opened it twice, the list would have three entries by then.
    await app.run("await App.Support.open()");
    const { url } = await app.run<{ url: string }>("return { url: App.Support.url }");
    expect(app.read("opened-links").trim().split("\n")).toEqual([url, url]);
  });

  it("closes without a question right after a change, and keeps it", async () => {
    // Closes the window twice: first with a change that is not stored anywhere yet, then with a change that counts as
    // saved to a file.
    for (const name of ["Vừa đổi", "Đã có trong tệp"]) {
      await app.touch();
      await app.run(
        `App.edit("Tên", () => { App.project.layers[0].name = "${name}" });
        App.markDirty(${name === "Vừa đổi"})`,
      );
      await app.key("alt+F4");
      expect(await app.ended()).toBe(0);

      app.start();
      await until(() => app.run("return App.Projects.homeOpen()"));
      await app.run(`const [{ id }] = await App.Projects.list(); await App.Projects.open(id)`);
      expect(await app.run("return App.project.layers[0].name")).toBe(name);
    }
  });

  it("asks before it closes while the library copies media; the next start copies them from the project's file", async () => {
    app.answerDialog(join(app.home, "Phim.kivrel"));
    await app.run(`const { library } = svlNative;
      const { write } = library;
      library.write = (id, change, ...rest) => change.keep ? write(id, change, ...rest) : new Promise(() => {});
      const picture = await new Promise((done) => document.createElement("canvas").toBlob(done));
      await App.importFiles([new File([picture, new Uint8Array(1e7)], "lớn.png", { type: "image/png" })]);
      await App.ProjectFile.save()`);
    await app.touch();
    await app.key("alt+F4");
    await until(() => app.run("return !document.body.contains(document.activeElement)"));
    for (const key of ["Tab", "Return"]) await app.key(key);
    expect(await app.ended()).toBe(0);

    app.start();
    const copied = `const [{ id, assets }] = await App.Projects.list();
      return Object.keys(await svlNative.library.files(id, Object.values(assets))).length`;
    await until(async () => (await app.run(copied)) === 1);
    await app.run("const [{ id }] = await App.Projects.list(); await App.Projects.open(id)");
  });

  it("proposes the file to which a project was saved before the last start", async () => {
    app.answerDialog(null);
    expect(await app.run("return [App.ProjectFile.handle, await App.ProjectFile.save()]")).toEqual([
      null,
      false,
    ]);
    expect(app.read("dialog-arguments").split("\n")).toContain(`--filename=${join(app.home, "Phim.kivrel")}`);
  });

  it("asks before a file takes the place of work that can't be stored", async () => {
    await app.run(`const { fetch } = window;
      window.fetch = async (address, options) => {
        if (options?.method === "POST") throw new DOMException("Đầy", "QuotaExceededError");
        return fetch(address, options);
      }`);
    await app.run(`App.edit("Tên", () => { App.project.layers[0].name = "Chỉ ở đây" })`);
    await app.ended(app.start(["Ba.json"]));
    const question = await until(() =>
      app.run<string>(`return document.querySelector(".dlg-body")?.innerText`),
    );
    expect(question).toContain("Dự án hiện tại có thay đổi chưa lưu. Vẫn mở dự án khác?");
    await app.run(`document.querySelector(".dlg-foot .btn").click()`);
    expect(await app.run("return App.project.layers[0].name")).toBe("Chỉ ở đây");
  });
});
