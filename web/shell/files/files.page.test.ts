import "../../model";
import "../../engine";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import type { MediaItem } from "../../core/records";
import { Media } from "../../engine/media/api";
import { defaultComp } from "../../model/comp";
import { Project } from "../../model/project/api";
import { UI } from "../../ui/api";
import ".";
import { LastDir, type PickerOptions, SaveTarget } from "./api";

type Bridge = NonNullable<typeof svlNative>;

const MIB = 1_048_576;
const cancel = () => Promise.reject(new DOMException("The user aborted a request.", "AbortError"));

async function handleOf(name: string): Promise<FileSystemFileHandle> {
  return (await navigator.storage.getDirectory()).getFileHandle(name, { create: true });
}

const bridge = (members: Partial<Bridge>) => vi.stubGlobal("svlNative", members);

/** Replaces the browser's save dialog. Returns a list to which each call adds its options. */
function savePicker(): PickerOptions[] {
  const asked: PickerOptions[] = [];
  window.showSaveFilePicker = async (options = {}) => {
    asked.push({ ...options });
    return handleOf(options.suggestedName!);
  };
  return asked;
}

const usable = LastDir.usable;
beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  LastDir.usable = usable;
});

describe("opening", () => {
  test("the host's dialog gives the files in order, without their types; its failure is no reason to ask again", async () => {
    const openDialog = vi.fn(async () => ({ canceled: false, filePaths: ["/a/hai.png", "/a/một.mp4"] }));
    const fileAt = async (path: string) => new File([path], path.slice(3), { type: "image/png" });
    bridge({ openDialog, fileAt });
    const files = await App.pickFiles("file-import-psd", ".psd,.psb", true);
    expect(files.map(({ name, type }) => [name, type])).toEqual([
      ["hai.png", ""],
      ["một.mp4", ""],
    ]);
    expect(await files[1].text()).toBe("/a/một.mp4");
    expect(openDialog).toHaveBeenCalledWith({
      properties: ["openFile", "multiSelections"],
      filters: [
        { name: "Tệp Kivrel", extensions: ["psd", "psb"] },
        { name: "Tất cả tệp", extensions: ["*"] },
      ],
    });
    openDialog.mockResolvedValue({ canceled: true, filePaths: [] });
    expect(await App.pickFiles("file-import")).toEqual([]);
    openDialog.mockRejectedValue(new Error("mất kết nối"));
    await expect(App.pickFiles("file-import")).rejects.toThrow("mất kết nối");
  });

  test("a file that can't be read is named, and the others are given", async () => {
    const toast = vi.fn();
    UI.toast = toast;
    const gone = new DOMException("A requested file or directory could not be found", "NotFoundError");
    bridge({
      openDialog: async () => ({ canceled: false, filePaths: ["/a/một.mp4", "C:\\b\\hai.png", "/a/ba.png"] }),
      fileAt: async (path) => (path.includes("hai") ? Promise.reject(gone) : new File([], path.slice(3))),
    });
    const files = await App.pickFiles("file-import", "", true);
    expect(files.map(({ name }) => name)).toEqual(["một.mp4", "ba.png"]);
    expect(toast.mock.calls).toEqual([
      ["Không đọc được tệp: hai.png (tệp hoặc thư mục đã bị xoá / di chuyển)", "error"],
    ]);
  });

  test("the browser's picker starts beside the last file of the kind; cancelling is an empty answer", async () => {
    LastDir.usable = () => true;
    const asked: PickerOptions[] = [];
    const chosen = await handleOf("a.png");
    window.showOpenFilePicker = async (options = {}) => {
      asked.push({ ...options });
      return [chosen];
    };
    await App.pickFiles("file-import", "image/png", false);
    const [file] = await App.pickFiles("file-relink1");
    expect(file.name).toBe("a.png");
    expect(asked.map(({ id, startIn }) => [id, startIn])).toEqual([
      ["kivrel-import", undefined],
      ["kivrel-import", chosen],
    ]);
    // The browser hides films that were saved under a name without an ending, unless it shows all files.
    LastDir.set("export", await handleOf("phim"));
    await App.pickFiles("file-import", "image/png", false);
    LastDir.set("export", chosen);
    expect(asked.map(({ types }) => Boolean(types))).toEqual([true, false, false]);
    window.showOpenFilePicker = cancel;
    expect(await App.pickFiles("file-import")).toEqual([]);
  });

  test("a picker that fails gives way to the plain input, whose dismissal is an empty answer too", async () => {
    LastDir.usable = () => true;
    window.showOpenFilePicker = () => Promise.reject(new TypeError("hỏng"));
    vi.spyOn(HTMLInputElement.prototype, "click").mockImplementation(function (this: HTMLInputElement) {
      expect([this.id, this.accept, this.multiple]).toEqual(["file-lib-media", ".png", true]);
      this.dispatchEvent(new Event("cancel"));
    });
    expect(await App.pickFiles("file-lib-media", ".png", true)).toEqual([]);
  });
});

