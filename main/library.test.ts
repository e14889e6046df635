import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { PassThrough, Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { Library } from "./library";

let folder: string;
let library: Library;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kivrel-data-"));
  library = new Library(join(folder, "library"));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Stores texts as files. The stream delivers chunks of 3 bytes, which don't match the borders between the files. */
function write(id: string, note: unknown, files: Record<string, string>, keep: string[] = []) {
  const bytes = Buffer.from(Object.values(files).join(""));
  const pieces = Array.from({ length: Math.ceil(bytes.length / 3) }, (_, i) =>
    bytes.subarray(i * 3, i * 3 + 3),
  );
  const sizes = Object.entries(files).map(([name, text]) => ({ name, size: Buffer.byteLength(text) }));
  return library.write(id, { note, keep, files: sizes }, Readable.from(pieces));
}

async function texts(id: string, ...names: string[]) {
  const paths = await library.paths(id, names);
  return Object.fromEntries(Object.entries(paths).map(([name, path]) => [name, readFileSync(path, "utf8")]));
}

/** Counts the files of an entry without its index files. */
const onDisk = (id: string) =>
  readdirSync(join(folder, "library", id)).filter((name) => !name.startsWith("index.")).length;

it("changes a project's note and files at once; a file in use stays until the next page", async () => {
  await write("p1", 1, { "project.json": "một", "media/a": "phim", "media/b": "" });
  expect(await texts("p1", "project.json", "media/a", "media/b", "không")).toEqual({
    "project.json": "một",
    "media/a": "phim",
    "media/b": "",
  });
  await write("p1", 2, { "project.json": "hai" }, ["media/a"]);
  expect(await library.list()).toEqual([2]);
  expect(await texts("p1", "project.json", "media/a", "media/b")).toEqual({
    "project.json": "hai",
    "media/a": "phim",
  });
  expect(onDisk("p1")).toBe(4);
  await library.sweep();
  expect(onDisk("p1")).toBe(2);
  await library.remove("p1");
  expect([await library.list(), readdirSync(join(folder, "library"))]).toEqual([[], []]);
});

it("a save that is cut off leaves the project as it was and nothing behind", async () => {
  await write("p1", 1, { "project.json": "một" });
  const change = { note: 2, keep: [], files: [{ name: "project.json", size: 9 }] };
  await expect(library.write("p1", change, Readable.from([Buffer.from("hai")]))).rejects.toThrow();
  expect([await library.note("p1"), await texts("p1", "project.json"), onDisk("p1")]).toEqual([
    1,
    { "project.json": "một" },
    1,
  ]);
});

const inLibrary = (path: string) => join(folder, "library", path);

it.each(["", "{ half", "null"])(
  "an index that is lost or damaged (%j) costs neither project nor media",
  async (text) => {
    const spoil = (name: string) =>
      text ? writeFileSync(inLibrary(name), text) : rmSync(inLibrary(name), { force: true });
    await write("p1", 1, { "project.json": "một", "media/a": "phim" });
    await write("p2", 2, { "../../ngoài": "x", "a:b\\c": "y" });
    spoil("p1/index.json");
    await library.sweep();
    expect([await library.list(), await library.damaged()]).toEqual([[1, 2], []]);
    expect(await texts("p1", "media/a")).toEqual({ "media/a": "phim" });

    // Earlier versions of the program wrote no spare index.
    spoil("p1/index.spare.json");
    await library.sweep();
    expect([await library.list(), await library.damaged(), onDisk("p1")]).toEqual([
      [2],
      [inLibrary("p1")],
      2,
    ]);
    await write("p1", 3, { "project.json": "ba" });
    await library.sweep();
    expect([await library.list(), await library.damaged(), onDisk("p1")]).toEqual([[3, 2], [], 3]);
    expect(readdirSync(folder)).toEqual(["library"]);
    await expect(library.paths("../p2", [])).rejects.toThrow("Mã dự án");
  },
);

const read = (path: string) => readFileSync(inLibrary(path), "utf8");

it.each<[string, (older: string) => void]>([
  ["an older index came back", (older) => writeFileSync(inLibrary("p1/index.json"), older)],
  [
    "an older index came back with its files",
    (older) => {
      writeFileSync(inLibrary("p1/index.json"), older);
      writeFileSync(inLibrary(`p1/${JSON.parse(older).files["project.json"]}`), "một");
    },
  ],
  [
    "both indexes are older copies",
    (older) => {
      for (const name of ["index.json", "index.spare.json"]) writeFileSync(inLibrary(`p1/${name}`), older);
    },
  ],
  [
    "a character of a name on the disk changed",
    () =>
      writeFileSync(
        inLibrary("p1/index.json"),
        read("p1/index.json").replace(/.-kivrel-project/, "x-kivrel-project"),
      ),
  ],
  [
    "a character of a name in the project changed",
    () => writeFileSync(inLibrary("p1/index.json"), read("p1/index.json").replace('"project', '"prsject')),
  ],
  [
    "the index belongs to another project",
    () => writeFileSync(inLibrary("p1/index.json"), read("p2/index.json")),
  ],
])("no file is lost when %s", async (_what, spoil) => {
  await write("p2", 2, { "project.json": "khác" });
  await write("p1", 1, { "project.json": "một", "media/a": "phim" });
  const older = read("p1/index.json");
  await pause(5);
  await write("p1", 1, { "project.json": "hai" }, ["media/a"]);
  spoil(older);
  for (let start = 0; start < 2; start++) await library.sweep();
  const whole = { "project.json": "hai", "media/a": "phim" };
  expect([await texts("p1", "project.json", "media/a"), await library.list()]).toEqual([whole, [1, 2]]);
  await write("p1", 3, { "project.json": "ba" }, ["media/a"]);
  await library.sweep();
  expect(await texts("p1", "project.json", "media/a")).toEqual({ "project.json": "ba", "media/a": "phim" });
});

it("after a power cut the last save counts, even if the clock was set back before it", async () => {
  await write("p1", 1, { "project.json": "một" });
  const older = read("p1/index.json");
  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 3_600_000);
  await write("p1", 2, { "project.json": "hai" });
  clock.mockRestore();
  // Only the main index was already on the disk. The spare index and the deleted file are as before the save.
  writeFileSync(inLibrary("p1/index.spare.json"), older);
  writeFileSync(inLibrary(`p1/${JSON.parse(older).files["project.json"]}`), "một");
  await library.sweep();
  expect([await library.list(), await texts("p1", "project.json")]).toEqual([[2], { "project.json": "hai" }]);
});

