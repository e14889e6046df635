import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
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
