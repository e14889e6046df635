/*
 * Checks what the desktop host does for a page: its window, file dialogs, file access, links,
 * questions before leaving, and saves that are cut off. A small test page takes the editor's place
 * and calls svlNative, while the tests prepare the fake dialog's answer and then inspect the
 * page's result, the recorded arguments or the disk. All tests share one home folder and, until
 * the one that closes the window, one run of the program. Their order matters: files passed at the
 * first start, folders chosen in dialogs and phim.kivrel are all used by later tests.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { HostDriver, startScreen, until } from "./host-driver";

/**
 * 1 << 20 is 1,048,576 bytes, so the chunks of 8 * MIB in the last test hold 8,388,608 bytes each.
 */
const MIB = 1 << 20;

describe.runIf(process.platform === "linux")("the desktop window", () => {
  let screen: Awaited<ReturnType<typeof startScreen>>;
  let app: HostDriver;

  beforeAll(async () => {
    screen = await startScreen();
    app = new HostDriver(screen.display);
    writeFileSync(join(app.home, "đầu.KIVREL"), "1");
    writeFileSync(join(app.home, "ghi chú.txt"), "");
    // Of the three names only the first may reach the page: its ending counts in capitals too, the
    // second isn't a project, and the third doesn't exist.
    app.start(["đầu.KIVREL", "ghi chú.txt", "không có.kivrel"]);
    await app.window("^Kivrel — Phim$");
  });

  afterAll(async () => {
    await app?.close();
    screen?.close();
  });

  /** Opens the Save dialog and answers with a path. */
  async function choose(path: string, options: object = {}): Promise<unknown> {
    // The answer must be in place before the dialog opens, because the fake program prints it as
    // soon as it starts. Later tests also use this to gain access to a path.
    app.answerDialog(path);
    return app.run(`return svlNative.saveDialog(${JSON.stringify(options)})`);
  }

  it("gives the page its bridge and nothing else of the host", async () => {
    // The page must look like one in an ordinary browser, with navigator.webdriver false, and must
    // not see the host's own channel. An embedded frame must not even get the bridge.
    const seen = await app.run(`return {
      title: document.title, driven: navigator.webdriver, secure: isSecureContext,
      post: typeof kivrelHost, frame: await new Promise((done) => {
        const frame = Object.assign(document.createElement("iframe"), { srcdoc: "x" });
        frame.onload = () => done([typeof frame.contentWindow.svlNative, typeof frame.contentWindow.kivrelHost]);
        document.body.append(frame);
      }) }`);
    expect(seen).toEqual({
      title: "Phim",
      driven: false,
      secure: true,
      post: "undefined",
      frame: ["undefined", "undefined"],
    });
  });

  it("fills the screen with the editor alone, and gets no smaller than it can be used", async () => {
    const size = () => app.run<number[]>("return [outerWidth, outerHeight]");
    // The virtual screen is 1400 pixels wide, so this width means that the window fills it.
    await until(async () => (await size())[0] === 1400);
    // The window has no browser toolbar above the page.
    expect(await app.run("return outerHeight - innerHeight")).toBe(0);
    // A double click at the top edge takes the window out of its full size. Only then can the next
    // step resize it.
    app.xdotool("mousemove", "700", "8", "click", "--repeat", "2", "--delay", "60", "1");
    await until(async () => (await size())[0]! < 1400);
    // The request for 500 by 300 must end at the smallest permitted size, 900 by 600.
    app.xdotool("windowsize", await app.window("^Kivrel — Phim$"), "500", "300");
    await until(async () => `${await size()}` === "900,600");
  });

  it("keeps files until the page asks, then sends them as they come", async () => {
    const folder = join(app.home, "dự án");
    mkdirSync(folder);
    for (const name of ["một.kivrel", "hai.json"]) writeFileSync(join(folder, name), name);
    const first = join(app.home, "đầu.KIVREL");
    // The second process hands its file to the running host and exits. The relative name must be
    // resolved against the folder where that process was started, not against the host's.
    await app.ended(app.start(["một.kivrel"], folder));
    expect(await app.run("return svlNative.pendingFiles()")).toEqual([first, join(folder, "một.kivrel")]);
    // Asking empties the list, so the page doesn't open the same file twice.
    expect(await app.run("return svlNative.pendingFiles()")).toEqual([]);

    await app.run("globalThis.come = []; svlNative.onOpenFile((path) => come.push(path))");
    expect(await app.ended(app.start(["hai.json", "một.kivrel"], folder))).toBe(0);
    // The files may arrive one after the other. The code returns false until both are there, which
    // keeps until polling.
    const come = await until(() => app.run<string[]>("return come.length > 1 && come"));
    expect(come).toEqual([join(folder, "hai.json"), join(folder, "một.kivrel")]);
    expect(await app.run(`return (await svlNative.fileAt(come[1])).text()`)).toBe("một.kivrel");
  });

  it("asks the system where to save, with names that no shell ever reads", async () => {
    // A shell that read this name would run touch and create a file x. The last test of all checks
    // that no such file exists in the home folder.
    const name = `a "b" $(touch x); c.png`;
    const path = join(app.home, "Ảnh ra", name);
    mkdirSync(join(app.home, "Ảnh ra"));
    const filters = [{ name: "PNG", extensions: ["png"] }];
    expect(await choose(path, { defaultPath: name, filters })).toEqual({ canceled: false, filePath: path });
    // No folder has been chosen yet, so the suggested name is placed in the home folder. After the
    // choice above, the next dialog starts in "Ảnh ra", even though that second dialog is
    // cancelled.
    expect(app.read("dialog-arguments").split("\n")).toContain(`--filename=${join(app.home, name)}`);

    app.answerDialog(null);
    const reply = await app.run(`return svlNative.saveDialog({ defaultPath: "phim.mp4" })`);
    expect(reply).toEqual({ canceled: true, filePath: null });
    expect(app.read("dialog-arguments")).toContain(`--filename=${join(app.home, "Ảnh ra", "phim.mp4")}\n`);
  });

  it("lets nothing be saved among the program's own data, and doesn't lead there", async () => {
    const refused = { canceled: true, refused: expect.stringContaining("dữ liệu riêng của Kivrel") };
    // Choosing a path in the dialog normally permits access to it, but not inside the program's
    // data folder. The reply counts as cancelled and carries a message for the user.
    expect(await choose(join(app.data, "library/phim.kivrel"))).toEqual({ ...refused, filePath: null });
    // The dialog program itself must run in the home folder, so that it doesn't offer the data
    // folder as its starting place.
    expect(app.read("dialog-folder")).toBe(`${app.home}\n`);
    app.answerDialog(app.data);
    const asked = await app.run(`return svlNative.openDialog({ properties: ["openDirectory"] })`);
    expect(asked).toEqual({ ...refused, filePaths: [] });
  });

  it("takes letters again when a dialog of the system has had the focus", async () => {
    const window = await app.window("^Kivrel — Phim$");
    await app.run(`globalThis.box = document.body.appendChild(document.createElement("input")); box.focus()`);
    app.answerDialog(null);
    // Not awaited yet, because the window has to lose and regain the focus while the dialog is
    // open.
    const answer = app.run(`return svlNative.saveDialog({ defaultPath: "x" })`);
    // The fake dialog has no window of its own. Minimising and activating the editor's window imitates a real dialog,
    // which returns the focus shortly before the host learns that the dialog has closed.
    await until(() => app.read("dialog-arguments").includes("/x\n"));
    app.xdotool("windowminimize", "--sync", window);
    app.xdotool("windowactivate", "--sync", window);
    await answer;
    // The letters reach the field only if the page has the focus again without a click.
    app.xdotool("type", "tu");
    await until(() => app.run("return box.value === 'tu'"));
    await app.run("box.remove()");
  });

  it("covers the page while a dialog of the system is open, and can end the dialog", async () => {
    // While this file exists, the fake dialog stays open for 600 seconds instead of cancelling
    // after 0.4, which leaves time to look at the covered page.
    const stays = join(app.home, "dialog-stays");
    writeFileSync(stays, "");
    app.answerDialog(null);
    // The promise is stored and not returned, because run would wait for a returned promise until
    // the dialog ends.
    await app.run(`globalThis.heard = 0; addEventListener("keydown", () => heard++);
      globalThis.answer = svlNative.saveDialog({ defaultPath: "lâu" })`);
    await until(() => app.read("dialog-arguments").includes("/lâu\n"));
    // The cover lies outside the body, so the page counts as covered when the topmost element at
    // 9, 9 is neither the body nor something inside it.
    const isCovered = 'return !document.elementFromPoint(9, 9)?.matches("body, body *")';
    await until(() => app.run(isCovered));
    // Return must end the dialog from the cover. The page's listener must not hear the key, so the
    // count stays 0.
    await app.key("Return");
    rmSync(stays);
    expect(await app.run("return [await answer, heard]")).toEqual([{ canceled: true, filePath: null }, 0]);
  });

  it("opens the chosen files and starts in their folder the next time", async () => {
    const folder = join(app.home, "nguồn");
    const paths = ["a.mp4", "b c.png"].map((name) => join(folder, name));
    mkdirSync(folder);
    for (const path of paths) writeFileSync(path, "x");
    // The dialog's answer separates paths with the character U+001F, so a name with a space, such
    // as "b c.png", stays in one piece.
    app.answerDialog(paths.join("\u001f"));
    const options = {
      properties: ["openFile", "multiSelections"],
      filters: [{ name: "Phim", extensions: ["mp4"] }],
    };
    const open = () => app.run(`return svlNative.openDialog(${JSON.stringify(options)})`);
    expect(await open()).toEqual({ canceled: false, filePaths: paths });
    expect(await app.run(`return (await svlNative.fileAt(${JSON.stringify(paths[1])})).name`)).toBe(
      "b c.png",
    );
    // The folder for recordings is remembered apart from the one for imports.
    const recordings = join(app.home, "Bản ghi");
    mkdirSync(recordings);
    const chooseFolder = () => app.run(`return svlNative.openDialog({ properties: ["openDirectory"] })`);
    app.answerDialog(recordings);
    await chooseFolder();
    // The second folder dialog is cancelled. It is opened only to see in its arguments that it
    // starts in the folder chosen before.
    app.answerDialog(null);
    await chooseFolder();
    expect(app.read("dialog-arguments").split("\n")).toContain(`--filename=${recordings}/`);
    // The import dialog must still start in "nguồn", although "Bản ghi" was chosen more recently.
    // The filter lists the ending in small and capital letters, so PHIM.MP4 is offered too.
    expect(await open()).toEqual({ canceled: true, filePaths: [] });
    const given = app.read("dialog-arguments").split("\n");
    expect(given).toEqual(
      expect.arrayContaining([`--filename=${folder}/`, "--file-filter=Phim | *.mp4 *.MP4"]),
    );
  });

  it("reads and writes only what the user has chosen", async () => {
    const secret = join(app.home, "bí mật.txt");
    writeFileSync(secret, "x");
    // None of these may be read or written: a file nobody chose, the program's own settings, a
    // relative name, and a path that starts at a permitted file but leaves it through "..".
    for (const path of [
      secret,
      `${app.data}/settings.json`,
      "bí mật.txt",
      `${app.home}/đầu.KIVREL/../bí mật.txt`,
    ]) {
      const text = JSON.stringify(path);
      await expect(app.run(`return svlNative.readFile(${text})`), path).rejects.toThrow("NotAllowedError");
      await expect(app.run(`return svlNative.writeFile(${text}, new Blob())`)).rejects.toThrow(
        "NotAllowedError",
      );
    }
    // This path was chosen but never created. The different error shows that access was granted
    // and that only the file is absent.
    const gone = join(app.home, "mất.kivrel");
    await choose(gone);
    await expect(app.run(`return svlNative.readFile(${JSON.stringify(gone)})`)).rejects.toThrow(
      "NotFoundError",
    );
  });

  it("replaces a file only with its last chunk", async () => {
    const path = join(app.home, "phim.kivrel");
    writeFileSync(path, "cũ");
    await choose(path);
    const write = (text: string, options: object) =>
      app.run(
        `return svlNative.writeFile(${JSON.stringify(path)}, new Blob(["${text}"]), ${JSON.stringify(options)})`,
      );
    // Until a chunk is marked as last, the text is collected elsewhere and the file keeps its old
    // content "cũ". The third call puts all three pieces in place together.
    await write("một ", { append: false, last: false });
    await write("hai ", { append: true, last: false });
    expect(readFileSync(path, "utf8")).toBe("cũ");
    await write("ba", { append: true, last: true });
    expect(readFileSync(path, "utf8")).toBe("một hai ba");
    // Without the option last, each call takes effect at once: the first replaces the whole file
    // and the second adds to it.
    await write("thẳng", {});
    await write(" tiếp", { append: true });
    expect(readFileSync(path, "utf8")).toBe("thẳng tiếp");
    expect(
      await app.run(`return new TextDecoder().decode(await svlNative.readFile(${JSON.stringify(path)}))`),
    ).toBe("thẳng tiếp");
  });

  it("makes folders in the one that was chosen, and nowhere else", async () => {
    const folder = join(app.home, "Xuất ra");
    mkdirSync(folder);
    app.answerDialog(folder);
    // Choosing a folder permits new folders and files at any depth tried below it, without another
    // dialog. The third path starts in the chosen folder but leaves it through "..", so it is
    // refused.
    const made = await app.run(`
      const { filePaths: [path] } = await svlNative.openDialog({ properties: ["openDirectory"] });
      const make = (path) => svlNative.makeFolder(path).catch((error) => error.name);
      const tried = [await make(path + "/Phim_AE"), await make(path + "/Phim_AE/media"), await make(path + "/../khác/a")];
      await svlNative.writeFile(path + "/Phim_AE/media/a.txt", new Blob(["a"]), { last: true });
      return tried`);
    expect(made).toEqual([true, true, "NotAllowedError"]);
    expect(readFileSync(join(folder, "Phim_AE/media/a.txt"), "utf8")).toBe("a");
  });

  it("keeps F11 for the window and leaves F12 to the page", async () => {
    // The listener runs in the capture phase and cancels every key it hears. F11 must still switch
    // the window's size and never appear in the list, so the key has to be taken before the page
    // gets it.
    await app.run(
      `globalThis.keys = []; addEventListener("keydown", (e) => { keys.push(e.key); e.preventDefault(); }, true)`,
    );
    await app.key("F12");
    // Measured first, so that the second F11 has to restore exactly this height.
    const height = await app.run<number>("return innerHeight");
    await app.key("F11");
    await until(() => app.run(`return innerHeight > ${height}`));
    await app.key("F11");
    await until(() => app.run(`return innerHeight === ${height}`));
    expect(await app.run("return keys")).toEqual(["F12"]);
  });

  it("opens web addresses in the user's own browser and stays on the editor", async () => {
    // Tries the ways in which a page can lead elsewhere: a new window, a link with and without a
    // target, and a change of location. The file address at the end must not reach the opener.
    await app.run(`
      open("https://mot.example/");
      const link = Object.assign(document.createElement("a"), { href: "https://hai.example/", target: "_blank" });
      document.body.append(link); link.click();
      link.target = ""; link.href = "http://ba.example/"; link.click();
      location.href = "https://bon.example/"; location.href = "file:///etc/passwd";`);
    await until(() => app.read("opened-links").includes("bon"));
    const links = [
      "http://ba.example/",
      "https://bon.example/",
      "https://hai.example/",
      "https://mot.example/",
    ];
    // Sorted because the order in which the addresses arrive isn't part of the check.
    expect(app.read("opened-links").trim().split("\n").sort()).toEqual(links);
    expect(await app.run("return location.href")).toBe("http://app.kivrel.localhost/index.html");
    // A refused address comes back as a reply with ok set to false, not as a rejected promise.
    expect(await app.run(`return svlNative.openExternal("file:///etc/passwd")`)).toEqual({
      ok: false,
      error: "URL không hợp lệ",
    });
  });

  it("asks before unsaved work is left, and only goes when told to", async () => {
    const asked = () => app.run<boolean>("return document.activeElement !== document.body");
    // Answers the question with a key that means no, and waits until the focus is back on the
    // body. The mark is lost when a page reloads, so finding it proves that the same page is still
    // there.
    const stays = async (key: string) => {
      await until(asked);
      await app.key(key);
      await until(async () => !(await asked()));
      expect(await app.run("return globalThis.mark")).toBe(1);
    };
    // The button for staying has the focus at first, so leaving takes a Tab before Return.
    const leaves = async () => {
      await until(asked);
      await app.key("Tab");
      await app.key("Return");
    };
    const work = async () => {
      await app.run(`addEventListener("beforeunload", (e) => e.preventDefault()); globalThis.mark = 1`);
      await app.touch();
    };

    await work();
    // With void, run returns at once. The reload itself waits for the answer to the question,
    // which the test gives only afterwards.
    await app.run("void svlNative.reload()");
    await stays("Escape");
    await app.run("location.reload()");
    await leaves();
    // Code posted during the reload may be lost with the old page. Each try therefore ends after
    // five seconds, and a failed one is repeated.
    await until(() => app.run("return !globalThis.mark", 5000).catch(() => false));

    // The reload has removed both the listener and the mark, so they are set again for the new
    // page.
    await work();
    await app.key("alt+F4");
    await stays("Return");
    await app.key("alt+F4");
    await leaves();
    expect(await app.ended()).toBe(0);
    expect(app.browserGone()).toBe(true);
  });

  it("leaves the old file whole when it dies in the middle of a save, and starts again", async () => {
    const path = join(app.home, "phim.kivrel");
    // The file comes from the earlier test that writes in chunks. Its present text is kept to
    // compare with after the crash.
    const before = readFileSync(path, "utf8");
    // The call is left open on purpose: each use below adds its own options and the closing
    // bracket.
    const chunk = `svlNative.writeFile(${JSON.stringify(path)}, new Blob([new Uint8Array(${8 * MIB})])`;
    app.start();
    // The path was chosen in an earlier run, so the host writes to it without a dialog.
    await app.run(`return ${chunk}, { last: false })`);
    // The loop never ends, so it can't be run with a result. It keeps the save unfinished until
    // the host is killed.
    app.postCode(`for (;;) await ${chunk}, { append: true, last: false })`);
    const parts = () => readdirSync(app.home).filter((name) => name.endsWith(".part"));
    // The unfinished save collects in a single file ending in .part, next to the file it is meant
    // to replace.
    expect(parts()).toHaveLength(1);
    app.host.kill("SIGKILL");
    await until(() => app.browserGone());
    expect(readFileSync(path, "utf8")).toBe(before);

    // The endless loop is still the current task, and a newly started page runs whatever task it
    // finds. An empty one replaces it before the start.
    app.postCode("");
    app.start();
    await app.run(`return svlNative.writeFile(${JSON.stringify(path)}, new Blob(["mới"]), { last: true })`);
    expect(readFileSync(path, "utf8")).toBe("mới");
    // After the restart and a complete save, the remains of the broken one must be gone as well.
    expect(parts()).toEqual([]);
    expect(existsSync(join(app.home, "x"))).toBe(false);
  });
});
