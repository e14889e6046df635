import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { SvlNative } from "../../../../main/bridge-types";
import { announceReplacement } from "../../../engine/exchange";
import { containers, movedFiles } from "../../../engine/media/moved";
import type { LibraryProjectMeta } from "../api";
import { mediaHolders } from "./api";
import { databaseStorage } from "./database";
import { fileStorage } from "./host";
import { withOldStorage } from "./moving";
import { deleteStrays } from "./unused";
import { database, STORES } from "./writing";

type Library = NonNullable<SvlNative["library"]>;

/** Returns a fake of the host's project library that keeps its files in memory. */
function memoryLibrary() {
  const projects = new Map<string, { note: unknown; files: Map<string, Blob> }>();
  const library: Library & { full: boolean } = {
    full: false,
    list: async () => [...projects.values()].map(({ note }) => note),
    note: async (id) => projects.get(id)?.note,
    files: async (id, names) => {
      const files = [...(projects.get(id)?.files ?? [])].filter(([name]) => names.includes(name));
      return Object.fromEntries(files.map(([name, blob]) => [name, new File([blob], name)]));
    },
    write: async (id, { note, keep }, files) => {
      if (library.full) throw new DOMException("Ổ đĩa đã đầy", "QuotaExceededError");
      const kept = [...(projects.get(id)?.files ?? [])].filter(([name]) => !keep || keep.includes(name));
      projects.set(id, { note, files: new Map([...kept, ...files]) });
      return true;
    },
    writePart: async (id, { files: [file], isFirst, isLast }, bytes) => {
      const { files } = projects.get(id)!;
      const { name, size } = file!;
      const whole = new Blob([...(isFirst ? [] : [files.get(name)!]), bytes]);
      if (isLast) expect(whole.size).toBe(size);
      files.set(name, whole);
      return true;
    },
    giveUpParts: async () => true,
    remove: async (id) => projects.delete(id) || true,
    room: async () => ({ free: 1, total: 2 }),
  };
  return { library, names: (id: string) => [...(projects.get(id)?.files.keys() ?? [])] };
}

const meta = (id: string): LibraryProjectMeta => ({
  id,
  name: id,
  created: 1,
  modified: 1,
  duration: 0,
  layers: 1,
  size: 4,
  media: [`${id}|m1`, `${id}|drawings/L1.png`],
  assets: { m1: "media/m1.mp4" },
  thumb: null,
  ver: "",
  kind: "json",
});
const record = (text: string, asset: string, mime: string) => ({
  blob: new Blob([text]),
  asset,
  mime,
  size: text.length,
});
const stored = (id: string) => ({
  meta: meta(id),
  text: "{}",
  files: new Map([
    [`${id}|m1`, record("phim", "media/m1.mp4", "video/mp4")],
    [`${id}|drawings/L1.png`, record("hình", "drawings/L1.png", "image/png")],
  ]),
});

beforeEach(() =>
  database.transact(STORES, "readwrite", (all) => {
    for (const name of STORES) all.objectStore(name).clear();
  }),
);

test("a long film goes on being copied after a save has replaced its file", async () => {
  const { library } = memoryLibrary();
  const files = fileStorage(library);
  await files.change("p1", () => ({ meta: meta("p1"), text: "{}" }));
  const bytes = new Uint8Array(40_000_000).fill(1);
  const [film, later] = [new Blob([bytes]), new Blob([bytes])];
  containers.set(film, { file: "phim.kivrel" });
  const { writePart } = library;
  let count = 0;
  library.writePart = async (id, part, sent) => {
    if (!count++) {
      const done = announceReplacement();
      const refuse = () => Promise.reject(new DOMException("", "NotReadableError"));
      film.slice = () => ({ arrayBuffer: refuse }) as never;
      movedFiles.set(film, later);
      done();
    }
    return writePart(id, part, sent);
  };
  const one = { blob: film, asset: "media/m1.mp4", mime: "video/mp4", size: film.size };
  await files.add("p1", new Map([["p1|m1", one]]));
  expect((await files.files("p1", ["p1|m1"])).get("p1|m1")?.size).toBe(film.size);
  expect(count).toBe(3);
});

test("projects of an earlier version move out of the browser's storage when there is room", async () => {
  const { library, names } = memoryLibrary();
  for (const id of ["p1", "p2"]) await databaseStorage.change(id, () => stored(id));
  const shelf = withOldStorage(fileStorage(library), databaseStorage);
  const ids = async () => (await shelf.list()).map(({ id }) => id).sort();

  library.full = true;
  await expect(shelf.moveAll()).rejects.toThrow("đầy");
  expect([await ids(), await shelf.text("p1"), names("p1")]).toEqual([["p1", "p2"], "{}", []]);
  // Deleting a project must work on a full disk, because the user frees space this way.
  expect([await shelf.change("p2", () => ({ meta: null })), await ids()]).toEqual([true, ["p1"]]);

  library.full = false;
  await shelf.change("p1", (found) => ({ meta: { ...found!, name: "Mới" }, text: "[]" }));
  expect(names("p1").sort()).toEqual(["drawings/L1.png", "media/m1.mp4", "project.json"]);
  expect([(await shelf.get("p1"))?.name, await shelf.text("p1"), await ids()]).toEqual(["Mới", "[]", ["p1"]]);
  const film = (await shelf.files("p1", ["p1|m1"])).get("p1|m1")!;
  expect([film.asset, film.mime, await film.blob.text()]).toEqual(["media/m1.mp4", "video/mp4", "phim"]);
  expect(await databaseStorage.list()).toEqual([]);
});

