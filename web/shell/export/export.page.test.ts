/*
 * Runs exports in a browser page, from `App.runExporter`, `App.quickExport` or the dialog to the
 * file that is written or downloaded. The exporters share the mock `run`, with which a test
 * decides what an export produces, while the mocks for writing, downloading and picking show where
 * the result went. `beforeEach` lets all of them succeed, so a test overrides only what it is
 * about. The user's answers in the dialogs are given by `press`, which clicks a button by its
 * label.
 */
import "../../model";
import "../../engine";
import "../../ui";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { ExportContext, ExportResult } from "../../core/defs";
import { util } from "../../core/util";
import { defaultComp } from "../../model/comp";
import { UI } from "../../ui/api";
import "../files";
import { FolderTarget, SaveTarget, type SaveTargetChoice } from "../files/api";
import { holdsBack, leaveReason } from "../leave";
import ".";

const blob = new Blob(["phim"]);
const target: SaveTargetChoice = { native: true, path: "/x/clip.mp4", name: "clip.mp4", ext: "mp4" };
const run = vi.fn<(context: ExportContext) => ExportResult | Promise<ExportResult>>();
const download = vi.fn<typeof util.download>();
/**
 * Taken before `beforeEach` replaces the method, so that the folder test can put it back and write
 * real files.
 */
const { write: reallyWrite } = SaveTarget;
const write = vi.fn<typeof SaveTarget.write>();
const toast = vi.fn();

App.registerExporter({
  id: "video",
  label: "Video",
  order: 2,
  ext: "mp4",
  options: [
    { key: "quality", label: "Chất lượng", default: "high" },
    { key: "rate", label: "Tốc độ", default: 0 },
    { type: "button", label: "Không có giá trị" },
  ],
  run,
});
// The extension is in capitals on purpose of the checks below: it must reach the file name and the
// picker unchanged, as in "Bố cục 1.PNG".
App.registerExporter({ id: "png", label: "Ảnh", order: 1, extFor: () => "PNG", run });

