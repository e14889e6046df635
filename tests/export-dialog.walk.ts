/*
 * Walks through the export dialog with a fake exporter, so that a test decides when an export ends
 * and what its file holds. Before each test the page is loaded, the fake is registered under the
 * id "video" and Control+M opens the dialog. Its `run` leaves the options, the signal and `finish`
 * on `window`, where the helpers reach them through `app.eval`. What was saved is read back from
 * the browser's private file system.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Driver, media } from "./driver";

/**
 * The page during these tests. A fake exporter and fake file pickers store values and functions in the page, so that
 * the tests can read and call them.
 */
interface TestPage {
  App: Window["App"];
  /** The options and the abort signal of each export that was started. */
  exports: { options: Record<string, unknown>; signal: AbortSignal | null }[];
  /** Ends the running fake export. The exported file contains `text`. */
  finish(text: string): void;
  /** Answers the fake file picker with a file name. An empty name cancels the picker. */
  answer(name: string): void;
  /** The options with which the program has opened file pickers. */
  pickerCalls: { suggestedName?: string; startIn?: string | { name: string } }[];
}

let app: Driver;
const start = () => app.click("text=Bắt đầu xuất");
const choosePlace = () => app.click("text=Chọn nơi lưu...");
const running = () => app.page.getByText("Khung hình 2/5").waitFor();
const close = () => app.click(".dlg-foot .btn:not(.primary)");
const status = () => app.text(".export-status");
const dialogs = () => app.page.locator(".dlg").count();
/**
 * `stopped` has three outcomes: undefined before the first export or when the newest one got no
 * signal, false while its signal is quiet, true once it was aborted.
 */
const state = () =>
  app.eval(() => {
    const { App, exports } = window as unknown as TestPage;
    return {
      runs: exports.length,
      on: App.state.exportingUI ?? false,
      stopped: exports.at(-1)?.signal?.aborted,
    };
  });
/**
 * The function runs in the page and can't see the test's variables, so the text goes in as an
 * argument. `finish` exists only after the fake's `run` was called, so a test waits with
 * `running()` first.
 */
const finish = (text: string) => app.eval((given) => (window as unknown as TestPage).finish(given), text);
/**
 * Without `create`, `getFileHandle` rejects for a missing name. A file that was never written
 * therefore fails the test instead of reading as empty.
 */
const saved = (name: string) =>
  app.eval(async (given) => {
    const folder = await navigator.storage.getDirectory();
    return (await (await folder.getFileHandle(given)).getFile()).text();
  }, name);

beforeAll(async () => {
  app = await Driver.open({ roundTrip: false });
});
afterAll(() => app.close());

beforeEach(async () => {
  await app.load();
  await app.eval(() => {
    const page = window as unknown as TestPage;
    page.exports = [];
    page.App.registerExporter({
      id: "video",
      label: "Bản thử",
      order: 1,
      ext: "txt",
      options: [
        { key: "quality", label: "Chất lượng", type: "select", options: ["high", "low"], default: "high" },
      ],
      run({ options, signal, onProgress }) {
        page.exports.push({ options, signal });
        // 0.404 is deliberately no whole percentage: the bar must show "40%", which "40.4%" would
        // not contain.
        onProgress(0.404, "Khung hình 2/5");
        page.App.UI.toast("Thiếu tiếng của một lớp", "warn");
        // The promise stays pending until the test calls `finish` or the signal aborts. Whichever
        // comes first decides the result, as a promise settles only once.
        return new Promise((resolve) => {
          page.finish = (text) =>
            resolve({ blob: new Blob([text]), filename: "kết quả.txt", info: "5 khung." });
          signal?.addEventListener("abort", () => resolve({ cancelled: true }));
        });
      },
    });
  });
  await app.keys("Control+M");
});

test("shows the progress, survives Esc, × and a press beside it, and asks for the place of the finished file", async () => {
  await app.page.locator(".dlg select").nth(1).selectOption("low");
  await start();
  await running();
  expect(await app.page.locator(".svl-bar-in").getAttribute("style")).toContain("40%");
  await app.keys("Escape");
  await app.click(".dlg-x");
  await app.click({ x: 5, y: 300 });
  // After all three attempts to leave, there is still one dialog and one run, and its signal was
  // not aborted.
  expect([await dialogs(), await state()]).toEqual([1, { runs: 1, on: true, stopped: false }]);
  // The order matters here: the export ends first, and only then does the dialog offer the button
  // that asks for a place.
  await finish("phim");
  await choosePlace();
  await app.page.getByText("Xong!").waitFor();
  expect(await status()).toBe('Xong! Đã lưu vào tệp "kết quả.txt". 5 khung.');
  expect(await app.text(".export-notes")).toBe("Thiếu tiếng của một lớp");
  expect(await saved("kết quả.txt")).toBe("phim");
  expect(await app.eval(() => (window as unknown as TestPage).exports[0].options)).toEqual({
    quality: "low",
  });
  expect((await state()).on).toBe(false);

  // A second export from the same dialog shows where the next picker starts.
  await start();
  await running();
  await finish("lần hai");
  await choosePlace();
  await app.page.getByText("Xong!").waitFor();
  // `startIn` may be a file handle, which can't leave the page as plain data, so it is reduced to
  // its name there. The first picker starts in "documents", the second at the file saved before,
  // hence "kết quả.txt".
  const folders = await app.eval(() =>
    (window as unknown as TestPage).pickerCalls.map(({ startIn }) =>
      typeof startIn === "object" ? startIn.name : startIn,
    ),
  );
  expect(folders).toEqual(["documents", "kết quả.txt"]);
});