describe("the folder used last", () => {
  test("is tried once more without it when it is gone, but not after a cancel or for a folder by name", async () => {
    const startIn = await handleOf("mất");
    const picker = vi.fn(async (options: PickerOptions) => {
      if (options.startIn) throw new DOMException("", "NotFoundError");
      return "tệp";
    });
    expect(await LastDir.call(picker, { startIn })).toBe("tệp");
    await expect(LastDir.call(picker, { startIn: "videos" })).rejects.toThrow();
    const cancelled = vi.fn(cancel);
    await expect(LastDir.call(cancelled, { startIn })).rejects.toThrow();
    expect([picker.mock.calls.length, cancelled.mock.calls.length]).toEqual([3, 1]);
  });

  test("is known again after a restart", async () => {
    const handle = await handleOf("nhớ.kivfx");
    LastDir.set("file import#2", handle);
    LastDir.set("file import#2", {} as FileSystemHandle);
    // @ts-expect-error: the query makes it another instance, as after a restart
    await import("./last-dir?restart");
    expect(LastDir.get("file import#2")).toBeNull();
    await LastDir.load();
    expect(await LastDir.get("file import#2")?.isSameEntry(handle)).toBe(true);
    expect(LastDir.opts<PickerOptions>("file import#2", {}).id).toBe("svl-file-import-2");
  });
});