/** Returns the texts of all stored files by their keys. */
async function storedFiles() {
  const keys = await Promise.all(
    ["media", "pkg"].map((name) => database.run(name, "readonly", (store) => store.getAllKeys())),
  );
  const files = await databaseStorage.files("", keys.flat().map(String));
  const texts = await Promise.all([...files].map(async ([key, { blob }]) => [key, await blob.text()]));
  return Object.fromEntries(texts);
}

/** Lets a backup hold the files with these keys until the test ends. */
function hold(...keys: string[]) {
  const backup = { held: keys as string[] | null, inUse: [] as string[] };
  const held = async (asked: readonly string[], isSpaceShort: boolean) => {
    if (!backup.held) throw new Error("không đọc được");
    const all = isSpaceShort ? backup.inUse : backup.held;
    return asked.filter((key) => all.includes(key));
  };
  onTestFinished(mediaHolders.add({ id: "test", held }));
  return backup;
}

test("projects in files are listed although the browser's database can't be read, and none counts as lost", async () => {
  const { library } = memoryLibrary();
  const files = fileStorage(library);
  await files.change("p1", () => ({ meta: meta("p1"), text: "{}" }));
  const full = { ...databaseStorage, list: () => Promise.reject(new Error("Đầy")) };
  const storage = withOldStorage(files, full);
  expect((await storage.list()).map(({ id }) => id)).toEqual(["p1"]);
  await expect(storage.listAll!()).rejects.toThrow("Đầy");
});

test("a film that a backup needs outlives its project, but not the backup or the last free space", async () => {
  const film = "p1|m1";
  const backup = hold(film);
  const remove = () => databaseStorage.change("p1", () => ({ meta: null }));
  await databaseStorage.change("p1", () => stored("p1"));
  await remove();
  await vi.waitFor(async () => expect(await storedFiles()).toEqual({ [film]: "phim" }));
  await deleteStrays();
  expect(await storedFiles()).toEqual({ [film]: "phim" });
  backup.held = null;
  await expect(deleteStrays()).rejects.toThrow("không đọc được");
  expect(await storedFiles()).toEqual({ [film]: "phim" });
  backup.held = [];
  await deleteStrays();
  expect(await storedFiles()).toEqual({});

  Object.assign(backup, { held: [film], inUse: [film] });
  await databaseStorage.change("p1", () => stored("p1"));
  await remove();
  await databaseStorage.clearHeld!();
  expect(await storedFiles()).toEqual({ [film]: "phim" });
  backup.inUse = [];
  await databaseStorage.clearHeld!();
  expect(await storedFiles()).toEqual({});
});

test("a film that a backup needs stays beside the newer one that replaces it", async () => {
  hold("p1|m1", "p1|m1|4");
  await databaseStorage.change("p1", () => stored("p1"));
  const replace = (text: string) =>
    databaseStorage.add("p1", new Map([["p1|m1", record(text, "media/m1.mp4", "video/mp4")]]));
  for (const text of ["phim mới", "phim mới nhất"]) await replace(text);
  const drawing = { "p1|drawings/L1.png": "hình" };
  expect(await storedFiles()).toEqual({ ...drawing, "p1|m1": "phim mới nhất", "p1|m1|4": "phim" });
});

test.each([
  ["it is put back unchanged", 1e9, "phim"],
  ["there is only room for the new film", 10, "phim mới"],
])("a film that a backup needs isn't copied aside if %s", async (_, quota, text) => {
  hold("p1|m1", "p1|m1|4");
  await databaseStorage.change("p1", () => stored("p1"));
  vi.spyOn(databaseStorage, "storage").mockResolvedValueOnce({ usage: 0, quota, persisted: true });
  await databaseStorage.add("p1", new Map([["p1|m1", record(text, "media/m1.mp4", "video/mp4")]]));
  expect(await storedFiles()).toEqual({ "p1|drawings/L1.png": "hình", "p1|m1": text });
});

test("a film that the user replaces just before it is written doesn't take the place of the newer one", async () => {
  const film = "p1|m1";
  await databaseStorage.change("p1", () => stored("p1"));
  const answers: ((held: string[]) => void)[] = [];
  const held = () => new Promise<string[]>((resolve) => answers.push(resolve));
  const remove = mediaHolders.add({ id: "slow", held });
  const adding = databaseStorage.add(
    "p1",
    new Map([[film, record("phim dài", "media/m1.mp4", "video/mp4")]]),
  );
  await vi.waitFor(() => expect(answers.length).toBe(1));
  const files = new Map([[film, record("ngắn", "media/m1.mp4", "video/mp4")]]);
  await databaseStorage.change("p1", (found) => ({ meta: { ...found!, msize: { [film]: 4 } }, files }));
  remove();
  answers[0]!([]);
  await adding;
  expect((await storedFiles())[film]).toBe("ngắn");
});

test("a large file replaces a small one that was stored while a film was being written", async () => {
  await databaseStorage.change("p1", () => ({ ...stored("p1"), files: new Map() }));
  const small = record("nhỏ", "media/m1.mp4", "video/mp4");
  await database.run("pkg", "readwrite", (store) => store.put(small, "p1|m1"));
  await databaseStorage.add("p1", new Map([["p1|m1", record("phim lớn", "media/m1.mp4", "video/mp4")]]));
  expect(await storedFiles()).toEqual({ "p1|m1": "phim lớn" });
});