test("the button that closed the dialog stops a running export, and no file follows", async () => {
  await start();
  await running();
  // While an export runs, the button that `close` clicks carries the label for cancelling.
  // Checking the label first proves that the click below is the cancelling one.
  expect(await app.text(".dlg-foot .btn:not(.primary)")).toBe("Hủy xuất");
  await close();
  // Closing the dialog aborts the signal, and the exporter stops by itself.
  await expect.poll(state).toEqual({ runs: 1, on: false, stopped: true });
  expect(await dialogs()).toBe(0);
});

test("a place for a single frame that is chosen after the dialog was closed, or none at all, starts nothing", async () => {
  await app.page.locator(".dlg select").first().selectOption("png");
  await app.eval(() => {
    const page = window as unknown as TestPage;
    // This picker stays open until the test calls `answer`, so the dialog can be closed in
    // between. Each call of the picker replaces `answer`, which then belongs to the newest picker.
    Object.assign(window, {
      showSaveFilePicker: () =>
        new Promise((resolve, reject) => {
          page.answer = async (name) => {
            // Browsers reject with an `AbortError` when the user cancels the real picker, so the
            // program sees the same here.
            if (!name) return reject(new DOMException("", "AbortError"));
            resolve(await (await navigator.storage.getDirectory()).getFileHandle(name, { create: true }));
          };
        }),
    });
  });
  const answer = (name: string) => app.eval((given) => (window as unknown as TestPage).answer(given), name);
  await start();
  await answer("");
  await app.page.getByText("Đã hủy chọn nơi lưu — chưa xuất.").waitFor();
  await start();
  await app.keys("Escape");
  expect(await dialogs()).toBe(0);
  // `answer` returns a promise that `app.eval` waits for, and `create: true` makes an empty file
  // at once. The late file thus exists before the polling below begins, and the test passes only
  // when it is gone again.
  await answer("muộn.png");
  const isThere = () =>
    app.eval(async () => {
      const folder = await navigator.storage.getDirectory();
      return folder.getFileHandle("muộn.png").then(
        () => true,
        () => false,
      );
    });
  await expect.poll(isThere).toBe(false);
});

test("a file that cannot be written is kept until it has another place", async () => {
  await app.eval(() => {
    const { showSaveFilePicker } = window as unknown as { showSaveFilePicker(options: object): unknown };
    const createWritable = () => Promise.reject(new Error("đĩa đầy"));
    // The failing picker works once: it first puts the earlier picker back, then returns a handle
    // whose `createWritable` rejects. The first choice therefore fails, and "Chọn nơi khác..."
    // reaches a picker that can write.
    const pick = async () => {
      Object.assign(window, { showSaveFilePicker });
      return { kind: "file", name: "phim.txt", createWritable };
    };
    Object.assign(window, { showSaveFilePicker: pick });
  });
  await start();
  await running();
  await finish("phim");
  await choosePlace();
  await app.page.getByText('Không ghi được "phim.txt": đĩa đầy.').waitFor();
  await app.click("text=Chọn nơi khác...");
  await app.page.getByText("Xong!").waitFor();
  // The final name is the one picked first, not "kết quả.txt" from the exporter, and the content
  // is the one that `finish` gave before the failure.
  expect(await status()).toBe('Xong! Đã lưu vào tệp "phim.txt". 5 khung.');
  expect(await saved("phim.txt")).toBe("phim");
});

test("without the wish to be asked it downloads, also after a restart", async () => {
  await app.click(".export-ask input");
  await app.load();
  expect(await app.eval(() => window.App.SaveTarget.enabled())).toBe(false);
  // The setting outlives `load`, as the line above proves. It is turned on again so that it
  // doesn't reach the next test.
  await app.eval(() => window.App.SaveTarget.setAsk(true));
});

test("where the browser has no picker, the same file can be chosen twice in a row", async () => {
  await app.keys("Escape");
  await app.eval(() => {
    Object.assign(window, { showOpenFilePicker: undefined });
    // Catching the browser's file chooser isn't reliable, so the file is given to the chooser's input element.
    HTMLInputElement.prototype.click = () => {};
  });
  // The same picture is given twice, and the list must grow to 1 and then to 2. A second choice
  // that went unnoticed would leave it at 1, and the wait would time out.
  for (const count of [1, 2]) {
    await app.keys("Control+I");
    await app.page.locator("#file-import").setInputFiles(media("picture.png"));
    await app.page.waitForFunction((wanted) => window.App.Media.list().length === wanted, count);
  }
});