describe("saving", () => {
  test("each kind of export starts in its own last folder, else in that of the last export", async () => {
    localStorage.clear();
    // Other tests share the browser's storage, so the last folders are kept in a local map.
    const chosen = new Map<string, FileSystemHandle>();
    vi.spyOn(LastDir, "get").mockImplementation((kind) => chosen.get(kind) ?? null);
    vi.spyOn(LastDir, "set").mockImplementation((kind, handle) => void chosen.set(kind, handle!));
    const asked = savePicker();
    for (const name of ["a.png", "b.mp4", "c.webm", "d.png", "e.kivrel"]) await SaveTarget.pick(name);
    const starts = asked.map(({ startIn }) => (startIn as FileSystemHandle).name ?? startIn);
    expect(starts).toEqual(["pictures", "a.png", "b.mp4", "a.png", "d.png"]);
    window.showSaveFilePicker = cancel;
    expect(await SaveTarget.pick("a.png")).toBe("cancel");
    window.showSaveFilePicker = () => Promise.reject(new TypeError("hỏng"));
    expect(await SaveTarget.pick("a.png")).toBeNull();
  });

  test.each([
    ["phim.SVL", "svl", "phim.kivrel", "kivrel"],
    ["gói", "svlfx", "gói", "kivfx"],
    ["thư viện.vqlib", undefined, "thư viện.kivlib", "kivlib"],
    ["a.MP4", undefined, "a.MP4", "mp4"],
    ["tệp", undefined, "tệp", "bin"],
  ])("%s as %s is saved as %s", async (name, ext, defaultPath, extension) => {
    const saveDialog = vi.fn(async () => ({ canceled: false, filePath: "C:\\phim\\x.y" }));
    bridge({ saveDialog });
    expect(await SaveTarget.pick(name, ext)).toEqual({
      native: true,
      path: "C:\\phim\\x.y",
      name: "x.y",
      ext: extension,
    });
    const filters = [{ name: extension.toUpperCase(), extensions: [extension] }];
    expect(saveDialog).toHaveBeenCalledWith({ defaultPath, filters });
  });

  test("the host gets one chunk after another and is told which one is the last", async () => {
    const sent: unknown[] = [];
    const progress = vi.fn();
    let busy = false;
    const writeFile = vi.fn<Bridge["writeFile"]>(async (_path, bytes, options) => {
      expect(busy).toBe(false);
      busy = true;
      await new Promise((done) => setTimeout(done));
      busy = false;
      sent.push([(bytes as Blob).size / MIB, options]);
      return true;
    });
    bridge({ writeFile });
    /** Returns a fake blob of `size` MiB that takes no memory. */
    const large = (size: number): Blob =>
      ({ size: size * MIB, slice: (from: number, to: number) => large((to - from) / MIB) }) as Blob;
    await SaveTarget.nativeWrite("/a", large(40), progress);
    expect(sent).toEqual([
      [16, { append: false, last: false }],
      [16, { append: true, last: false }],
      [8, { append: true, last: true }],
    ]);
    expect(progress.mock.calls.flat()).toEqual([0.4, 0.8, 1]);
    await SaveTarget.nativeWrite("/a", new Blob());
    expect(sent.at(-1)).toEqual([0, { append: false, last: true }]);
    writeFile.mockRejectedValue(new Error("đĩa đầy"));
    await expect(SaveTarget.nativeWrite("/a", new Blob(["tệp"]))).rejects.toThrow("đĩa đầy");
  });

  test("a write that breaks off leaves the old content", async () => {
    const handle = await handleOf("cũ.txt");
    const target = { handle, name: "cũ.txt", ext: "txt" };
    await SaveTarget.write(target, new Blob(["bản cũ"]));
    const gone = new Blob(["mới"]);
    vi.spyOn(FileSystemWritableFileStream.prototype, "close").mockRejectedValue(new Error("đĩa đầy"));
    await expect(SaveTarget.write(target, gone)).rejects.toThrow("đĩa đầy");
    vi.restoreAllMocks();
    expect(await (await handle.getFile()).text()).toBe("bản cũ");
    await SaveTarget.write(target, gone);
    expect(await (await handle.getFile()).text()).toBe("mới");
  });
});

describe("imported files", () => {
  const medium = (kind: string): MediaItem =>
    ({ id: kind, name: kind, kind, size: 1, width: 8, height: 8, duration: 3 }) as MediaItem;

  test("follow one another from the playhead on, sound beside what comes next", async () => {
    for (const kind of ["image", "audio", "video"] as const)
      App.registerLayerType({ id: kind, label: kind, mediaKind: kind, defaultDuration: 5 });
    App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }], "C1");
    const items = ["image", "audio", "video"].map(medium);
    for (const item of items) Media.items.set(item.id, item);
    vi.spyOn(Media, "importFiles").mockResolvedValue(items);
    App.state.time = 2;
    Project.addMedia(items[0], 0);
    await App.importFiles([], { add: true });
    const added = App.project.layers.filter((layer) => layer.start > 0);
    const end = Project.layerEnd(added.find((layer) => layer.type === "image")!);
    expect(added.map((layer) => [layer.type, layer.start]).sort()).toEqual([
      ["audio", end],
      ["image", 2],
      ["video", end],
    ]);
  });

  test("are not placed in a project opened meanwhile", async () => {
    App.project.replace([{ comp: { ...defaultComp(), id: "C1" }, layers: [] }], "C1");
    vi.spyOn(Media, "importFiles").mockImplementation(async () => {
      Project.newProject();
      return [medium("image")];
    });
    await App.importFiles([], { add: true });
    expect(App.project.layers).toEqual([]);
  });
});
