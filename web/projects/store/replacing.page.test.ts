import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { App } from "../../core/app";
import { addMedium, choose, clipFile, folder, fresh, picker, said } from "../file/test-kit";
import { Projects } from "./api";
import ".";
import { pending } from "./pending";
import { attach } from "./session";
import { projectStorage } from "./shelf";

const { Media, Project, ProjectFile } = App;
Object.defineProperty(navigator, "webdriver", { get: () => false });

beforeEach(async () => {
  await fresh();
  Object.assign(Projects, { hideHome: vi.fn() });
  App.Projects = Projects;
  attach(null, true);
  said();
});
afterEach(() => vi.restoreAllMocks());

const film = async (name = "phim.mp4", size = 9e6) =>
  new File([await clipFile(), new Uint8Array(size)], name, { type: "video/mp4" });

/** Makes the library's disk full for films. Returns a function that frees space. */
function fillDisk(): () => void {
  const full = new DOMException("", "QuotaExceededError");
  const adding = vi.spyOn(projectStorage, "add").mockRejectedValue(full);
  return () => adding.mockRestore();
}

/** What a sudden end of the program leaves: nobody knows any more which films are still to be copied. */
async function endProgram(): Promise<void> {
  await Projects.saveDocument();
  await Projects.untilAllCopied();
  pending.clear();
  await Projects.create();
}

async function openFile(name: string): Promise<void> {
  const handle = await folder.getFileHandle(name);
  expect(await ProjectFile.openFile(await handle.getFile(), handle)).toBe(true);
}

async function saveTo(name: string, asNew = false): Promise<boolean> {
  App.edit("Chữ", () => Project.addLayer("text"));
  choose(name);
  return ProjectFile.save(asNew);
}

const sizeOf = async (name: string) => (await (await folder.getFileHandle(name)).getFile()).size;

/** Returns the names of the media that the library can't find for a project. */
const absentIn = async (id: string) => (await Projects.packageOf(id)).absent.map(({ name }) => name);

test("a film that an undo brings back is found in the project's file, whatever the project listed meanwhile", async () => {
  await addMedium(await film());
  const clip = Project.addLayer("video", { mediaId: "m1" });
  expect(await saveTo("a.kivrel")).toBe(true);
  expect(await Projects.save()).toBe(true);
  const id = Projects.current!;
  App.edit("Xóa", () => Project.removeLayers([clip.id]));
  Media.remove("m1");
  await Projects.save();
  const free = fillDisk();
  await addMedium(await film("hai.mp4", 9.5e6));
  App.markDirty();
  await Projects.saveDocument();
  for (let i = 0; i < 3 && !Media.get("m1"); i++) App.History.undo();
  expect(Media.get("m1")).toBeDefined();
  App.markDirty();
  await endProgram();
  free();
  expect(await absentIn(id)).not.toContain("phim.mp4");
});

test("a file with the only copy of another project's film stays, also if the film was saved elsewhere too", async () => {
  const free = fillDisk();
  App.edit("Đổi tên", () => void (App.project.comp.name = "Một"));
  await addMedium(await film());
  expect(await saveTo("a.kivrel")).toBe(true);
  await Projects.saveDocument();
  const id = Projects.current!;
  await openFile("a.kivrel");
  expect([await saveTo("a.kivrel"), await saveTo("b.kivrel", true)]).toEqual([true, true]);
  await openFile("a.kivrel");
  Media.remove("m1");
  said();
  picker.mockReset().mockRejectedValue(new DOMException("", "AbortError"));
  App.edit("Chữ", () => Project.addLayer("text"));
  expect(await ProjectFile.save()).toBe(false);
  expect(said().join()).toContain(
    'còn giữ "phim.mp4" của dự án "Một", mà thư viện chưa chép được: ổ đĩa đã đầy',
  );
  await endProgram();
  free();
  expect(await absentIn(id)).toEqual([]);
});

test("a file whose film is in the project twice can be saved again and again, also after a save has failed", async () => {
  const free = fillDisk();
  await addMedium(await film());
  const { file } = Media.get("m1")!;
  Media.items.set("m2", { ...Media.get("m1")!, id: "m2", file: new File([file!], "phim.mp4") });
  expect(await saveTo("a.kivrel")).toBe(true);
  await Projects.saveDocument();
  const id = Projects.current!;
  await openFile("a.kivrel");
  expect(Media.list()).toHaveLength(2);
  const saved: boolean[] = [];
  for (const fails of [false, true, false, false]) {
    if (fails) {
      const full = new DOMException("", "QuotaExceededError");
      vi.spyOn(FileSystemFileHandle.prototype, "createWritable").mockRejectedValueOnce(full);
    }
    saved.push(await saveTo("a.kivrel"));
  }
  expect(saved).toEqual([true, expect.any(Boolean), true, true]);
  expect(await Projects.open(id)).toBe(true);
  expect(Media.list().map(({ missing }) => missing)).toEqual([false, false]);
  free();
});

