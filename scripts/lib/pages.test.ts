import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { findPages, offlineFiles } from "./pages.mjs";

it("finds the pages to build and lists every file of them, under another name after each change", () => {
  const folder = mkdtempSync(join(tmpdir(), "kivrel-pages-"));
  const put = (name: string, text = "") => {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  };
  const list = () => {
    (offlineFiles.writeBundle as (options: { dir: string }) => void)({ dir: folder });
    const scope = { offlineFiles: { build: "", files: [] as string[] } };
    new Function("self", readFileSync(join(folder, "offline-files.js"), "utf8"))(scope);
    return scope.offlineFiles;
  };
  try {
    for (const name of [
      "index.html",
      "controls.html",
      "help/guide.html",
      "public/x.html",
      "a.js",
      "a.js.map",
    ])
      put(name);
    expect(findPages(folder)).toEqual(["help/guide.html", "index.html"].map((name) => join(folder, name)));
    const before = list();
    expect(before.files).toEqual([
      "./a.js",
      "./controls.html",
      "./help/guide.html",
      "./index.html",
      "./public/x.html",
    ]);
    expect(list()).toEqual(before);
    put("a.js", "1");
    expect(list().build).not.toBe(before.build);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
