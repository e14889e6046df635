import { beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { Database } from "../../core/database";
import { holdsBack } from "../../shell/leave";
import { addMedium, choose, clipFile, folder, fresh, onDisk, picker, said, textOf } from "../file/test-kit";
import { Projects } from "./api";
import ".";
import { copyingReason } from "./copying-notice";
import { fileBeforeReload, returnToFile } from "./last-file";
import { attach } from "./session";
import { projectStorage } from "./shelf";

const { Project, ProjectFile } = App;
Object.defineProperty(navigator, "webdriver", { get: () => false });

/** A project that is stored in the library and was saved to this file. */
async function savedProject(name: string, isNew = true): Promise<string> {
  if (isNew) await Projects.create();
  App.edit("Chữ", () => Project.addLayer("text"));
  choose(name);
  expect(await ProjectFile.save()).toBe(true);
  return Projects.current!;
}

/** Returns what the file dialog proposed when the user saved and then cancelled. */
async function proposal(asNew = false): Promise<unknown[]> {
  picker.mockReset().mockRejectedValue(new DOMException("", "AbortError"));
  expect(await ProjectFile.save(asNew)).toBe(false);
  const [options] = picker.mock.calls[0] as [{ suggestedName: string; startIn?: FileSystemHandle }];
  return [options.suggestedName, options.startIn?.name];
}

beforeEach(async () => {
  await fresh();
  Object.assign(Projects, { hideHome: vi.fn() });
  App.Projects = Projects;
  attach(null, true);
  said();
});

test("a project opened from the library proposes its own file; a copy of it and a new project don't", async () => {
  const id = await savedProject("phim Tết.kivrel");
  await savedProject("khác.kivrel");
  await Projects.open(id);
  expect([ProjectFile.handle, await proposal()]).toEqual([null, ["phim Tết.kivrel", "phim Tết.kivrel"]]);
  await Projects.open((await Projects.duplicate(id))!);
  expect(await proposal()).toEqual(["Bố cục 1 (bản sao).kivrel", "khác.kivrel"]);
  await Projects.create();
  App.edit("Chữ", () => Project.addLayer("text"));
  expect(await proposal()).toEqual(["Bố cục 1.kivrel", "khác.kivrel"]);
  await savedProject("Bố cục 1.kivrel");
  await Projects.create();
  App.edit("Chữ", () => Project.addLayer("text"));
  expect(await proposal()).toEqual(["Bố cục 1 (bản sao).kivrel", "Bố cục 1.kivrel"]);
  await Projects.open(id);
  await Projects.remove(id);
  Projects.current = id;
  expect(await Projects.lastFile()).toBeNull();
});

test("the file of a deleted project is not proposed, also under a name that means the same file", async () => {
  const id = await savedProject("phim Tết.kivrel");
  await Projects.create();
  await Projects.remove(id);
  App.edit("Chữ", () => Project.addLayer("text"));
  const name = "PHIM TẾT".normalize("NFD");
  App.project.comp.name = name;
  expect((await proposal())[0]).toBe(`${name} (bản sao).kivrel`);
});

test("a film that the library had not copied when the program ended comes from the project's file", async () => {
  await addMedium(new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" }));
  const id = await savedProject("phim.kivrel", false);
  const key = `${id}|m1`;
  await Projects.create();
  const { files } = projectStorage;
  const { stamp } = (await projectStorage.get(id))!;
  const adding = vi.spyOn(projectStorage, "add");
  const reading = vi.spyOn(projectStorage, "files").mockResolvedValue(new Map());
  await Projects.open(id);
  reading.mockRestore();
  expect([App.Media.get("m1")!.missing, App.state.dirty]).toEqual([false, true]);
  expect([await Projects.save(), App.state.dirty, adding.mock.calls.length]).toEqual([true, false, 1]);
  // Another window that shows the project goes on with it.
  expect((await projectStorage.get(id))!.stamp).toBe(stamp);
  expect((await files(id, [key])).get(key)!.size).toBeGreaterThan(9e6);
  adding.mockRestore();
});

test("also a copy of such a project and its file from the home screen have the film, or the user learns what is missing", async () => {
  await addMedium(new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" }));
  const id = await savedProject("phim.kivrel", false);
  expect(await Projects.save()).toBe(true);
  await Projects.create();
  const { files } = projectStorage;
  const reading = vi.spyOn(projectStorage, "files");
  reading.mockImplementation(async (project, keys) => (project === id ? new Map() : files(project, keys)));
  const contents = async (project: string) => {
    const { blob, absent } = await Projects.packageOf(project);
    await Projects.untilAllCopied();
    return [(await App.Zip.read(blob)).has("media/m1.mp4"), absent.map(({ name }) => name)];
  };
  expect(await contents(id)).toEqual([true, []]);
  expect(await contents((await Projects.duplicate(id))!)).toEqual([true, []]);
  await folder.removeEntry("phim.kivrel");
  expect(await contents(id)).toEqual([false, ["phim.mp4"]]);
  said();
  await Projects.duplicate(id);
  expect(said().join()).toContain('Bản sao chưa có "phim.mp4"');
  reading.mockRestore();
});

const fileNow = async (name: string) => (await folder.getFileHandle(name)).getFile();
const database = new Database("kivrel-project-files", 1, (db) => db.createObjectStore("files"));

test.each<[string, string[], (id: string, film: File) => Promise<unknown>]>([
  [
    "another program has written the file again",
    [],
    async () => onDisk("phim.kivrel", await (await fileNow("phim.kivrel")).arrayBuffer()),
  ],
  [
    "another project with the film was saved to the file",
    [],
    async (_, film) => {
      await addMedium(await onDisk("khác.mp4", await clipFile()));
      await addMedium(film);
      await savedProject("phim.kivrel", false);
    },
  ],
  [
    "another project with a film of the same size was saved to the file",
    ["phim.mp4"],
    async (_, film) => {
      const bytes = new Uint8Array(await film.arrayBuffer());
      bytes[bytes.length - 1] = 1;
      await addMedium(new File([bytes], "phim.mp4", { type: "video/mp4" }));
      await savedProject("phim.kivrel", false);
    },
  ],
  [
    "another film of the same size was linked since, and the library has lost it",
    ["phim.mp4"],
    async (id, film) => {
      await Projects.open(id);
      App.Media.rebind("m1", new Blob([new Uint8Array(film.size)]), "video/mp4");
      App.emit("media:replaced", { id: "m1" });
      App.markDirty();
      await Projects.save();
    },
  ],
  [
    "an earlier version of the program has saved the project",
    [],
    async (id) => {
      const { contents, ...old } = await database.run<Record<string, unknown>>("files", "readonly", (store) =>
        store.get(id),
      );
      expect(contents).toBeDefined();
      await database.run("files", "readwrite", (store) => store.put(old, id));
    },
  ],
])(
  "the content of the project's file decides whether a film is found there: %s",
  async (_, absent, change) => {
    const film = new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" });
    await addMedium(film);
    const id = await savedProject("phim.kivrel", false);
    expect(await Projects.save()).toBe(true);
    await Projects.create();
    await change(id, film);
    const { files } = projectStorage;
    const reading = vi.spyOn(projectStorage, "files");
    reading.mockImplementation(async (project, keys) => (project === id ? new Map() : files(project, keys)));
    const found = await Projects.packageOf(id);
    expect(found.absent.map(({ name }) => name)).toEqual(absent);
    expect(found.blob.size > 9e6).toBe(!absent.length);
    await Projects.untilAllCopied();
    reading.mockRestore();
  },
);

test("a film goes on being copied after another program has written the project's file again", async () => {
  await addMedium(await onDisk("phim.mp4", new Blob([await clipFile(), new Uint8Array(9e6)])));
  let end = () => {};
  const held = new Promise<void>((done) => {
    end = done;
  });
  const { add } = projectStorage;
  const adding = vi.spyOn(projectStorage, "add");
  adding.mockImplementation((...args) => held.then(() => add(...args)));
  await onDisk("phim.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("phim.kivrel");
  expect(await ProjectFile.save()).toBe(true);
  const id = Projects.current!;
  await Projects.create();
  await folder.removeEntry("phim.mp4");
  await onDisk("phim.kivrel", await (await fileNow("phim.kivrel")).arrayBuffer());
  end();
  await Projects.untilAllCopied();
  adding.mockRestore();
  expect((await projectStorage.files(id, [`${id}|m1`])).get(`${id}|m1`)?.blob.size).toBeGreaterThan(9e6);
});

test("the question on closing tells which films the next start copies from the project's file, and which it can't", async () => {
  let end = () => {};
  const held = new Promise<void>((done) => {
    end = done;
  });
  const adding = vi.spyOn(projectStorage, "add").mockReturnValue(held);
  const later = "Lần mở sau sẽ chép tiếp từ “phim.kivrel”: hãy để tệp ở nguyên chỗ cũ cho đến khi xong.";
  await onDisk("phim.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("phim.kivrel");
  for (const name of ["một.mp4", "hai.mp4"]) {
    await addMedium(new File([await clipFile(), new Uint8Array(9e6), name], name, { type: "video/mp4" }));
    App.markDirty();
    if (name === "một.mp4") expect(await ProjectFile.save()).toBe(true);
    expect(await Projects.saveDocument()).toBe("stored");
    const lost =
      name === "hai.mp4" ? " Nhưng dự án sẽ thiếu “hai.mp4” cho đến khi bạn chọn lại tệp gốc." : "";
    expect((await copyingReason())!.detail).toBe(`Mọi thay đổi đã lưu. ${later}${lost}`);
  }
  await Projects.create();
  expect(holdsBack()).toBe(true);
  expect((await copyingReason())!.detail).toContain("Nhưng dự án “Bố cục 1” sẽ thiếu “hai.mp4”");
  // While a project file is being written, the usual question is right: there are changes that no file contains.
  App.edit("Chữ", () => Project.addLayer("text"));
  await Projects.saveDocument();
  choose("khác.kivrel");
  const saving = ProjectFile.save();
  await expect.poll(copyingReason).toBeUndefined();
  end();
  expect(await saving).toBe(true);
  await Projects.untilAllCopied();
  expect(await copyingReason()).toBeUndefined();
  adding.mockRestore();
});

test.each([
  ["is replaced by another one without a question if its project file contains the film", true],
  ["isn't replaced without a question if no other file contains the film", false],
])("a project whose film the full library can't take %s", async (_, isSaved) => {
  const full = new DOMException("", "QuotaExceededError");
  const adding = vi.spyOn(projectStorage, "add").mockRejectedValue(full);
  await addMedium(new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" }));
  App.markDirty();
  await onDisk("phim.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("phim.kivrel");
  if (isSaved) expect(await ProjectFile.save()).toBe(true);
  expect(await Projects.save()).toBe(false);
  // As after a start: the project was opened from the library and isn't complete there.
  App.markDirty();
  const asking = vi.spyOn(App.UI, "confirm").mockResolvedValue(true);
  expect([await Projects.create(), asking.mock.calls.length]).toEqual([true, isSaved ? 0 : 1]);
  for (const spy of [adding, asking]) spy.mockRestore();
});

/** Opens a project that has lost its films, while the browser doesn't let the page read its file, which contains them. */
async function openWithoutFilms(id: string): Promise<void> {
  vi.spyOn(projectStorage, "files").mockResolvedValue(new Map());
  vi.spyOn(FileSystemFileHandle.prototype, "getFile").mockRejectedValueOnce(
    new DOMException("", "NotAllowedError"),
  );
  await Projects.open(id);
}

/** Opens a project file as from the browser's dialog, or as a dropped file without a handle. */
async function openFrom(name: string, hasHandle = true): Promise<void> {
  const handle = await folder.getFileHandle(name);
  expect(await ProjectFile.openFile(await handle.getFile(), hasHandle ? handle : null)).toBe(true);
}

test.each<[string, string, (id: string) => Promise<unknown>]>([
  ["nothing has changed", "a.kivrel", async () => {}],
  ["the program was started anew", "a.kivrel", (id) => Projects.create().then(() => Projects.open(id))],
  ["the user has deleted the file", "a.kivrel", () => folder.removeEntry("a.kivrel")],
  ["another program has changed the file", "a (bản sao).kivrel", () => onDisk("a.kivrel", "của người khác")],
  [
    "the file couldn't be written",
    "a (bản sao).kivrel",
    async () => {
      const full = new DOMException("", "QuotaExceededError");
      vi.spyOn(FileSystemFileHandle.prototype, "createWritable").mockRejectedValueOnce(full);
      picker.mockRejectedValue(new DOMException("", "AbortError"));
      expect(await ProjectFile.save()).toBe(false);
    },
  ],
  [
    "the library has refused the newest film",
    "a (bản sao).kivrel",
    async () => {
      vi.spyOn(projectStorage, "change").mockRejectedValue(new DOMException("", "QuotaExceededError"));
      await addMedium(new File([await clipFile()], "mới.mp4", { type: "video/mp4" }));
    },
  ],
  [
    "the library has lost a film, but the file still contains it",
    "a.kivrel",
    async (id) => {
      await Projects.create();
      await openWithoutFilms(id);
      document.querySelector<HTMLElement>(".dlg-foot .btn")!.click();
    },
  ],
  [
    "the library has lost a film, and the file can't be read",
    "a (bản sao).kivrel",
    async (id) => {
      await Projects.create();
      await openWithoutFilms(id);
      document.querySelector<HTMLElement>(".dlg-foot .btn")!.click();
      const refused = new DOMException("", "NotAllowedError");
      vi.spyOn(FileSystemFileHandle.prototype, "getFile").mockRejectedValue(refused);
    },
  ],
  [
    "its file was dropped, so that the program can't write to it",
    "a (bản sao).kivrel",
    async () => {
      await openFrom("a.kivrel", false);
      App.project.comp.name = "a";
    },
  ],
  [
    "the file has turned out to be damaged",
    "a (bản sao).kivrel",
    async () => {
      const whole = await (await folder.getFileHandle("a.kivrel")).getFile();
      const bytes = new Uint8Array(await whole.arrayBuffer());
      bytes[Math.floor(bytes.length / 2)]! ^= 255;
      await onDisk("a.kivrel", bytes);
      await openFrom("a.kivrel");
      await expect.poll(() => ProjectFile.handle).toBeNull();
    },
  ],
  [
    "the same file was opened again, changed and saved",
    "a (bản sao).kivrel",
    async (id) => {
      await openFrom("a.kivrel");
      App.edit("Chữ", () => Project.addLayer("text"));
      expect(await ProjectFile.save()).toBe(true);
      await Projects.open(id);
    },
  ],
  [
    "media of the project are read from a file with its name",
    "b (bản sao).kivrel",
    async () => {
      await onDisk("b.kivrel", await (await folder.getFileHandle("a.kivrel")).getFile());
      await Projects.create();
      const file = await (await folder.getFileHandle("b.kivrel")).getFile();
      await ProjectFile.importAsComp(file);
      App.project.comp.name = "b";
    },
  ],
])("the dialog for saving proposes a name that costs nobody a file: %s → %s", async (_, name, change) => {
  await Projects.create();
  await addMedium(new File([await clipFile()], "clip.mp4", { type: "video/mp4" }));
  choose("a.kivrel");
  expect(await ProjectFile.save()).toBe(true);
  expect(await Projects.save()).toBe(true);
  await change(Projects.current!);
  const proposed = await proposal(true);
  vi.restoreAllMocks();
  expect(proposed[0]).toBe(name);
});

test("after the program has reloaded the page, a save goes on in the same file, and asks if that has changed", async () => {
  const id = await savedProject("a.kivrel");
  // Two new versions of the program may follow each other without a save in between.
  for (const _ of [1, 2]) {
    const before = fileBeforeReload();
    await Projects.create();
    await Projects.open(id);
    await returnToFile(before);
  }
  App.edit("Chữ", () => Project.addLayer("text", { name: "Mới" }));
  picker.mockReset();
  expect([await ProjectFile.save(), picker.mock.calls]).toEqual([true, []]);
  expect(await textOf("a.kivrel")).toContain('"Mới"');

  const later = fileBeforeReload();
  await Projects.create();
  await onDisk("a.kivrel", "của người khác");
  await Projects.open(id);
  await returnToFile(later);
  const saved = ProjectFile.save();
  await expect.poll(() => document.querySelector(".dlg-title")?.textContent).toBe("Tệp đã thay đổi");
  document.querySelector<HTMLElement>(".dlg-foot .btn")!.click();
  expect([await saved, await textOf("a.kivrel")]).toEqual([false, "của người khác"]);
});

test.each([
  [
    "another project is open",
    async () => {
      await savedProject("b.kivrel");
      ProjectFile.handle = null;
    },
  ],
  [
    "another window has changed the project",
    async (id: string) => {
      await Projects.create();
      await Projects.rename(id, "Tên khác");
      await Projects.open(id);
    },
  ],
  [
    "the library has lost a film",
    async (id: string) => {
      await Projects.create();
      await openWithoutFilms(id);
      vi.restoreAllMocks();
    },
  ],
])("the file is not written without a question if %s", async (_, change) => {
  await addMedium(await onDisk("clip.mp4", await clipFile()));
  choose("a.kivrel");
  expect(await ProjectFile.save()).toBe(true);
  expect(await Projects.save()).toBe(true);
  const before = fileBeforeReload();
  expect(before).not.toBeNull();
  await change(Projects.current!);
  await returnToFile(before);
  expect(ProjectFile.handle).toBeNull();
});

test("a file that holds more than the library is not taken up again", async () => {
  await savedProject("a.kivrel");
  App.edit("Chữ", () => Project.addLayer("text"));
  expect(fileBeforeReload()).toBeNull();
  expect(await folder.getFileHandle("a.kivrel")).toBeTruthy();
});

test("a window that goes on with a copy of the project asks for another file than the project's", async () => {
  const id = await savedProject("a.kivrel");
  const old = await textOf("a.kivrel");
  await projectStorage.change(id, (meta) => ({ meta: { ...meta!, stamp: "của cửa sổ khác" } }));
  App.edit("Chữ", () => Project.addLayer("text"));
  picker.mockReset();
  choose("b.kivrel");
  expect([await ProjectFile.save(), ProjectFile.handle?.name]).toEqual([true, "b.kivrel"]);
  expect(picker.mock.calls).toMatchObject([[{ suggestedName: "Bố cục 1 (bản sao).kivrel" }]]);
  expect(await textOf("a.kivrel")).toBe(old);
});