/**
 * The browser of the tests keeps its databases in memory. There, a stored film is only a reference to its source. Makes
 * the library store the film itself.
 */
function storeWholeFilms(): void {
  const { add } = projectStorage;
  vi.spyOn(projectStorage, "add").mockImplementation(async (project, records) => {
    const copies = [...records].map(async ([key, record]) => {
      return [key, { ...record, blob: new Blob([await record.blob.arrayBuffer()]) }] as const;
    });
    await add(project, new Map(await Promise.all(copies)));
  });
}

/** Does something while the memory card with the file a.kivrel isn't there. */
async function withoutCard(work: () => Promise<unknown>): Promise<void> {
  const { getFile } = FileSystemFileHandle.prototype;
  const card = vi.spyOn(FileSystemFileHandle.prototype, "getFile");
  card.mockImplementation(function (this: FileSystemFileHandle) {
    return this.name === "a.kivrel"
      ? Promise.reject(new DOMException("", "NotFoundError"))
      : getFile.call(this);
  });
  await work();
  card.mockRestore();
}

/** Opens a project whose film is only in the project file, on a memory card that isn't there. Returns its id. */
async function openWithoutCard(): Promise<string> {
  const free = fillDisk();
  await addMedium(await film());
  expect(await saveTo("a.kivrel")).toBe(true);
  const id = Projects.current!;
  await endProgram();
  free();
  await withoutCard(() => Projects.open(id));
  expect(Media.get("m1")!.missing).toBe(true);
  return id;
}

test.each([
  ["right after opening", []],
  ["after it was saved elsewhere without the film", ["b.kivrel"]],
])(
  "a project opened without its file gets its film back before it replaces this file: %s",
  async (_, others) => {
    await openWithoutCard();
    storeWholeFilms();
    for (const name of others) await withoutCard(() => saveTo(name));
    for (const name of others) expect(await sizeOf(name)).toBeLessThan(9e6);
    App.edit("Chữ", () => Project.addLayer("text"));
    // Browsers empty the chosen file at once.
    picker.mockImplementation(async () => {
      const handle = await folder.getFileHandle("a.kivrel");
      await (await handle.createWritable()).close();
      return handle;
    });
    expect(await ProjectFile.save(true)).toBe(true);
    expect([Media.get("m1")!.missing, (await sizeOf("a.kivrel")) > 9e6]).toEqual([false, true]);
  },
);

test("a project that was saved elsewhere without its film gets it before another project replaces the old file", async () => {
  const id = await openWithoutCard();
  storeWholeFilms();
  await withoutCard(() => saveTo("b.kivrel"));
  await Projects.create();
  expect([await saveTo("a.kivrel"), (await sizeOf("a.kivrel")) < 9e6]).toEqual([true, true]);
  expect(await absentIn(id)).toEqual([]);
});

test("a project that was saved elsewhere without its film finds it again when its memory card is back", async () => {
  const id = await openWithoutCard();
  await withoutCard(async () => {
    for (const name of ["b.kivrel", "c.kivrel"]) await saveTo(name, true);
  });
  await Projects.create();
  await Projects.open(id);
  expect(Media.get("m1")!.missing).toBe(false);
});

test("a project that the library can't read keeps its own file, and lets others be saved elsewhere", async () => {
  fillDisk();
  await addMedium(await film());
  expect(await saveTo("a.kivrel")).toBe(true);
  const damaged = Projects.current;
  await endProgram();
  const get = projectStorage.get.bind(projectStorage);
  vi.spyOn(projectStorage, "get").mockImplementation(async (id) => {
    if (id === damaged) throw new DOMException("", "NotReadableError");
    return get(id);
  });
  for (const name of ["b.kivrel", "b.kivrel"]) expect(await saveTo(name, true)).toBe(true);
  const size = await sizeOf("a.kivrel");
  said();
  expect([await saveTo("a.kivrel", true), await sizeOf("a.kivrel")]).toEqual([false, size]);
  expect(said().join()).toContain("thư viện hiện không đọc được");
});

test("saving again doesn't wait for the library while it copies a film of the open project", async () => {
  // Other tests have stored projects with the film that `film()` returns. These don't matter here.
  await addMedium(await film("một.mp4", 9.2e6));
  expect(await saveTo("a.kivrel")).toBe(true);
  const endless = new Promise<never>(() => {});
  const adding = vi.spyOn(projectStorage, "add").mockReturnValue(endless);
  // Browsers block all reading from the library's media while they write a film there.
  vi.spyOn(projectStorage, "files").mockImplementation(async (_, keys) =>
    keys.length ? endless : new Map(),
  );
  await addMedium(await film("hai.mp4", 9.5e6));
  for (let i = 0; i < 2; i++) expect(await saveTo("a.kivrel")).toBe(true);
  expect([adding.mock.calls.length > 0, (await sizeOf("a.kivrel")) > 18e6]).toEqual([true, true]);
});
