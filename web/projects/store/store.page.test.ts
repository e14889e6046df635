import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { App } from "../../core/app";
import {
  addMedium,
  clipFile,
  files,
  folder,
  fresh,
  onDisk,
  paint,
  painted,
  picker,
  pictureFile,
  said,
} from "../file/test-kit";
import "../../shell/leave";
import { Projects } from "./api";
import ".";
import { Database } from "../../core/database";
import { replaceMediaFile } from "../../engine/replace-file";
import { leaveSteps } from "../../shell/leave";
import { startSteps } from "../../shell/start";
import type { LibraryMediaRecord } from "./api";
import { attach } from "./session";
import { projectStorage } from "./shelf";
import { database, STORES } from "./shelf/writing";
import { untilPictureLoaded } from "./thumb";

const { Project, ProjectFile, Media } = App;
Object.defineProperty(navigator, "webdriver", { get: () => false });

beforeEach(async () => {
  turn.mockReturnValue("later");
  await fresh();
  Object.assign(Projects, { hideHome: vi.fn(), _warned: false });
  App.Projects = Projects;
  await database.transact(STORES, "readwrite", (all) => {
    for (const name of STORES) all.objectStore(name).clear();
  });
  localStorage.clear();
  Project.newProject();
  attach(null, true);
  said();
});

const put = vi.spyOn(IDBObjectStore.prototype, "put");
/** Returns the database keys that were written since the last call, each with the name of its store. */
const written = () => {
  const calls = put.mock.calls.map(
    ([, key], i) => `${(put.mock.contexts[i] as IDBObjectStore).name}:${String(key).replace(/^p\w+/, "p")}`,
  );
  put.mockClear();
  return calls.sort().join(" ");
};
/**
 * Prevents automatic saves. On a slow computer there is time for them between two steps of a test, which then finds
 * something stored that it hasn't saved.
 */
const turn = vi.spyOn(App.ProjectFile, "turn");
const withAutosave = () => turn.mockReset();
const text = () => Project.addLayer("text");
const edit = (name: string) => App.edit("Tên", () => void (App.project.layers[0]!.name = name));
const storedText = async (id: string) => {
  const zip = await App.Zip.read((await Projects.packageOf(id)).blob);
  return { document: JSON.parse(await zip.text("project.json")), names: zip.names };
};

/** Returns the names of the stored media files of all projects. */
const storedMedia = async () => {
  const keys = await Promise.all(
    ["media", "pkg"].map((name) => database.run(name, "readonly", (store) => store.getAllKeys())),
  );
  return keys.flat().map((key) => String(key).replace(/^.*\|/, ""));
};
/** Returns the notices that name a single file. */
const notices = () =>
  [...document.querySelectorAll(".notice")].map((el) => el.textContent).filter((one) => one.includes("“"));

test("a save writes the document, and a medium only when it is new or another file", async () => {
  await addMedium(new File([await clipFile()], "a.mp4", { type: "video/mp4" }));
  App.markDirty();
  written();
  expect([await Projects.save(), App.state.dirty, written()]).toEqual([
    true,
    false,
    "json:p media:p|m1 meta:p",
  ]);
  expect([await Projects.save(), written()]).toEqual([true, ""]);
  App.markDirty();
  expect([await Projects.save(), written()]).toEqual([true, "json:p meta:p"]);

  // A file with the same size but different content.
  const bytes = new Uint8Array(await (await clipFile()).arrayBuffer());
  bytes[bytes.length - 1]! ^= 255;
  expect(await Media.relinkWith("m1", new File([bytes], "b.mp4", { type: "video/mp4" }))).toBe(true);
  expect([await Projects.save(), written()]).toEqual([true, "json:p media:p|m1 meta:p"]);
  const { blob } = (await database.run<LibraryMediaRecord>("media", "readonly", (store) =>
    store.get(`${Projects.current}|m1`),
  ))!;
  expect(new Uint8Array(await blob.arrayBuffer()).at(-1)).toBe(bytes.at(-1));

  Media.remove("m1");
  expect(await Projects.save()).toBe(true);
  expect(await database.run("media", "readonly", (store) => store.count())).toBe(0);
});

test("the first change of a new project is stored before the picture for its card is ready", async () => {
  withAutosave();
  const order: string[] = [];
  const settle = vi.spyOn(App.FrameStep, "settle").mockImplementation(async () => order.push("picture"));
  const off = App.on("projects:saved", ({ thumb }) => void order.push(thumb ? "with picture" : "work"));
  const { Engine } = App;
  Engine.ctx = Engine.canvas.getContext("2d")!;
  Engine._dirty = true;
  App.edit("Chữ", text);
  await expect.poll(() => order).toEqual(["work", "picture", "with picture"]);
  off();
  settle.mockRestore();
  Reflect.deleteProperty(Engine, "ctx");
});

test("a project whose film loads slowly gets the picture for its card when the film is there", async () => {
  withAutosave();
  const { Engine } = App;
  Engine.ctx = Engine.canvas.getContext("2d")!;
  let tries = 0;
  const settle = vi.spyOn(App.FrameStep, "settle").mockImplementation(async () => {
    Engine.isWhole = ++tries > 1;
    return 0;
  });
  Object.assign(Engine, { _dirty: false, isWhole: false });
  App.edit("Chữ", text);
  Engine._dirty = false;
  await expect.poll(() => Projects.list().then(([project]) => project?.thumb)).toBeTruthy();
  expect(tries).toBe(2);
  settle.mockRestore();
  Reflect.deleteProperty(Engine, "ctx");
});

