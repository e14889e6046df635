import { copyFile, mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Driver, media } from "./driver";

let app: Driver;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "kivrel-"));
  // The browser stores copies of files only if it has a profile folder.
  app = await Driver.open({ width: 1440, height: 900, profile: join(folder, "profile") });
  // Saving replaces the file that the current clips may still load from. The browser logs this as an error.
  app.expected = /ERR_UPLOAD_FILE_CHANGED/;
  await listen();
});

afterAll(async () => {
  await app.close();
  await rm(folder, { recursive: true });
});

/** Records the program's messages, because they may disappear before a busy test reads them. */
const listen = () =>
  app.eval(() => {
    const { toast } = window.App.UI;
    const notices: string[] = [];
    Object.assign(window, { notices });
    window.App.UI.toast = (message, kind) => {
      notices.push(message);
      toast(message, kind);
    };
  });

async function reload(): Promise<void> {
  await app.load();
  await listen();
}

/** Waits for a message that starts with this text. Forgets the message and all earlier ones. */
async function untilTold(start: string): Promise<void> {
  const heard = (text: string) => {
    const { notices } = window as unknown as { notices: string[] };
    const at = notices.findIndex((notice) => notice.startsWith(text));
    return at >= 0 && notices.splice(0, at + 1).length > 0;
  };
  await app.page.waitForFunction(heard, start);
}

const asked = () => app.eval(() => (window as { pickerCalls?: object[] }).pickerCalls?.length ?? 0);

/** Returns the names of all files in the folder that the fake file pickers use. */
const files = () =>
  app.eval(async () => {
    const names: string[] = [];
    const root = (await navigator.storage.getDirectory()) as unknown as AsyncIterable<[string, unknown]>;
    for await (const [name] of root) names.push(name);
    return names.sort();
  });

const types = () => app.eval(() => window.App.project.layers.map((layer) => layer.type).join(" "));

async function openFile(name: string): Promise<void> {
  await app.eval((next) => void Object.assign(window, { openNext: next }), name);
  await app.keys("Control+o");
}

/** Returns the colour in the middle of the viewer. */
const middle = () =>
  app.eval(() => {
    const { canvas, ctx } = window.App.Engine;
    return [...ctx.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data].join();
  });

test("a source deleted before the first save comes back from the library", async () => {
  const source = join(folder, "tạm.mp4");
  await copyFile(media("clip.mp4"), source);
  await app.drop(".project-panel", source);
  await app.page.waitForSelector('.media-item:has-text("tạm.mp4")');
  // The next test expects that the file name of an unnamed project is still free.
  await app.eval(() => window.App.Projects.rename(window.App.Projects.current!, "Tạm"));
  await app.eval(() => window.App.Projects.save());
  await rm(source);
  await app.keys("Control+s");
  await untilTold("Tệp gốc đã bị xoá / di chuyển — đã lấy lại 1 media");
  await untilTold("Đã lưu Tạm.kivrel");
  await app.eval(async () => (await navigator.storage.getDirectory()).removeEntry("Tạm.kivrel"));
  await reload();
});

test("Ctrl+S asks once, then writes the same file", async () => {
  await app.drop(".project-panel", media("clip.mp4"));
  await app.doubleClick('.media-item:has-text("clip.mp4")');
  await app.eval(() => {
    const { canvas } = window.App.Project.addLayer("drawing").rt;
    const ctx = canvas!.getContext("2d")!;
    ctx.fillStyle = "#0f0";
    ctx.fillRect(canvas!.width / 2 - 4, canvas!.height / 2 - 4, 8, 8);
    window.App.Renderer.request();
  });
  await app.keys("Control+s");
  await untilTold("Đã lưu Bố cục 1.kivrel");
  await app.keys("Control+s");
  await untilTold("Đã lưu Bố cục 1.kivrel");
  expect([await asked(), await files()]).toEqual([1, ["Bố cục 1.kivrel"]]);
});

test("the opened file plays and has its drawing", async () => {
  await reload();
  await openFile("Bố cục 1.kivrel");
  await untilTold("Đã mở Bố cục 1.kivrel (1 media)");
  expect(await types()).toBe("drawing video");
  await expect.poll(middle).toBe("0,255,0,255");
  await app.keys("Space");
  const playing = () =>
    app.eval(() => window.App.project.layers.some(({ rt }) => (rt.video?.currentTime ?? 0) > 0.2));
  await expect.poll(playing).toBe(true);
  await app.keys("Space");
});