it("keeps every file while one is missing, but not the ones that saves replace", async () => {
  await write("p1", 1, { "media/a": "phim" });
  writeFileSync(inLibrary("p1/12345678-kivrel-la"), "");
  await pause(5);
  await write("p1", 1, { "project.json": "một" }, ["media/a"]);
  const [film] = readdirSync(inLibrary("p1")).filter((name) => name.endsWith("-a"));
  renameSync(inLibrary(`p1/${film}`), inLibrary("phim"));
  for (const text of ["hai", "ba"]) await write("p1", 2, { "project.json": text }, ["media/a"]);
  await library.sweep();
  expect(onDisk("p1")).toBe(2);
  renameSync(inLibrary("phim"), inLibrary(`p1/${film}`));
  await library.sweep();
  expect(await texts("p1", "project.json", "media/a")).toEqual({ "project.json": "ba", "media/a": "phim" });
  expect(onDisk("p1")).toBe(2);
});

it("saves and deletes a project whose files came back from a backup as read-only", async () => {
  await write("p1", 1, { "project.json": "một", "media/a": "phim" });
  for (const name of readdirSync(inLibrary("p1"))) chmodSync(inLibrary(`p1/${name}`), 0o444);
  await write("p1", 2, { "project.json": "hai" }, ["media/a"]);
  expect([await library.list(), onDisk("p1")]).toEqual([[2], 2]);
  expect(read("p1/index.spare.json")).toBe(read("p1/index.json"));
  for (const name of readdirSync(inLibrary("p1"))) chmodSync(inLibrary(`p1/${name}`), 0o444);
  await library.remove("p1");
  expect(readdirSync(inLibrary(""))).toEqual([]);
});