// These methods are assigned directly, which `vi.restoreAllMocks` doesn't undo. Assigning them
// anew before each test keeps a change made by one test from reaching the next.
beforeEach(() => {
  App.project.replace([{ comp: { ...defaultComp(), id: "C1", name: "Bố cục 1" }, layers: [] }], "C1");
  run.mockReset().mockReturnValue({ blob });
  download.mockReset().mockImplementation(async (_blob, name) => ({ via: "download", name }));
  write.mockReset().mockResolvedValue();
  util.download = download;
  SaveTarget.write = write;
  UI.toast = toast.mockClear();
  SaveTarget.enabled = () => true;
  SaveTarget.native = () => true;
  SaveTarget.pick = async () => target;
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
// Dialogs left open must go, because `press` searches the whole document and would find their
// buttons first.
afterEach(() => {
  for (const dialog of document.querySelectorAll<HTMLElement>(".dlg-x")) dialog.click();
  vi.restoreAllMocks();
});

describe("running an exporter", () => {
  test("fills the options with their defaults", async () => {
    await App.runExporter("video", { rate: 5 });
    expect(run.mock.calls[0][0]).toMatchObject({ options: { quality: "high", rate: 5 } });
    expect(run.mock.calls[0][0].comp).toBe(App.project.comp);
    await expect(App.runExporter("khác")).rejects.toThrow("Không có exporter khác");
  });

  // The user's name wins over the exporter's, but a blank one counts as none, so "a.MOV" stays.
  // The extension comes from the exporter's file: " Tết / 2025 " is trimmed, its slash becomes
  // "_", and ".mp4" is added. A file made without an extension, such as "gói", gives the user's
  // name none either.
  test.each([
    [undefined, undefined, "Bố cục 1.mp4"],
    ["a.MOV", "  ", "a.MOV"],
    ["Bố cục 1.mp4", " Tết / 2025 ", "Tết _ 2025.mp4"],
    ["gói", "tên", "tên"],
  ])("a file made as %j and called %j by the user is downloaded as %j", async (filename, fileName, name) => {
    run.mockReturnValue({ blob, filename });
    await App.runExporter("video", {}, { fileName });
    expect(download).toHaveBeenCalledWith(blob, name);
  });

  test("says when the chosen file got another kind of content than its name tells", async () => {
    run.mockReturnValue({ blob, filename: "a.mov", info: "Xong 5 khung." });
    expect(await App.runExporter("video", {}, { target })).toMatchObject({
      savedTo: "clip.mp4",
      info: "Xong 5 khung. (Lưu ý: tệp thật là .mov)",
    });
    // Extensions are compared in lower case, so "MP4" fits the chosen "mp4" and no note is added.
    run.mockReturnValue({ blob, filename: "a.MP4" });
    expect((await App.runExporter("video", {}, { target })).info).toBeFalsy();
    expect(download).not.toHaveBeenCalled();
  });

  test("the page isn't left without a question while it runs", async () => {
    let end = (_: ExportResult) => {};
    // The promise calls its executor at once, so `end` can finish the export as soon as the
    // exporter has been called.
    run.mockReturnValue(
      new Promise((resolve) => {
        end = resolve;
      }),
    );
    const exported = App.runExporter("video");
    // Nothing is awaited between the call and this check, so the export must hold the page back
    // before its first pause.
    expect([holdsBack(), leaveReason()?.message]).toEqual([true, "Đang xuất tệp. Vẫn thoát?"]);
    end({ blob });
    await exported;
    expect(leaveReason()).toBeUndefined();
  });

  test("a file that nobody took does not count as saved, nor does one of a stopped export", async () => {
    download.mockResolvedValue(null);
    expect((await App.runExporter("video")).cancelled).toBe(true);
    const stop = new AbortController();
    stop.abort();
    // The signal is aborted before the start, yet the mocked exporter still returns a file. That
    // file must be dropped, not written.
    expect((await App.runExporter("video", {}, { target, signal: stop.signal })).cancelled).toBe(true);
    expect(write).not.toHaveBeenCalled();
  });
});

// Three runs are spoiled in different ways: one is stopped through its signal, one throws, and one
// returns a blank file. The fourth falls back to the result set in `beforeEach`, and only this one
// may be delivered.
test("pictures that were being made when the graphics process ended are made anew", async () => {
  run.mockImplementationOnce(({ signal }) => {
    // The microtask runs after the listener below has been added. This run ends only if losing the
    // graphics aborts its signal.
    queueMicrotask(() => App.emit("graphics:lost"));
    setTimeout(() => App.emit("graphics:restored"), 50);
    return new Promise((done) => signal!.addEventListener("abort", () => done({ cancelled: true })));
  });
  run.mockImplementationOnce(async () => {
    App.emit("graphics:lost");
    setTimeout(() => App.emit("graphics:restored"));
    throw new Error("mất bộ mã hóa");
  });
  // A short export can finish before the page learns that the graphics process has ended. Everything it has drawn is
  // blank then.
  run.mockImplementationOnce(async () => {
    // This run emits no "graphics:lost". Drawings that stay blank are the only sign, until the
    // timer makes drawing work again and reports the recovery.
    const drawing = vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, "drawImage").mockReturnValue();
    setTimeout(() => {
      drawing.mockRestore();
      App.emit("graphics:restored");
    });
    return { blob: new Blob() };
  });
  expect(await App.runExporter("video")).toEqual({ blob });
  expect(run).toHaveBeenCalledTimes(4);
});

async function press(label: string): Promise<void> {
  // The button is looked up again for the click, so that one replaced in the meantime isn't
  // clicked in vain.
  const button = () =>
    [...document.querySelectorAll<HTMLElement>(".dlg-foot .btn")].find((one) => one.textContent === label);
  await vi.waitFor(() => expect(button()).toBeTruthy());
  button()!.click();
}

// The three presses lead through three outcomes. The first write fails and the picker is
// cancelled, which only asks again. The second press picks the same file, whose write fails too.
// The third picks another file and succeeds. The blob must be the same in all three writes.
test("a film that can't be written is kept until it has another place", async () => {
  write
    .mockRejectedValueOnce(new DOMException("", "QuotaExceededError"))
    .mockRejectedValueOnce(new Error("?"));
  const other = { ...target, path: "/y/clip.mp4", name: "khác.mp4" };
  vi.spyOn(SaveTarget, "pick")
    .mockResolvedValueOnce("cancel")
    .mockResolvedValueOnce(target)
    .mockResolvedValue(other);
  const exported = App.runExporter("video", {}, { target });
  for (let i = 0; i < 3; i++) {
    await press("Chọn nơi khác...");
    // Waiting for the picker keeps the next press from hitting the button of the question just
    // answered.
    await vi.waitFor(() => expect(SaveTarget.pick).toHaveBeenCalledTimes(i + 1));
  }
  // The successful write clears `saveError`, which the failures before it had set.
  expect(await exported).toMatchObject({ savedTo: "khác.mp4", saveError: undefined });
  expect(write.mock.calls.map(([place, content]) => [place.name, content])).toEqual([
    ["clip.mp4", blob],
    ["clip.mp4", blob],
    ["khác.mp4", blob],
  ]);
});

test("browsers empty a chosen film at once, so it is chosen after the export; without an answer the film is downloaded", async () => {
  SaveTarget.native = () => false;
  // Only the first pick is cancelled. The second one reaches the method from `beforeEach`, which
  // returns `target`.
  const pick = vi.spyOn(SaveTarget, "pick").mockResolvedValueOnce("cancel");
  run.mockImplementation(() => {
    expect(pick).not.toHaveBeenCalled();
    return { blob };
  });
  const exported = App.quickExport("video");
  await press("Chọn nơi lưu...");
  await vi.waitFor(() => expect(pick).toHaveBeenCalledOnce());
  await press("Chọn nơi lưu...");
  expect((await exported)?.savedTo).toBe("clip.mp4");
  expect(download).not.toHaveBeenCalled();

  pick.mockClear();
  // The clock must be replaced before the export starts, or its timers would be real ones. Only
  // these two functions are faked, so that promises and other work of the browser go on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const alone = App.quickExport("video");
  await vi.advanceTimersByTimeAsync(600_000);
  vi.useRealTimers();
  await press("Đóng");
  // A plain download adds no `savedTo`, so the result is just what the exporter returned.
  expect(await alone).toEqual({ blob });
  expect(download).toHaveBeenCalledExactlyOnceWith(blob, "Bố cục 1.mp4");
});

test("while the library copies films, the place is chosen after the export, and only when they are copied", async () => {
  SaveTarget.native = () => false;
  let copied = () => {};
  const copying = new Promise<void>((done) => (copied = done));
  App.Projects = { isCopying: () => true, untilAllCopied: () => copying } as never;
  const pick = vi.spyOn(SaveTarget, "pick");
  const exported = App.quickExport("png");
  const button = () => document.querySelector<HTMLButtonElement>(".dlg-foot .btn.primary");
  await vi.waitFor(() => expect(button()?.textContent).toBe("Chọn nơi lưu..."));
  // The export has already run while the library is still copying. Only the choice of the place
  // waits: its button is visible but disabled, and the picker hasn't been opened.
  expect([button()!.disabled, run.mock.calls.length, pick.mock.calls.length]).toEqual([true, 1, 0]);
  copied();
  await vi.waitFor(() => expect(button()!.disabled).toBe(false));
  button()!.click();
  expect((await exported)?.savedTo).toBe("clip.mp4");
  // Restoring the mocks doesn't remove this object. Left in place, it would tell later exports
  // that the library is still copying.
  App.Projects = undefined as never;
});

test("the quick export asks for the place and tells every outcome", async () => {
  const pick = vi.spyOn(SaveTarget, "pick");
  await App.quickExport("png");
  expect(pick).toHaveBeenCalledWith("Bố cục 1.PNG", "PNG");
  write.mockRejectedValueOnce(new Error("đĩa đầy"));
  // The export ends only after the question about the failed write is answered, so both have to
  // run side by side. `press` waits until the button appears.
  const [, given] = await Promise.all([press("Bỏ tệp vừa xuất"), App.quickExport("png")]);
  expect(given?.cancelled).toBe(true);
  run.mockImplementation(() => {
    throw new Error("hết bộ nhớ");
  });
  expect(await App.quickExport("png")).toBeNull();
  pick.mockResolvedValue("cancel");
  expect([await App.quickExport("png"), await App.quickExport("khác")]).toEqual([null, null]);
  // Five exports give three messages. Cancelling the picker before the export and naming an
  // unknown exporter both return null without a message.
  expect(toast.mock.calls).toEqual([
    ['Đã lưu "clip.mp4"', "ok"],
    ["Đã hủy. (Không ghi được vào nơi đã chọn: đĩa đầy)", "warn"],
    ["Lỗi xuất: hết bộ nhớ", "error"],
  ]);
});

test("what the exported file lacks stays on the screen until the user closes it", async () => {
  const losses = ['Thiếu hình của "Mưa"'];
  run.mockReturnValue({ blob, losses });
  await App.quickExport("png");
  expect(document.querySelector(".dlg-body")!.textContent).toBe(losses[0]);
  await press("Đóng");

  const { body, el } = UI.exportDialog("video");
  el.querySelector<HTMLButtonElement>(".btn.primary")!.click();
  // Starting an export clears the notes, so the list holds the loss alone, whatever the dialog
  // showed when it opened.
  await vi.waitFor(() => expect(body.querySelector(".export-notes")!.textContent).toBe(losses[0]));
});

test("who needs a folder is given one, and no file is asked for", async () => {
  // The browser's private file system gives a real folder handle without asking the user, so the
  // files can be read back below.
  const root = await navigator.storage.getDirectory();
  const folder = await root.getDirectoryHandle("xuat", { create: true });
  const picker = vi.fn(async () => folder);
  SaveTarget.write = reallyWrite;
  vi.stubGlobal("showDirectoryPicker", picker);
  vi.spyOn(FolderTarget, "available").mockReturnValue(true);
  const pick = vi.spyOn(SaveTarget, "pick");
  App.registerExporter({ id: "gói", target: () => "folder", run });
  run.mockImplementation(async ({ folder: chosen }) => {
    await chosen!.write("Phim_AE/media/a.txt", blob);
    return { info: `Đã ghi vào ${chosen!.name}.` };
  });
  expect((await App.quickExport("gói"))?.info).toBe("Đã ghi vào xuat.");
  const inner = await (await folder.getDirectoryHandle("Phim_AE")).getDirectoryHandle("media");
  expect(await (await (await inner.getFileHandle("a.txt")).getFile()).text()).toBe("phim");

  // Browsers reject with an "AbortError" when the user closes the folder picker. This counts as
  // cancelling: the result is null and `run` isn't called a second time.
  picker.mockRejectedValue(new DOMException("", "AbortError"));
  expect(await App.quickExport("gói")).toBeNull();
  expect([run, pick].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
  vi.unstubAllGlobals();
});

describe("the dialog", () => {
  const status = (dialog: { body: HTMLElement }) => dialog.body.querySelector(".export-status")!;
  const start = (dialog: { el: HTMLElement }) =>
    dialog.el.querySelector<HTMLButtonElement>(".btn.primary")!.click();

  test("forgets edited options when another exporter is chosen", async () => {
    const dialog = UI.exportDialog("video");
    const choose = (id: string) => {
      const list = dialog.body.querySelector("select")!;
      list.value = id;
      // Setting a value from a script fires no event, so the form learns of the choice only
      // through this one.
      list.dispatchEvent(new Event("change"));
    };
    const quality = () => dialog.body.querySelector<HTMLInputElement>('input[type="text"]')!;
    quality().value = "low";
    quality().dispatchEvent(new Event("input"));
    choose("png");
    choose("video");
    expect(quality().value).toBe("high");
    start(dialog);
    await vi.waitFor(() => expect(run).toHaveBeenCalled());
    // The option of type "button" has no key and adds nothing to the values.
    expect(run.mock.calls[0][0].options).toEqual({ quality: "high", rate: 0 });
  });

  test.each([
    [{ info: "Đã ghi vào thư mục." }, "Xong! Đã ghi vào thư mục.", false],
    [{ cancelled: true }, "Đã hủy.", false],
    [new Error("hết bộ nhớ"), "Lỗi: hết bộ nhớ", true],
  ])("tells the outcome %j as %j and is ready again", async (result, text, error) => {
    const ask = vi.spyOn(Notification, "requestPermission").mockResolvedValue("denied");
    // `:enabled` also takes a disabled fieldset around the list into account, which the list's own
    // `disabled` property would not show. `dialog` is declared further down, which works because
    // this function is called only once the export runs.
    const canChoose = () => dialog.body.querySelector("select")!.matches(":enabled");
    run.mockImplementation(async () => {
      // A check that fails here throws inside the exporter. The dialog would then show it as an
      // error, and the expected text would never appear.
      expect([App.state.exportingUI, canChoose()]).toEqual([true, false]);
      if (result instanceof Error) throw result;
      return result;
    });
    const dialog = UI.exportDialog("không có");
    start(dialog);
    await vi.waitFor(() => expect(status(dialog).textContent).toBe(text));
    expect(status(dialog).classList.contains("error")).toBe(error);
    expect([App.state.exportingUI, dialog.el.querySelector(".dlg-foot")!.textContent]).toEqual([
      false,
      "ĐóngBắt đầu xuất",
    ]);
    expect(canChoose()).toBe(true);
    // The question needs the exporter "video" and a result that isn't cancelled. An error skips it
    // as well.
    expect(ask).not.toHaveBeenCalled();
  });

  test("asks for notices only after the first video is done", async () => {
    const requestPermission = vi.fn(async () => "granted");
    // The dialog asks only while the permission is still "default", so the test can't depend on
    // the browser's own setting.
    vi.stubGlobal("Notification", { permission: "default", requestPermission });
    run.mockImplementation(() => {
      expect(requestPermission).not.toHaveBeenCalled();
      return { blob };
    });
    start(UI.exportDialog("video"));
    await vi.waitFor(() => expect(requestPermission).toHaveBeenCalledOnce());
    vi.unstubAllGlobals();
  });
});