test("the opened file is renamed on disk: its media come from the library, and the dialog follows", async () => {
  // Clips may still load from the file that is renamed here. The browser logs this as an error.
  app.expected = /ERR_(UPLOAD_FILE_CHANGED|FILE_NOT_FOUND)/;
  await app.eval(async () => {
    await window.App.Projects.save();
    const root = await navigator.storage.getDirectory();
    const handle = await root.getFileHandle("Bố cục 1.kivrel");
    await (handle as FileSystemFileHandle & { move(name: string): Promise<void> }).move("khác.kivrel");
  });
  await app.keys("Control+s");
  await untilTold("Tệp gốc đã bị xoá / di chuyển — đã lấy lại 1 media");
  await untilTold('Tệp "Bố cục 1.kivrel" đã bị xoá hoặc di chuyển — hãy chọn nơi lưu mới.');
  await untilTold("Đã lưu Bố cục 1.kivrel");
  expect([await asked(), await files()]).toEqual([2, ["Bố cục 1.kivrel", "khác.kivrel"]]);
});

test("a project file imported twice: two compositions, the media once", async () => {
  const bytes = await app.eval(async () => {
    const root = await navigator.storage.getDirectory();
    const file = await (await root.getFileHandle("Bố cục 1.kivrel")).getFile();
    return [...new Uint8Array(await file.arrayBuffer())];
  });
  const path = join(folder, "Phim.kivrel");
  await writeFile(path, new Uint8Array(bytes));
  await app.drop(".project-panel", path);
  await untilTold('Đã nhập "Phim.kivrel" thành bố cục "Phim"');
  await app.drop(".project-panel", path);
  await untilTold('Đã nhập "Phim.kivrel" thành bố cục "Phim"');
  const found = await app.eval(() => [
    window.App.Project.allComps().map(({ comp }) => comp.name),
    window.App.Media.list().length,
  ]);
  expect(found).toEqual([["Bố cục 1", "Phim", "Phim"], 1]);
  await app.check();
});

test("an old document asks for its media and takes them by name", async () => {
  await app.eval(async () => {
    const root = await navigator.storage.getDirectory();
    const writer = await (await root.getFileHandle("cũ.json", { create: true })).createWritable();
    await writer.write(JSON.stringify(window.App.Project.toJSON()));
    await writer.close();
  });
  await reload();
  await openFile("cũ.json");
  await app.page.waitForSelector('.dlg:has-text("Dự án cũ (.json): thiếu media")');
  await app.screenshot("relink");
  await app.eval(async () => {
    const root = await navigator.storage.getDirectory();
    const writer = await (await root.getFileHandle("CLIP.MP4", { create: true })).createWritable();
    const bytes = await window.App.Zip.read(await (await root.getFileHandle("khác.kivrel")).getFile());
    await writer.write(bytes.blob("media/m1.mp4"));
    await writer.close();
    Object.assign(window, { openNext: "CLIP.MP4" });
  });
  await app.click(".dlg .primary");
  await untilTold("Đã liên kết 1 media.");
  expect(await app.eval(() => window.App.Media.get("m1")?.missing)).toBe(false);
});

test("whatever a file brings into the page, no other address hears of it", async () => {
  const asked: (string | undefined)[] = [];
  const stranger = createServer(({ url }, response) => {
    asked.push(url);
    response.end();
  });
  await new Promise<void>((done) => stranger.listen(0, "127.0.0.1", done));
  const refused = await app.eval(
    async (address) => {
      const blocked: string[] = [];
      addEventListener("securitypolicyviolation", ({ effectiveDirective }) =>
        blocked.push(effectiveDirective),
      );
      new Image().src = `${address}/picture`;
      document.createElement("video").src = `${address}/film`;
      document.body.style.backgroundImage = `url(${address}/style)`;
      await fetch(`${address}/data`).catch(() => {});
      while (blocked.length < 4) await new Promise((done) => setTimeout(done, 20));
      return blocked.sort();
    },
    `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`,
  );
  stranger.close();
  expect([refused, asked]).toEqual([["connect-src", "img-src", "img-src", "media-src"], []]);
});
