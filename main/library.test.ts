import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Readable } from "node:stream";
import { afterEach, beforeEach, expect, it } from "vitest";
import { Library } from "./library";

let folder: string;
let library: Library;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kivrel-data-"));
  library = new Library(join(folder, "library"));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

/** Stores texts as files; the stream comes in pieces that fit none of them. */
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

const onDisk = (id: string) => readdirSync(join(folder, "library", id)).length;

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
  expect(onDisk("p1")).toBe(5);
  await library.sweep();
  expect(onDisk("p1")).toBe(3);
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
    2,
  ]);
});

it("a damaged project keeps its files and hides no other; names lead to no other place", async () => {
  await write("p1", 1, { "project.json": "một" });
  await write("p2", 2, { "../../ngoài": "x", "a:b\\c": "y" });
  writeFileSync(join(folder, "library/p1/index.json"), "{ half");
  await library.sweep();
  expect([await library.list(), onDisk("p1"), onDisk("p2")]).toEqual([[2], 2, 3]);
  expect(readdirSync(folder)).toEqual(["library"]);
  await expect(library.paths("../p2", [])).rejects.toThrow("Mã dự án");
});
