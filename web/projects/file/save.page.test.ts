import { beforeEach, describe, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { openInput } from "../../engine/decode/input";
import { loadNow } from "../../engine/loading";
import { holdsBack } from "../../shell/leave";
import { addMedium, choose, clipFile, files, folder, fresh, onDisk, picker, said, textOf } from "./test-kit";

// The browser of the tests keeps its databases in memory. There, a stored file is only a reference to the original.
vi.mock("../../core/on-disk", () => ({
  onDisk: async (blob: Blob) => new Blob([await blob.arrayBuffer()], { type: blob.type }),
}));

const { Project, Media, ProjectFile } = App;

beforeEach(fresh);

const readable = (id: string) =>
  Media.get(id)!
    .file!.slice(4, 8)
    .text()
    .catch(() => "không đọc được");

test("the first save asks, the next ones write the same file, and the media go on playing from it", async () => {
  await addMedium(await onDisk("clip.mp4", await clipFile()));
  choose("phim.kivrel");
  const saved = vi.fn();
  const stop = App.on("project:saved", saved);
  for (let i = 0; i < 3; i++) {
    App.markDirty();
    expect(await ProjectFile.save()).toBe(true);
    expect(await readable("m1")).toBe("ftyp");
  }
  stop();
  expect([picker.mock.calls.length, App.state.dirty, saved.mock.calls.length]).toEqual([1, false, 3]);
  expect(picker.mock.calls[0]?.[0]).toMatchObject({ id: "kivrel-project", suggestedName: "Bố cục 1.kivrel" });
  expect(said()[0]).toMatch(/^Đã lưu phim\.kivrel \(\d+ KB, 1 media\)$/);
  const zip = await App.Zip.read(await (await folder.getFileHandle("phim.kivrel")).getFile());
  const clip = await zip.bytes("media/m1.mp4");
  expect(App.Zip.crcUpdate(0, clip)).toBe(zip.entries.get("media/m1.mp4")?.crc);
  await folder.removeEntry("clip.mp4");
  expect(await ProjectFile.openFile(await (await folder.getFileHandle("phim.kivrel")).getFile())).toBe(true);
  expect(await readable("m1")).toBe("ftyp");
});

test("a source that is gone is named before any dialog, and no file is created", async () => {
  for (let i = 1; i <= 7; i++) {
    await addMedium(await onDisk(`c${i}.mp4`, await clipFile()));
    await folder.removeEntry(`c${i}.mp4`);
  }
  expect([await ProjectFile.save(), picker.mock.calls, await files()]).toEqual([false, [], []]);
  const names = [1, 2, 3, 4, 5, 6].map((i) => `"c${i}.mp4"`).join(", ");
  expect(said()).toEqual([
    `Không lưu được dự án: Tệp gốc của 7 media (${names} và 1 tệp khác) đã bị xoá hoặc di chuyển nên không đọc được. ` +
      "Hãy chép tệp đó về lại chỗ cũ, hoặc xoá media đó khỏi dự án rồi Lưu lại.",
  ]);
  expect(App.state.dirty).toBe(true);
});

test("media that the library kept are taken from there", async () => {
  const clip = await clipFile();
  await addMedium(await onDisk("clip.mp4", clip));
  await folder.removeEntry("clip.mp4");
  const recoverMedia = vi.fn(async ([id]: readonly string[]) => {
    Media.rebind(id!, clip);
    return [id!];
  });
  App.Projects = { recoverMedia } as never;
  choose("phim.kivrel");
  expect([await ProjectFile.save(), recoverMedia.mock.calls]).toEqual([true, [[["m1"], false]]]);
  App.Projects = undefined as never;
});

test("a file that was moved away: a warning, then the dialog; the media are found where they came from", async () => {
  await addMedium(await onDisk("clip.mp4", await clipFile()));
  choose("phim.kivrel");
  await ProjectFile.save();
  await folder.removeEntry("phim.kivrel");
  choose("mới.kivrel");
  said();
  expect(await ProjectFile.save()).toBe(true);
  expect(said()[0]).toBe('Tệp "phim.kivrel" đã bị xoá hoặc di chuyển — hãy chọn nơi lưu mới.');
  expect([await readable("m1"), ProjectFile.handle?.name]).toEqual(["ftyp", "mới.kivrel"]);
});

describe("a save that fails half way", () => {
  /** Makes the next save fail with this error after its first 100 bytes. */
  function breakWriting(error: Error): void {
    const { createWritable } = FileSystemFileHandle.prototype;
    vi.spyOn(FileSystemFileHandle.prototype, "createWritable").mockImplementationOnce(async function (
      this: FileSystemFileHandle,
    ) {
      const writer = await createWritable.call(this);
      const write = writer.write.bind(writer);
      writer.write = async (chunk) => {
        await write((chunk as Blob).slice(0, 100));
        throw error;
      };
      return writer;
    });
  }
  const full = () => new DOMException("exceeded", "QuotaExceededError");

  test("leaves the old file whole and the project modified, and asks for another place once", async () => {
    await addMedium(await onDisk("clip.mp4", await clipFile()));
    choose("phim.kivrel");
    await ProjectFile.save();
    const old = await textOf("phim.kivrel");
    said();
    App.markDirty();
    breakWriting(full());
    picker.mockRejectedValue(new DOMException("", "AbortError"));
    expect(await ProjectFile.save()).toBe(false);
    expect(said()).toEqual(["Không ghi được vào tệp cũ (ổ đĩa đã đầy) — hãy chọn nơi lưu mới."]);
    expect([(await textOf("phim.kivrel")) === old, App.state.dirty, ProjectFile.handle]).toEqual([
      true,
      true,
      null,
    ]);
    expect([await readable("m1"), ProjectFile.busy()]).toEqual(["ftyp", false]);
  });

  test("leaves no empty file where there was none", async () => {
    choose("phim.kivrel");
    breakWriting(full());
    expect([await ProjectFile.save(), await files()]).toEqual([false, []]);
    expect(said()).toEqual(["Không lưu được dự án: ổ đĩa đã đầy"]);
  });

  test("because a medium vanished: it is named, and the file stays the target", async () => {
    await addMedium(await onDisk("clip.mp4", await clipFile()));
    Project.addLayer("solid");
    choose("phim.kivrel");
    await ProjectFile.save();
    await addMedium(await onDisk("mới.mp4", await clipFile()));
    said();
    const build = ProjectFile.buildPackage;
    vi.spyOn(ProjectFile, "buildPackage").mockImplementationOnce(async (...args) => {
      await folder.removeEntry("mới.mp4");
      return build(...args);
    });
    const old = await textOf("phim.kivrel");
    expect([await ProjectFile.save(), (await textOf("phim.kivrel")) === old]).toEqual([false, true]);
    expect(said()[0]).toMatch(/^Không lưu được dự án: Tệp gốc của 1 media \("mới\.mp4"\)/);
    expect([ProjectFile.handle?.name, App.state.dirty]).toEqual(["phim.kivrel", true]);
  });
});

test("changes made while the file is being written stay unsaved; another save does nothing meanwhile", async () => {
  choose("phim.kivrel");
  App.markDirty();
  const { getFile } = FileSystemFileHandle.prototype;
  const during: unknown[] = [];
  vi.spyOn(FileSystemFileHandle.prototype, "getFile").mockImplementationOnce(async function (
    this: FileSystemFileHandle,
  ) {
    App.edit("Thêm", () => Project.addLayer("solid"));
    during.push(
      await ProjectFile.save(),
      ProjectFile.turn(),
      await ProjectFile.openFile(new File(["{}"], "a")),
    );
    return getFile.call(this);
  });
  expect([await ProjectFile.save(), during, App.state.dirty]).toEqual([true, [false, "no", false], true]);
  expect([ProjectFile.turn(), document.getElementById("svl-progress")]).toEqual(["yes", null]);
});

test("a project can be saved over its own file, although the browser empties the chosen file at once", async () => {
  await addMedium(await onDisk("clip.mp4", await clipFile()));
  choose("phim.kivrel");
  await ProjectFile.save();
  picker.mockImplementation(async () => {
    await onDisk("phim.kivrel", "");
    return folder.getFileHandle("phim.kivrel");
  });
  expect([await ProjectFile.save(true), await readable("m1")]).toEqual([true, "ftyp"]);
});

test.each([
  ["its file", false],
  ["the library, which is still copying the film from this file", true],
])(
  "a clip that undo brings back after a save still has its film; the project was opened from %s",
  async (_, isStored) => {
    const { id } = await addMedium(new File([await clipFile()], "clip.mp4", { type: "video/mp4" }));
    App.edit("Phim", () => Project.addLayer("video", { mediaId: id }));
    choose("phim.kivrel");
    await ProjectFile.save();
    const handle = await folder.getFileHandle("phim.kivrel");
    const stored = isStored ? new Map([["media/m1.mp4", Media.get(id)!.file!]]) : undefined;
    await ProjectFile.openFile(await handle.getFile(), handle, stored);
    App.edit("Xóa", () => Project.removeLayers([App.project.layers[0]!.id]));
    Media.remove(id);
    expect(await ProjectFile.save()).toBe(true);
    App.History.undo();
    expect([await readable(id), await ProjectFile.save()]).toEqual(["ftyp", true]);
  },
);

test("cancelling writes nothing, says nothing and asks again; a new project forgets the file", async () => {
  picker.mockRejectedValueOnce(new DOMException("", "AbortError"));
  expect([await ProjectFile.save(), said()]).toEqual([false, []]);
  choose("phim.kivrel");
  expect(await ProjectFile.save()).toBe(true);
  Project.newProject();
  expect(ProjectFile.handle).toBeNull();
});

test("without a dialog the package is downloaded, which counts only when the user takes it", async () => {
  picker.mockRejectedValue(new TypeError());
  App.markDirty();
  const download = vi.spyOn(App.util, "download").mockResolvedValueOnce(null);
  expect([await ProjectFile.save(), App.state.dirty, said()]).toEqual([false, true, []]);
  download.mockResolvedValueOnce({ via: "download", name: "Bố cục 1.kivrel" });
  expect([await ProjectFile.save(), App.state.dirty]).toEqual([true, false]);
  expect(said()[0]).toMatch(/^Đã lưu Bố cục 1\.kivrel \(.*0 media\) — tệp nằm trong thư mục Tải xuống$/);
  vi.restoreAllMocks();
});

test("if the last click is too long ago for the browser's dialog, another click opens it, and nothing is downloaded", async () => {
  const download = vi.spyOn(App.util, "download");
  const tooLate = () => Promise.reject(new DOMException("", "SecurityError"));
  const answer = async (label: string) => {
    picker.mockReset().mockImplementation(tooLate);
    const saved = ProjectFile.save();
    const button = () =>
      [...document.querySelectorAll<HTMLElement>(".dlg .btn")].find((one) => one.textContent === label);
    await expect.poll(button).toBeTruthy();
    choose("phim.kivrel");
    button()!.click();
    return saved;
  };
  expect([await answer("Hủy"), await files()]).toEqual([false, []]);
  expect([await answer("Chọn nơi lưu..."), await files()]).toEqual([true, ["phim.kivrel"]]);
  expect(download).not.toHaveBeenCalled();
  vi.restoreAllMocks();
});

test("permission to write is asked for before anything else; who refuses is told so and can answer again", async () => {
  const order: string[] = [];
  const answers = ["denied", "granted"];
  choose("phim.kivrel");
  await ProjectFile.save();
  const handle = ProjectFile.handle as FileSystemFileHandle;
  const getFile = handle.getFile.bind(handle);
  const old = await textOf("phim.kivrel");
  Object.assign(handle, {
    requestPermission: async () => order.push("permission") && answers.shift(),
    getFile: () => order.push("file") && getFile(),
  });
  picker.mockReset();
  said();
  expect([await ProjectFile.save(), order, await textOf("phim.kivrel")]).toEqual([
    false,
    ["permission"],
    old,
  ]);
  expect(said()).toEqual([expect.stringMatching(/^Chưa lưu vào tệp "phim\.kivrel"/)]);
  expect([await ProjectFile.save(), ProjectFile.handle === handle, picker.mock.calls]).toEqual([
    true,
    true,
    [],
  ]);
});

test("a file that the program gives up while the browser asks for permission isn't written, but the save goes on", async () => {
  choose("phim.kivrel");
  await ProjectFile.save();
  const old = await textOf("phim.kivrel");
  const requestPermission = async () => {
    ProjectFile.handle = null;
    return "granted";
  };
  Object.assign(ProjectFile.handle!, { requestPermission });
  App.edit("Thêm", () => Project.addLayer("solid"));
  choose("mới.kivrel");
  expect([await ProjectFile.save(), ProjectFile.handle?.name]).toEqual([true, "mới.kivrel"]);
  expect(await textOf("phim.kivrel")).toBe(old);
});

test("as long as the browser asks for permission, the project counts as being saved, and can be saved elsewhere", async () => {
  choose("phim.kivrel");
  await ProjectFile.save();
  let answer = (_: string) => {};
  const requestPermission = () => new Promise<string>((resolve) => (answer = resolve));
  Object.assign(ProjectFile.handle!, { requestPermission });
  const first = ProjectFile.save();
  const notice = () => document.querySelector(".notice")?.textContent;
  await expect.poll(notice).toContain('Chưa lưu ra tệp "phim.kivrel"');
  expect([await ProjectFile.save(), holdsBack()]).toEqual([false, true]);
  choose("khác.kivrel");
  expect([await ProjectFile.save(true), ProjectFile.handle?.name]).toEqual([true, "khác.kivrel"]);
  answer("granted");
  expect([await first, notice(), holdsBack()]).toEqual([false, undefined, false]);

  Object.assign(ProjectFile.handle!, { requestPermission });
  const second = ProjectFile.save();
  Project.newProject();
  choose("mới.kivrel");
  expect([holdsBack(), await ProjectFile.save(), ProjectFile.handle?.name]).toEqual([
    false,
    true,
    "mới.kivrel",
  ]);
  answer("granted");
  expect([await second, ProjectFile.handle?.name]).toEqual([false, "mới.kivrel"]);
});

describe("a file that another program has changed since", () => {
  const press = async (label: string) => {
    const buttons = () => [...document.querySelectorAll<HTMLElement>(".dlg-foot .btn")];
    await vi.waitFor(() => expect(buttons()).toHaveLength(3));
    buttons()
      .find((one) => one.textContent === label)!
      .click();
  };

  test.each([
    ["Hủy", false, "của người khác", false],
    ["Ghi đè", true, "PK", false],
    ["Lưu thành tệp khác...", true, "của người khác", true],
  ])("%s", async (label, saved, old, elsewhere) => {
    choose("phim.kivrel");
    await ProjectFile.save();
    await onDisk("phim.kivrel", "của người khác");
    choose("mới.kivrel");
    const [result] = await Promise.all([ProjectFile.save(), press(label)]);
    expect([result, (await textOf("phim.kivrel")).startsWith(old)]).toEqual([saved, true]);
    expect((await files()).includes("mới.kivrel")).toBe(elsewhere);
  });
});

test("who comes back from moving the project file finds its media read from where they were before", async () => {
  await addMedium(new File([await clipFile()], "a.mp4", { type: "video/mp4" }));
  choose("phim.kivrel");
  await ProjectFile.save();
  await folder.removeEntry("phim.kivrel");
  expect(await readable("m1")).toBe("không đọc được");
  window.dispatchEvent(new Event("focus"));
  await expect.poll(() => readable("m1")).toBe("ftyp");
});

test("who comes back once a film's file is there again sees the film again", async () => {
  const { id } = await addMedium(await onDisk("a.mp4", await clipFile()));
  const { rt } = Project.addLayer("video", { mediaId: id });
  const { video } = rt;
  const gone = { code: MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED } as MediaError;
  vi.spyOn(video!, "error", "get").mockReturnValue(gone);
  window.dispatchEvent(new Event("focus"));
  await expect.poll(() => rt.video !== video && rt.video?.error).toBe(null);
});

test("a film whose file goes while the window keeps the focus goes on from the library's copy", async () => {
  const clip = await clipFile();
  const { id } = await addMedium(await onDisk("thẻ nhớ.mp4", clip));
  const { rt } = Project.addLayer("video", { mediaId: id });
  const { video } = rt;
  loadNow(video!);
  await folder.removeEntry("thẻ nhớ.mp4");
  const recoverMedia = async ([lost]: readonly string[]) => {
    Media.rebind(lost!, clip);
    return [lost!];
  };
  App.Projects = { recoverMedia } as never;
  video!.dispatchEvent(new Event("error"));
  await expect.poll(() => readable(id)).toBe("ftyp");
  await expect.poll(() => rt.video).not.toBe(video);
  App.Projects = undefined as never;
});

test("an export takes lost media from elsewhere, and names those that are lost for good", async () => {
  App.registerExporter({ id: "thử", label: "Thử", order: 1, options: [], run: () => ({}) });
  for (const name of ["a.mp4", "b.mp4"]) {
    const { id } = await addMedium(await onDisk(name, await clipFile()));
    Project.addLayer("video", { mediaId: id });
  }
  choose("phim.kivrel");
  await ProjectFile.save();
  for (const name of ["a.mp4", "phim.kivrel"]) await folder.removeEntry(name);
  said();
  await App.runExporter("thử");
  expect(said()).toEqual(['Tệp xuất ra thiếu 1 media không đọc được: "a.mp4".']);
  expect([await readable("m1"), await readable("m2")]).toEqual(["không đọc được", "ftyp"]);
});

test("the desktop host writes to the path without waiting for the library, and the media are then read from the new file", async () => {
  App.Projects = { untilComplete: () => new Promise(() => {}), isComplete: () => false } as never;
  await addMedium(await onDisk("clip.mp4", await clipFile()));
  const chunks: Blob[] = [];
  let lying: Promise<File>;
  const saveDialog = vi.fn(async (_options: object) => ({ canceled: false, filePath: "/nhà/phim.kivrel" }));
  const svlNative = {
    saveDialog,
    writeFile: async (_path: string, chunk: Blob) => chunks.push(chunk),
    fileAt: () => {
      if (chunks.length) lying = onDisk("trên đĩa", new Blob(chunks.splice(0)));
      return lying;
    },
  };
  vi.stubGlobal("svlNative", svlNative);
  for (let i = 0; i < 2; i++) {
    expect([await ProjectFile.save(), await readable("m1")]).toEqual([true, "ftyp"]);
  }
  expect(ProjectFile.handle).toMatchObject({ native: true, path: "/nhà/phim.kivrel" });
  // The dialog proposes the project's own file again, although the library doesn't have its film yet.
  expect(await ProjectFile.save(true)).toBe(true);
  expect(saveDialog).toHaveBeenLastCalledWith(expect.objectContaining({ defaultPath: "/nhà/phim.kivrel" }));
  App.Projects = undefined as never;
  vi.unstubAllGlobals();
});

test("nobody reads from the file while it is replaced; what is read for long goes on in the new one", async () => {
  const { file } = await addMedium(await onDisk("clip.mp4", await clipFile()));
  const [kept, removed] = [0, 1].map(() => Project.addLayer("video", { mediaId: "m1" }));
  const players = [kept!, removed!].map(({ rt }) => rt.video!);
  players.forEach(loadNow);
  App.edit("Xóa", () => Project.removeLayers([removed!.id]));
  const input = await openInput(file!);
  const open: boolean[] = [];
  const { close } = FileSystemWritableFileStream.prototype;
  const closing = vi.spyOn(FileSystemWritableFileStream.prototype, "close");
  closing.mockImplementation(function (this: FileSystemWritableFileStream) {
    open.push(...players.map((player) => player.hasAttribute("src")));
    return close.call(this);
  });
  choose("phim.kivrel");
  expect([await ProjectFile.save(), open]).toEqual([true, [false, false]]);
  closing.mockRestore();
  await folder.removeEntry("clip.mp4");
  expect((await input.getPrimaryVideoTrack())?.codec).toBe("avc");
  input.dispose();
  await expect.poll(() => kept!.rt.video?.src).toBe(Media.get("m1")?.url);

  const held = new DOMException("", "NoModificationAllowedError");
  vi.spyOn(FileSystemWritableFileStream.prototype, "close").mockRejectedValueOnce(held);
  picker.mockRejectedValue(new DOMException("", "AbortError"));
  expect(await ProjectFile.save()).toBe(false);
  expect(said()).toContain(
    "Không ghi được vào tệp cũ (tệp đang được dùng, ở một chương trình khác hoặc trong dự án) — hãy chọn nơi lưu mới.",
  );
  await expect.poll(() => kept!.rt.video?.src).toBe(Media.get("m1")?.url);
});
