import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { KeptProjects } from "./kept-projects";
import { KnownPaths } from "./paths";
import { savePath } from "./save-dialog";
import { Settings } from "./settings";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kivrel-data-"));
});

afterEach(() => rmSync(folder, { recursive: true, force: true }));

it("reads damaged settings as empty and goes on from there", () => {
  const settings = new Settings(folder);
  expect(settings.all()).toEqual({});
  for (const text of ["{ half", "[1]", "null", ""]) {
    writeFileSync(join(folder, "settings.json"), text);
    expect(settings.all()).toEqual({});
  }
  expect(settings.set("a", 1)).toEqual({ a: 1 });
  settings.rememberFolder("export", join(folder, "x.mp4"));
  expect(settings.folder("export")).toBe(folder);
  settings.set("lastExportDir", 5);
  expect(settings.folder("export")).toBeUndefined();
  expect(readFileSync(join(folder, "settings.json"), "utf8")).toContain('\n  "a": 1');
});

it("starts the Save dialog in the last folder, an absolute path where it says", () => {
  expect(savePath("a.mp4", folder)).toBe(join(folder, "a.mp4"));
  expect(savePath("../b/a.mp4", folder)).toBe(join(folder, "a.mp4"));
  expect(savePath(join(folder, "c.png"), "/elsewhere")).toBe(join(folder, "c.png"));
  expect(savePath("a.MP4", undefined).startsWith(homedir())).toBe(true);
});

it("remembers chosen paths between runs; a folder stands for the files directly in it", () => {
  const chosen = join(folder, "ghi", "hình");
  new KnownPaths(folder).add(chosen);
  const paths = new KnownPaths(folder);
  expect(paths.check(join(chosen, "a.webm"))).toBe(join(chosen, "a.webm"));
  for (const path of [
    join(chosen, "sâu", "a.webm"),
    join(folder, "ghi", "b"),
    `${chosen}/../b`,
    "hình/a.webm",
    "",
    null,
    `${chosen}/\0`,
  ])
    expect(() => paths.check(path), String(path)).toThrow("chưa được chọn");
});

it("writes nothing of the user's into the data folder, whichever way leads there", () => {
  const data = join(folder, "Kivrel");
  mkdirSync(join(data, "library"), { recursive: true });
  symlinkSync(data, join(folder, "lối tắt"));
  const paths = new KnownPaths(data);
  const isOwn = (path: string) => paths.isOwn(join(folder, path));
  expect(["Kivrel", "Kivrel/library/mới/a.kivrel", "lối tắt/a.mp4"].map(isOwn)).toEqual([true, true, true]);
  expect(["a.mp4", "Kivrel 2/a.mp4", "Kivrel.mp4", ""].map(isOwn)).toEqual([false, false, false, false]);
  paths.add(join(data, "a.kivrel"));
  expect(paths.check(join(data, "a.kivrel"))).toBe(join(data, "a.kivrel"));
  expect(() => paths.checkWritable(join(data, "a.kivrel"))).toThrow("dữ liệu riêng");
});

it("knows its data folder also on drives whose paths the system can't resolve", () => {
  const unresolved = vi.spyOn(realpathSync, "native").mockImplementation(() => {
    throw new Error("EISDIR");
  });
  const paths = new KnownPaths(join(folder, "Kivrel"));
  mkdirSync(join(folder, "Kivrel"));
  symlinkSync(join(folder, "Kivrel"), join(folder, "lối tắt"));
  const tried = ["Kivrel/a.mp4", "lối tắt/a.mp4", "a.mp4"];
  expect(tried.map((path) => paths.isOwn(join(folder, path)))).toEqual([true, true, false]);
  unresolved.mockRestore();
});

it("takes only the program's own files for backup copies of projects", () => {
  const own = ["phim", "phimhoathinh", "project12", "Hè 2026"];
  mkdirSync(join(folder, "projects"));
  for (const name of [...own, "pmjsq4k1zab1x"]) writeFileSync(join(folder, `projects/${name}.kivrel`), "");
  const kept = new KeptProjects(folder);
  expect(kept.list().map(({ id }) => id)).toEqual(["pmjsq4k1zab1x"]);
  for (const name of own) expect(() => kept.forget(name)).toThrow("không hợp lệ");
  kept.forget("pmjsq4k1zab1x");
  expect(own.every((name) => existsSync(join(folder, `projects/${name}.kivrel`)))).toBe(true);
});