it("clears what a first save or a deletion left when it was cut off, and nothing else", async () => {
  for (const id of ["p1", "p2"]) await write(id, id, { "media/a": "phim" });
  renameSync(inLibrary("p1/index.json"), inLibrary("p1/unfinished"));
  mkdirSync(inLibrary("p3"));
  for (const name of ["unfinished", "12345678-kivrel-phim"]) writeFileSync(inLibrary(`p3/${name}`), "");
  await library.sweep();
  expect([readdirSync(inLibrary("")), await library.damaged()]).toEqual([["p2"], []]);
});

it("leaves alone what the user has put into its folders", async () => {
  await write("p1", 1, { "media/a": "phim" });
  await write("p2", 2, { "media/a": "phim" });
  mkdirSync(inLibrary("phim"));
  const own = ["phim/Hè 2026.kivrel", "p1/Hè 2026.kivrel", "p2/Thumbs.db", "ghi"];
  own.push("p1/20260701-sinh-nhat.mp4", "p2/550e8400-e29b-41d4-a716-446655440000.mp4", "p2/20260701-L5.png");
  for (const name of own) writeFileSync(inLibrary(name), "của tôi");
  await library.sweep();
  await library.remove("p2");
  await library.sweep();
  expect([await library.list(), await library.damaged()]).toEqual([[1], []]);
  expect(own.map(read)).toEqual(own.map(() => "của tôi"));
});

it("clears files of a deleted project that an earlier version has named", async () => {
  await write("p1", 1, { "media/phim.mp4": "phim" });
  for (const name of ["index.json", "index.spare.json"]) {
    const text = read(`p1/${name}`)
      .replace(/^{"check":\d+,/, "{")
      .replace("-kivrel-", "-");
    writeFileSync(inLibrary(`p1/${name}`), text);
  }
  const [film = ""] = readdirSync(inLibrary("p1")).filter((name) => name.endsWith(".mp4"));
  renameSync(inLibrary(`p1/${film}`), inLibrary(`p1/${film.replace("-kivrel-", "-")}`));
  expect(await texts("p1", "media/phim.mp4")).toEqual({ "media/phim.mp4": "phim" });
  // An old state of a drawing, which the index no longer names.
  writeFileSync(inLibrary("p1/1a2b3c4d-L5.png"), "");
  await library.remove("p1");
  expect(readdirSync(inLibrary(""))).toEqual([]);
});

it("stores other changes while a film arrives; the film of a project that was deleted leaves nothing, nor does one that was replaced", async () => {
  await write("p1", 1, { "project.json": "một" });
  const film = new PassThrough();
  const add = () => library.write("p1", { files: [{ name: "media/a", size: 4 }] }, film);
  const added = add();
  film.write("ph");
  await write("p1", 2, { "project.json": "hai" }, ["media/a"]);
  await library.sweep();
  expect([await library.list(), await texts("p1", "media/a")]).toEqual([[2], {}]);
  film.end("im");
  await added;
  await write("p1", 3, {}, ["project.json", "media/a"]);
  expect(await texts("p1", "project.json", "media/a")).toEqual({ "project.json": "hai", "media/a": "phim" });

  const replaced = new PassThrough();
  const old = library.write("p1", { files: [{ name: "media/a", size: 4 }] }, replaced);
  replaced.write("cũ");
  await write("p1", 4, { "media/a": "phim mới" }, ["project.json"]);
  replaced.end("?");
  await old;
  expect([await texts("p1", "media/a"), onDisk("p1")]).toEqual([{ "media/a": "phim mới" }, 3]);

  const late = new PassThrough();
  const refused = library.write("p1", { files: [{ name: "media/b", size: 4 }] }, late);
  late.write("ph");
  await library.remove("p1");
  late.end("im");
  await expect(refused).rejects.toThrow("không còn");
  await expect.poll(() => readdirSync(inLibrary(""))).toEqual([]);
});