test("an export that begins while the picture for a card still loads is not disturbed", async () => {
  const { Engine, FrameStep } = App;
  Engine.ctx = Engine.canvas.getContext("2d")!;
  let finishLoading = () => {};
  const loading = new Promise<void>((done) => {
    finishLoading = done;
  });
  const whenReady = vi.spyOn(FrameStep, "whenReady").mockReturnValue(loading);
  const settle = vi.spyOn(FrameStep, "settle").mockResolvedValue(0);
  const waiting = untilPictureLoaded();
  const release = Engine.holdExport();
  finishLoading();
  await waiting;
  expect([whenReady, settle].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
  release();
  whenReady.mockRestore();
  settle.mockRestore();
  Reflect.deleteProperty(Engine, "ctx");
});

test("a project whose media are too many for a package opens all the same", async () => {
  await addMedium(new File([await clipFile()], "phim.mp4", { type: "video/mp4" }));
  Project.addMedia(Media.get("m1")!, 0);
  App.markDirty();
  await Projects.save();
  const id = Projects.current!;
  await Projects.create();
  const check = vi.spyOn(App.Zip, "check").mockImplementation((contents) => {
    if (contents.some(({ name }) => name.startsWith("media/"))) throw new Error("lớn hơn 4 GB");
  });
  expect(await Projects.open(id)).toBe(true);
  const { file, missing } = Media.get("m1")!;
  expect([file!.size, missing]).toEqual([(await clipFile()).size, false]);
  // Videos are opened one after another, so the layer gets its video a little later.
  await expect.poll(() => App.project.layers[0]!.rt.video!.src).toBe(Media.get("m1")!.url);
  written();
  App.markDirty();
  expect([await Projects.save(), written()]).toEqual([true, "json:p meta:p"]);
  check.mockRestore();
});

test("of many drawings a save writes the one that was painted on; opened again, none", async () => {
  const [first, second] = [Project.addLayer("drawing"), Project.addLayer("drawing")];
  for (const layer of [first, second]) paint(layer, 1);
  App.markDirty();
  written();
  const picture = (layer: { id: string }) => `media:p|drawings/${layer.id}.png`;
  expect([await Projects.save(), written()]).toEqual([
    true,
    `json:p ${picture(first)} ${picture(second)} meta:p`,
  ]);
  paint(second, 2);
  App.markDirty();
  expect([await Projects.save(), written()]).toEqual([true, `json:p ${picture(second)} meta:p`]);

  const copy = (await Projects.duplicate(Projects.current!))!;
  expect(await Projects.open(copy)).toBe(true);
  await App.ProjectFile.settled();
  const seen = App.project.layers.map((layer) => [painted(layer, 1), painted(layer, 2)]);
  expect(seen).toEqual([
    ["255,0,0,255", "255,0,0,255"],
    ["255,0,0,255", "0,0,0,0"],
  ]);
  written();
  App.markDirty();
  expect([await Projects.save(), written()]).toEqual([true, "json:p meta:p"]);
});

test("a source that is gone keeps nothing else from being stored; a stored copy is given back", async () => {
  const first = await addMedium(new File([await clipFile()], "một.mp4", { type: "video/mp4" }));
  App.markDirty();
  await Projects.save();
  first.file = await onDisk("một.mp4", await clipFile());
  await addMedium(await onDisk("hai.mp4", await clipFile()));
  for (const name of await files()) await folder.removeEntry(name);
  text();
  App.markDirty();
  // The project doesn't count as saved while one of its videos exists only on a memory card that was removed.
  expect([await Projects.saveDocument(), await Projects.save(), App.state.dirty]).toEqual([
    "stored",
    false,
    true,
  ]);
  await expect.poll(notices).toEqual([expect.stringMatching(/“hai.mp4”.*dự án “Bố cục 1” chưa được giữ đủ/)]);
  const { document } = await storedText(Projects.current!);
  expect([document.layers.length, await storedMedia()]).toEqual([1, ["m1"]]);
  expect(await Projects.recoverMedia(["m1", "m2"])).toEqual(["m1"]);
  expect((await App.ProjectFile.checkMedia()).map(({ id }) => id)).toEqual(["m2"]);

  // The memory card is back.
  Media.get("m2")!.file = await onDisk("hai.mp4", await clipFile());
  expect([await Projects.save(), App.state.dirty]).toEqual([true, false]);
  await expect.poll(notices).toEqual([]);
  expect(await storedMedia()).toEqual(["m1", "m2"]);
});

test("while a film is copied, what is done meanwhile is stored, and the project doesn't count as kept", async () => {
  const film = new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" });
  await addMedium(film);
  text();
  App.markDirty();
  let arrive = () => {};
  const { add } = projectStorage;
  const adding = vi.spyOn(projectStorage, "add").mockImplementation(async (...args) => {
    await new Promise<void>((done) => {
      arrive = done;
    });
    await add(...args);
  });
  expect([await Projects.saveDocument(), App.state.dirty]).toEqual(["stored", true]);
  const id = Projects.current!;
  edit("Trong lúc chép");
  paint(Project.addLayer("drawing"), 1);
  App.markDirty();
  expect([await Projects.saveDocument(), App.state.dirty, await storedMedia()]).toEqual([
    "stored",
    true,
    [expect.stringMatching(/^drawings/)],
  ]);
  expect((await projectStorage.text(id))!).toContain("Trong lúc chép");
  expect([await Projects.rename(id, "Phim hè"), (await Projects.list())[0]!.name]).toEqual([true, "Phim hè"]);

  // After opening another project and returning, the video is still there and still being copied to the store.
  expect([await Projects.create(), await Projects.open(id)]).toEqual([true, true]);
  expect([Media.get("m1")!.file!.size, App.state.dirty]).toEqual([film.size, true]);
  arrive();
  expect([await Projects.save(), App.state.dirty, adding.mock.calls.length]).toEqual([true, false, 1]);
  expect((await projectStorage.files(id, [`${id}|m1`])).get(`${id}|m1`)!.blob.size).toBe(film.size);
  adding.mockRestore();
});

test("a film whose copying is interrupted by a save comes out of the new file", async () => {
  const film = new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" });
  await addMedium(film);
  // The film is read from a project file.
  Media.rebind("m1", film.slice());
  App.markDirty();
  // A browser can't read the rest of a file that was replaced.
  let fail = () => {};
  const interrupted = new Promise<void>((_, refuse) => {
    fail = () => refuse(new DOMException("", "NotReadableError"));
  });
  const adding = vi.spyOn(projectStorage, "add").mockReturnValueOnce(interrupted);
  await Projects.saveDocument();
  await vi.waitFor(() => expect(adding).toHaveBeenCalledTimes(1));
  await replaceMediaFile(async () => Media.rebind("m1", film.slice()));
  fail();
  expect([await Projects.save(), await storedMedia()]).toEqual([true, ["m1"]]);
  expect(adding.mock.calls[1]![1].get(`${Projects.current}|m1`)!.blob).toBe(Media.get("m1")!.file);
  adding.mockRestore();
});

test("saves don't interrupt the copying of films that the user has imported", async () => {
  const ends: (() => void)[] = [];
  const { add } = projectStorage;
  const copy: typeof add = (id, records) => new Promise((done) => ends.push(() => done(add(id, records))));
  const adding = vi.spyOn(projectStorage, "add").mockImplementationOnce(copy).mockImplementationOnce(copy);
  for (const name of ["một.mp4", "hai.mp4"]) {
    await addMedium(await onDisk(name, new Blob([await clipFile(), new Uint8Array(9e6)])));
    App.markDirty();
    await Projects.saveDocument();
  }
  await onDisk("a.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("a.kivrel");
  // The copying of the second film begins after the first save.
  for (const i of [0, 1]) {
    await vi.waitFor(() => expect(ends).toHaveLength(i + 1));
    expect(await ProjectFile.save()).toBe(true);
    ends[i]!();
  }
  expect([await Projects.save(), adding.mock.calls.length]).toEqual([true, 2]);
  adding.mockRestore();
});

test("a film whose original is gone gets into the library also if the user saves during each attempt to copy it", async () => {
  const film = new Blob([await clipFile(), new Uint8Array(9e6)]);
  await addMedium(await onDisk("phim.mp4", film));
  await onDisk("a.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("a.kivrel");
  const { add } = projectStorage;
  let isSaved = () => {};
  const firstSave = new Promise<void>((done) => {
    isSaved = done;
  });
  const adding = vi.spyOn(projectStorage, "add").mockImplementation(async (...args) => {
    await firstSave;
    if (adding.mock.calls.length < 9) expect(await ProjectFile.save()).toBe(true);
    await add(...args);
  });
  expect(await ProjectFile.save()).toBe(true);
  await folder.removeEntry("phim.mp4");
  isSaved();
  expect(await Projects.save()).toBe(true);
  expect(adding.mock.calls.length).toBeLessThan(4);
  const key = `${Projects.current}|m1`;
  const copy = (await projectStorage.files(Projects.current!, [key])).get(key)!.blob;
  expect(await App.Zip.build([{ name: "a", blob: copy }]).then(({ entries }) => entries[0]!.crc)).toBe(
    (await App.Zip.build([{ name: "a", blob: film }])).entries[0]!.crc,
  );
  adding.mockRestore();
});

test.each([
  ["removed", 2, () => folder.removeEntry("phim.mp4")],
  ["damaged, although its beginning can be read", 3, async () => {}],
])(
  "if a film's original is %s while it is copied, the copy is made from the project file",
  async (_, count, change) => {
    await addMedium(await onDisk("phim.mp4", new Blob([await clipFile(), new Uint8Array(9e6)])));
    App.markDirty();
    let go = () => {};
    const saved = new Promise<void>((done) => {
      go = done;
    });
    const original = Media.get("m1")!.file;
    const { add } = projectStorage;
    const adding = vi.spyOn(projectStorage, "add").mockImplementation(async (id, files) => {
      await saved;
      const [{ blob }] = [...files.values()] as [LibraryMediaRecord];
      if (blob === original) throw new DOMException("", "NotReadableError");
      await add(id, files);
    });
    await Projects.saveDocument();
    await onDisk("a.kivrel", "");
    ProjectFile.handle = await folder.getFileHandle("a.kivrel");
    expect(await ProjectFile.save()).toBe(true);
    await change();
    go();
    await Projects.untilAllCopied();
    const later = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 1e6);
    expect([await Projects.save(), await storedMedia()]).toEqual([true, ["m1"]]);
    expect(adding.mock.calls.length).toBeLessThanOrEqual(count);
    for (const spy of [adding, later]) spy.mockRestore();
  },
);

test.each([
  ["is copied from the project file", true],
  ["counts as lost if no project file contains it", false],
])("a film that another program changes while it is copied %s", async (_, isSaved) => {
  const film = new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" });
  await addMedium(film);
  App.markDirty();
  let go = () => {};
  const held = new Promise<void>((done) => {
    go = done;
  });
  const { add } = projectStorage;
  const adding = vi.spyOn(projectStorage, "add").mockImplementationOnce(async (id, files) => {
    await held;
    const [[key, record]] = [...files] as [[string, LibraryMediaRecord]];
    await add(id, new Map([[key, { ...record, blob: new Blob([new Uint8Array(record.size)]) }]]));
    // Browsers refuse to read a file that was changed.
    const refuse = () => Promise.reject(new DOMException("", "NotReadableError"));
    record.blob.slice = () => ({ arrayBuffer: refuse }) as never;
  });
  await Projects.saveDocument();
  await onDisk("a.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("a.kivrel");
  if (isSaved) expect(await ProjectFile.save()).toBe(true);
  go();
  const key = `${Projects.current}|m1`;
  expect(await Projects.save()).toBe(isSaved);
  await expect.poll(() => notices().length).toBe(isSaved ? 0 : 1);
  const copy = (await projectStorage.files(Projects.current!, [key])).get(key)!.blob;
  expect(await copy.slice(4, 8).text()).toBe(isSaved ? "ftyp" : "");
  adding.mockRestore();
});

test("a film that another program changes keeps none of those from being stored that are copied together with it", async () => {
  const film = new Blob([await clipFile(), new Uint8Array(9e6)]);
  for (const name of ["một.mp4", "hai.mp4"]) await addMedium(new File([film], name, { type: "video/mp4" }));
  App.markDirty();
  const adding = vi.spyOn(projectStorage, "add").mockImplementationOnce(async () => {
    const refuse = () => Promise.reject(new DOMException("", "NotReadableError"));
    Media.get("m1")!.file!.slice = () => ({ arrayBuffer: refuse }) as never;
    throw new DOMException("", "NotReadableError");
  });
  expect([await Projects.save(), await storedMedia()]).toEqual([false, ["m2"]]);
  expect(notices().join()).toContain("“một.mp4”");
  expect(notices().join()).not.toContain("“hai.mp4”");
  expect(said()).toEqual([]);
  adding.mockRestore();
});

test("films whose originals are removed after a save come out of the project file, also when another project is open", async () => {
  for (const name of ["một.mp4", "hai.mp4"]) {
    await onDisk(name, new Blob([await clipFile(), new Uint8Array(9e6)]));
    await addMedium(await (await folder.getFileHandle(name)).getFile());
  }
  App.markDirty();
  let go = () => {};
  const held = new Promise<void>((done) => {
    go = done;
  });
  const { add } = projectStorage;
  const adding = vi.spyOn(projectStorage, "add");
  adding.mockImplementation(async (id, files) => {
    await held;
    await add(id, files);
  });
  await Projects.saveDocument();
  const id = Projects.current!;
  // A project that is opened again has new objects for the same files.
  expect([await Projects.create(), await Projects.open(id)]).toEqual([true, true]);
  await onDisk("a.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("a.kivrel");
  expect(await ProjectFile.save()).toBe(true);
  await Projects.create();
  for (const name of ["một.mp4", "hai.mp4"]) await folder.removeEntry(name);
  expect(await Projects.open(id)).toBe(true);
  expect(Media.list().map(({ missing }) => missing)).toEqual([false, false]);
  await Projects.create();
  go();
  await Projects.untilAllCopied();
  expect(await projectStorage.files(id, [`${id}|m1`, `${id}|m2`])).toHaveProperty("size", 2);
  adding.mockRestore();
});

test("a copy that ends short, because its film was emptied meanwhile, doesn't count, and is made anew", async () => {
  await addMedium(new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" }));
  App.markDirty();
  const { files: read } = projectStorage;
  const reading = vi.spyOn(projectStorage, "files").mockImplementation(async (...args) => {
    const found = await read(...args);
    // The browser reports the full size of such a copy, and fails only when its end is read.
    for (const { blob } of found.values())
      blob.slice = () => ({ arrayBuffer: () => Promise.reject(new Error("?")) }) as never;
    return found;
  });
  expect([await Projects.save(), App.state.dirty]).toEqual([false, true]);
  reading.mockRestore();
  const later = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 1e6);
  expect([await Projects.save(), App.state.dirty]).toEqual([true, false]);
  later.mockRestore();
});

test("a film that couldn't be copied yet doesn't take the place of a short one that replaces it", async () => {
  const film = new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" });
  await addMedium(film);
  App.markDirty();
  const adding = vi.spyOn(projectStorage, "add").mockRejectedValueOnce(new Error("bận"));
  expect([await Projects.save(), App.state.dirty]).toEqual([false, true]);
  const clip = new File([await clipFile()], "phim.mp4", { type: "video/mp4" });
  expect(await Media.relinkWith("m1", clip)).toBe(true);
  expect([await Projects.save(), App.state.dirty, adding.mock.calls.length]).toEqual([true, false, 1]);
  adding.mockRestore();
});

test("a stored film that is gone or was cut short is missing, and can be linked again", async () => {
  for (const name of ["một.mp4", "hai.mp4", "ba.mp4"])
    await addMedium(new File([await clipFile()], name, { type: "video/mp4" }));
  App.markDirty();
  await Projects.save();
  const id = Projects.current!;
  await Projects.create();
  const short = { blob: new Blob(["?"]), asset: "media/m2.mp4", mime: "", size: 1 };
  await database.transact(["media"], "readwrite", (all) => {
    all.objectStore("media").delete(`${id}|m1`);
    all.objectStore("media").put(short, `${id}|m2`);
  });
  const dialog = vi.spyOn(App.UI, "dialog").mockReturnValue({} as never);
  expect(await Projects.open(id)).toBe(true);
  expect(Media.list().map(({ missing }) => Boolean(missing))).toEqual([true, true, false]);
  const names = (dialog.mock.calls[0]![0].content as HTMLElement[])[1]!.textContent;
  expect([dialog.mock.calls.length, names]).toEqual([1, "một.mp4hai.mp4"]);
  dialog.mockRestore();
});

test("what could not be stored is neither replaced nor left without a question", async () => {
  text();
  App.markDirty();
  await Projects.save();
  const leave = () => {
    const event = new Event("beforeunload", { cancelable: true }) as BeforeUnloadEvent;
    const step = leaveSteps.get("project-library")!;
    return [step.run(event) === true, event.defaultPrevented];
  };
  expect(leave()).toEqual([true, false]);
  edit("Mới");
  // The change is still being stored, so the browser has to ask before it closes the page.
  expect(leave()).toEqual([true, true]);
  expect([await Projects.save(), leave()]).toEqual([true, [true, false]]);

  put.mockImplementation(() => {
    throw new DOMException("Đầy", "QuotaExceededError");
  });
  edit("Chưa lưu");
  App.UI.confirm = vi.fn(async () => false);
  expect([await Projects.save(), await Projects.create()]).toEqual([false, false]);
  expect(App.UI.confirm).toHaveBeenCalledWith(
    "Dự án hiện tại có thay đổi chưa lưu. Tạo dự án mới?",
    "Tạo mới",
  );
  expect(App.project.layers[0]!.name).toBe("Chưa lưu");
  expect(leave()).toEqual([false, false]);
  expect(said()).toEqual(["Không tự lưu được dự án: Đầy — hãy Lưu (Ctrl+S) ra tệp .svl."]);
  put.mockRestore();
  expect([await Projects.save(), await Projects.create(), App.project.layers.length]).toEqual([
    true,
    true,
    0,
  ]);
});

test("whoever leaves a project during an import is asked, and finds the files that had arrived", async () => {
  const picture = new File([await pictureFile()], "một.png");
  const importOne = Media._importOne;
  let arrive = () => {};
  vi.spyOn(Media, "_importOne").mockImplementation(async (file, options) => {
    if (file !== picture) await new Promise<void>((done) => (arrive = done));
    return importOne(file, options);
  });
  onTestFinished(() => void vi.mocked(Media._importOne).mockRestore());
  const importing = Media.importFiles([picture, new File([picture], "hai.png")]);
  await expect.poll(() => Media.list().length).toBe(1);

  const confirm = vi.fn(async () => false);
  App.UI.confirm = confirm;
  expect([await Projects.create(), Media.list().length]).toEqual([false, 1]);
  confirm.mockResolvedValue(true);
  expect([await Projects.create(), Media.list().length]).toEqual([true, 0]);
  expect(confirm.mock.calls).toEqual(Array(2).fill([expect.stringContaining('"Đang nhập"'), "Tạo mới"]));
  arrive();
  expect([await importing, App.state.dirty]).toEqual([[], false]);
  const [left] = await Projects.list();
  expect(left!.media.length).toBe(1);
});

test("projects that the browser has thrown away are named once, with the files that the user has of them", async () => {
  const look = () => startSteps.get("vanished-projects")!.run();
  const dialog = vi.spyOn(App.UI, "dialog").mockReturnValue({} as never);
  for (const name of ["Một", "Hai"]) {
    text();
    App.project.comp.name = name;
    App.markDirty();
    await Projects.save();
    if (name === "Một") App.emit("project:saved", { target: null, name: "một.kivrel", revision: 0 });
    await Projects.create();
  }
  await look();
  expect(dialog).not.toHaveBeenCalled();
  await database.transact(STORES, "readwrite", (all) => {
    for (const name of STORES) all.objectStore(name).clear();
  });
  await look();
  await look();
  const [, names] = dialog.mock.calls[0]![0].content as HTMLElement[];
  expect(dialog.mock.calls.length).toBe(1);
  expect([...names!.children].map((el) => el.textContent)).toEqual([
    "Hai: chưa từng lưu ra tệp",
    "Một: đã lưu ra tệp một.kivrel",
  ]);
  dialog.mockRestore();
});

test("a film for which there is no room costs nothing else", async () => {
  await addMedium(new File([await clipFile()], "a.mp4", { type: "video/mp4" }));
  text();
  edit("Còn đây");
  const room = vi.spyOn(Projects, "storage").mockResolvedValue({ usage: 9, quota: 10, persisted: true });
  expect([await Projects.save(), App.state.dirty]).toEqual([false, true]);
  const { document } = await storedText(Projects.current!);
  expect([document.layers[0].name, await storedMedia()]).toEqual(["Còn đây", []]);
  room.mockRestore();
  expect([await Projects.save(), App.state.dirty]).toEqual([true, false]);
  expect((await storedText(Projects.current!)).names).toEqual(["project.json", "media/m1.mp4"]);
});

test("two windows that change one project end up with one each", async () => {
  text();
  App.markDirty();
  await Projects.save();
  const id = Projects.current!;
  const meta = (await Projects.get(id))!;
  await database.run("meta", "readwrite", (store) => store.put({ ...meta, stamp: "khác" }, id));
  edit("Ở đây");
  expect([await Projects.save(), Projects.current === id]).toEqual([true, false]);
  expect((await storedText(id)).document.layers[0].name).not.toBe("Ở đây");
  expect((await storedText(Projects.current!)).document.layers[0].name).toBe("Ở đây");
  expect((await Projects.list()).map(({ name }) => name).sort()).toEqual(["Bố cục 1", "Bố cục 1 (bản sao)"]);
});

test("what another window names anew keeps its name, and goes on as one project", async () => {
  text();
  App.markDirty();
  await Projects.save();
  const id = Projects.current!;
  const otherWindow = (name: string) => {
    Projects.current = null;
    const done = Projects.rename(id, name);
    Projects.current = id;
    return done;
  };
  await otherWindow("Hai");
  await otherWindow("Ba");
  edit("Ở đây");
  expect([await Projects.save(), Projects.current, App.project.comp.name]).toEqual([true, id, "Ba"]);
  const { document } = await storedText(id);
  expect([document.comp.name, document.layers[0].name]).toEqual(["Ba", "Ở đây"]);

  // Both windows have renamed the project. The name that was given later counts.
  await otherWindow("Bốn");
  await Projects.rename(id, "Năm");
  // Renaming isn't an undo step, so undo and redo must not restore an old name.
  App.History.undo();
  App.History.redo();
  await Projects.save();
  expect((await Projects.list()).map(({ name }) => name)).toEqual(["Năm"]);
});

test("a copy has its own media; renaming and removing leave the others alone", async () => {
  await addMedium(new File([await clipFile()], "a.mp4", { type: "video/mp4" }));
  App.markDirty();
  await Projects.save();
  const first = Projects.current!;
  const copy = (await Projects.duplicate(first))!;
  expect(await Projects.rename(copy, "  Hai  ")).toBe(true);
  expect([await Projects.rename(copy, "  "), await Projects.rename("không", "x")]).toEqual([false, false]);
  expect(await Projects.remove(first)).toBe(true);
  expect([Projects.current, Media.list(), await Projects.remove(first)]).toEqual([null, [], false]);
  expect(await Projects.open(copy)).toBe(true);
  expect([App.project.comp.name, Projects.current, App.state.dirty]).toEqual(["Hai", copy, false]);
  expect(await Media.get("m1")!.file!.slice(4, 8).text()).toBe("ftyp");
  expect(await database.run("media", "readonly", (store) => store.getAllKeys())).toEqual([`${copy}|m1`]);
});

test("the project of the old tablet version comes over once and is stored apart when it is opened", async () => {
  text();
  const { blob } = await App.ProjectFile.buildPackage();
  const get = vi.fn(async () => ({ blob, name: "Cũ.svl", time: 5, ver: "1.14", layers: 1 }));
  expect([await Projects.migrate(), localStorage.getItem("svl-pm-migrated")]).toEqual([0, null]);
  App.PWA = { db: { get: vi.fn().mockRejectedValue(new Error("bận")) } } as never;
  expect([await Projects.migrate(), localStorage.getItem("svl-pm-migrated")]).toEqual([0, null]);
  App.PWA = { db: { get } } as never;
  expect([await Projects.migrate(), await Projects.migrate()]).toEqual([1, 0]);
  App.PWA = undefined;
  const [old] = await Projects.list();
  expect(old).toMatchObject({ name: "Cũ (tự lưu trước 1.15)", modified: 5, kind: "pkg", size: blob.size });
  expect([await Projects.open(old!.id), App.project.layers.length]).toEqual([true, 1]);
  expect((await Projects.get(old!.id))!.kind).toBe("json");
  expect(await database.run("pkg", "readonly", (store) => store.count())).toBe(0);
});

test("a document that comes some other way never takes the place of the stored one", async () => {
  text();
  App.markDirty();
  await Projects.save();
  const id = Projects.current!;
  const { document } = await storedText(id);
  Project.loadJSON({ ...document, comp: { ...document.comp, name: "Khác" } }, { quiet: true });
  expect([Projects.current, await Projects.save()]).toEqual([null, true]);
  expect((await Projects.list()).map(({ name }) => name).sort()).toEqual(["Bố cục 1", "Khác"]);
  Project.newProject();
  expect([Projects.current, await Projects.save()]).toEqual([null, false]);
});

test("a copy that fails is reported", async () => {
  text();
  App.markDirty();
  await Projects.save();
  const change = vi.spyOn(projectStorage, "change").mockRejectedValue(new Error("mất mạng"));
  expect([await Projects.duplicate(Projects.current!), said()]).toEqual([
    null,
    ["Không nhân bản được dự án: mất mạng"],
  ]);
  change.mockRestore();
});

test("a transaction that fails half way leaves nothing behind", async () => {
  const pair = new Database("test", 1, (db) => void db.createObjectStore("a"));
  const work = pair.transact(["a"], "readwrite", (all) => {
    all.objectStore("a").put(1, "x");
    throw new Error("hỏng");
  });
  await expect(work).rejects.toThrow("hỏng");
  expect(await pair.run("a", "readonly", (store) => store.count())).toBe(0);
});

test.each([
  ["once the copy is whole", false],
  ["at once when the copy has just become whole", true],
])("a film that is moved away while it is copied is linked %s", async (_when, whole) => {
  await addMedium(await onDisk("phim.mp4", new Blob([await clipFile(), new Uint8Array(9e6)])));
  Project.addLayer("video", { mediaId: "m1" });
  App.markDirty();
  let arrive: (() => void) | undefined;
  const { add } = projectStorage;
  const adding = vi.spyOn(projectStorage, "add").mockImplementation(async (id, records) => {
    const [[key, record]] = [...records] as [[string, LibraryMediaRecord]];
    const blob = new Blob([await record.blob.arrayBuffer()]);
    const store = () => add(id, new Map([[key, { ...record, blob }]]));
    if (whole) await store();
    await new Promise<void>((done) => {
      arrive = done;
    });
    if (!whole) await store();
  });
  await Projects.saveDocument();
  const id = Projects.current!;
  await vi.waitFor(() => expect(arrive).toBeDefined());
  await folder.removeEntry("phim.mp4");
  const dialog = vi.spyOn(App.UI, "dialog").mockReturnValue({} as never);
  expect([await Projects.create(), await Projects.open(id)]).toEqual([true, true]);
  expect([Media.get("m1")!.missing, dialog.mock.calls.length]).toEqual([!whole, 0]);
  arrive!();
  await vi.waitFor(() => expect(Media.get("m1")!.missing).toBe(false));
  await vi.waitFor(() => expect(App.project.layers[0]!.rt.video!.readyState).toBeGreaterThan(1));
  adding.mockRestore();
  dialog.mockRestore();
});

/** Pastes the film of a stored project into a new one. Returns the id of the stored project. */
async function pastedFilm(): Promise<string> {
  await addMedium(new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" }));
  App.markDirty();
  await Projects.save();
  const first = Projects.current!;
  expect([await Projects.create(), await Projects.open(first)]).toEqual([true, true]);
  const meta = Media.toJSON()[0]!;
  const { file } = Media.get("m1")!;
  await Projects.create();
  await Media.bringIn([{ meta, file }]);
  return first;
}

test.each([
  ["once others have the films that they are taking over from it", undefined],
  ["only if others can get these films", new DOMException("", "QuotaExceededError")],
])("a project is deleted %s", async (_, fault) => {
  const first = await pastedFilm();
  let arrive: (() => void) | undefined;
  const { add } = projectStorage;
  const adding = vi.spyOn(projectStorage, "add").mockImplementation(async (...args) => {
    await new Promise<void>((done) => {
      arrive = done;
    });
    if (fault) throw fault;
    await add(...args);
  });
  App.project.comp.name = "Phim hè";
  App.markDirty();
  await Projects.saveDocument();
  await vi.waitFor(() => expect(arrive).toBeDefined());
  const removed = Projects.remove(first);
  await new Promise((done) => setTimeout(done, 50));
  expect(await Projects.get(first)).toBeDefined();
  arrive!();
  expect([await removed, App.state.dirty]).toEqual([!fault, Boolean(fault)]);
  expect(Boolean(await Projects.get(first))).toBe(Boolean(fault));
  if (fault) expect(said().join()).toContain('dự án "Phim hè" còn dùng "phim.mp4"');
  adding.mockRestore();
  await Projects.remove(Projects.current!);
});

test("a project isn't deleted while only the open one, which the library can't store, reads a film from it", async () => {
  const first = await pastedFilm();
  App.project.comp.name = "Phim hè";
  App.markDirty();
  const full = vi.spyOn(projectStorage, "change");
  full.mockRejectedValue(new DOMException("", "QuotaExceededError"));
  expect([await Projects.remove(first), Boolean(await Projects.get(first))]).toEqual([false, true]);
  expect(said().join()).toContain('dự án "Phim hè" còn dùng "phim.mp4" của nó');
  full.mockRestore();
  // With free space, the library copies the film first, although the project wasn't stored since the paste.
  expect([await Projects.remove(first), await ProjectFile.checkMedia()]).toEqual([true, []]);
  expect(await storedMedia()).toEqual(["m1"]);
});

test("a project is deleted at once while another one takes over the same film from the user's own file", async () => {
  const film = new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" });
  await addMedium(film);
  App.markDirty();
  await Projects.save();
  const first = Projects.current!;
  await Projects.create();
  await addMedium(film);
  App.markDirty();
  let arrive = () => {};
  const adding = vi.spyOn(projectStorage, "add").mockReturnValueOnce(
    new Promise((done) => {
      arrive = done;
    }),
  );
  await Projects.saveDocument();
  expect([await Projects.remove(first), Projects.isCopying()]).toEqual([true, true]);
  arrive();
  await Projects.untilAllCopied();
  adding.mockRestore();
});

/**
 * Opens a new project while the library still copies the film of another one from its file. `end` ends the copying.
 * `save` saves to that file, until the program waits for the library.
 */
async function besideCopying() {
  await addMedium(new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" }));
  await onDisk("a.kivrel", (await ProjectFile.buildPackage()).blob);
  const handle = await folder.getFileHandle("a.kivrel");
  let end = (_error?: Error) => {};
  const held = new Promise<void>((done, fail) => {
    end = (error) => (error ? fail(error) : done());
  });
  const { add } = projectStorage;
  const adding = vi.spyOn(projectStorage, "add");
  adding.mockImplementation((...args) => held.then(() => add(...args)));
  onTestFinished(() => adding.mockRestore());
  await ProjectFile.openFile(await handle.getFile(), handle);
  App.markDirty();
  await Projects.saveDocument();
  await Projects.create();
  App.edit("Chữ", text);
  const stop = () => document.querySelector<HTMLElement>(".svl-prog .btn:not([hidden])");
  const save = async () => {
    ProjectFile.handle = handle;
    const saving = ProjectFile.save();
    await expect.poll(stop).not.toBeNull();
    return { saving, stop: () => stop()!.click() };
  };
  return { end, save, size: async () => (await handle.getFile()).size };
}

test("another project's file is replaced only once the library has its films", async () => {
  const { end, save, size } = await besideCopying();
  const cancelled = await save();
  cancelled.stop();
  expect(await cancelled.saving).toBe(false);
  const { saving } = await save();
  expect(await size()).toBeGreaterThan(9e6);
  end();
  // Here, the browser's database refers to films instead of copying them, so only the order can be checked.
  expect([await saving, Projects.isCopying()]).toEqual([true, false]);
  expect(await size()).toBeLessThan(9e6);
});

test("a save that replaces another project's file waits for no other films than those in it", async () => {
  const { end, save } = await besideCopying();
  await addMedium(new File([await clipFile(), new Uint8Array(9.5e6)], "dài.mp4", { type: "video/mp4" }));
  let endLong = () => {};
  const long = new Promise<void>((done) => {
    endLong = done;
  });
  vi.mocked(projectStorage.add).mockReturnValueOnce(long);
  const { saving } = await save();
  end();
  expect([await saving, Projects.isCopying()]).toEqual([true, true]);
  endLong();
  await Projects.untilAllCopied();
});

test("a save to the project's own file waits for no other project, also if both contain the same film", async () => {
  const { end } = await besideCopying();
  const film = new File([await clipFile(), new Uint8Array(9e6)], "phim.mp4", { type: "video/mp4" });
  await addMedium(film);
  await onDisk("b.kivrel", "");
  ProjectFile.handle = await folder.getFileHandle("b.kivrel");
  for (let i = 0; i < 2; i++) expect([await ProjectFile.save(), Projects.isCopying()]).toEqual([true, true]);
  end();
  await Projects.untilAllCopied();
});

test("a save waits for no film of another project that the new file contains too", async () => {
  const { end } = await besideCopying();
  const [first] = await Projects.list();
  const handle = await folder.getFileHandle("a.kivrel");
  await ProjectFile.openFile(await handle.getFile(), handle);
  App.edit("Chữ", text);
  expect([await ProjectFile.save(), Projects.isCopying()]).toEqual([true, true]);
  end();
  await Projects.untilAllCopied();
  const [[, { blob }]] = [...(await projectStorage.files(first!.id, first!.media))] as [
    [string, LibraryMediaRecord],
  ];
  expect(await blob.slice(4, 8).text()).toBe("ftyp");
});

test("a film that the library can't copy for another project isn't reported as a fault of the open one", async () => {
  const { end } = await besideCopying();
  await vi.waitFor(() => expect(projectStorage.add).toHaveBeenCalled());
  said();
  end(new DOMException("", "QuotaExceededError"));
  await Projects.untilAllCopied();
  expect([said(), Projects._warned]).toEqual([[], false]);
});

test("if the library can't take the films of another project, its file stays", async () => {
  const { end, save, size } = await besideCopying();
  picker.mockRejectedValue(new DOMException("", "AbortError"));
  const { saving } = await save();
  end(new DOMException("", "QuotaExceededError"));
  expect([await saving, picker.mock.calls.length]).toEqual([false, 1]);
  expect(said().join()).toContain(
    'tệp này còn giữ "phim.mp4" của dự án "Bố cục 1", mà thư viện chưa chép được',
  );
  expect(await size()).toBeGreaterThan(9e6);
});
