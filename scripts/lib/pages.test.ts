/*
 * Runs the page search and the plugin's real build hook on a small site in a temporary folder. The
 * hook runs twice with one script changed in between, and the two lists are compared.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, it } from "vitest";
import { findPages, offlineFiles } from "./pages.mjs";

it("finds the pages to build, and lists every file of a build so that no other build's file is taken for it", () => {
  const folder = mkdtempSync(join(tmpdir(), "kivrel-pages-"));
  const put = (name: string, text = "") => {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  };
  const list = () => {
    // The cast allows a direct call with only `dir`, the one option that the hook reads.
    (offlineFiles.writeBundle as (options: { dir: string }) => void)({ dir: folder });
    const scope = { offlineFiles: { build: "", files: {} as Record<string, string> } };
    // The list is a script that assigns to `self`, so it is run with `scope` in that place.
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
    // controls.html is left out because it lies beside index.html, and x.html because it is in
    // public/.
    expect(findPages(folder)).toEqual(["help/guide.html", "index.html"].map((name) => join(folder, name)));
    const before = list();
    // The list still names those two pages, since it covers the whole folder except source maps
    // and itself.
    expect(before.files).toEqual({
      "./a.js": "sha256-47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=",
      "./controls.html": "",
      "./help/guide.html": "",
      "./index.html": "",
      "./public/x.html": "",
    });
    expect(readFileSync(join(folder, "help/guide.html"), "utf8")).toContain(before.build);
    put("a.js", "1");
    const after = list();
    expect(after.files["./a.js"]).not.toBe(before.files["./a.js"]);
    // The page now holds both marks, because the second run adds its own after the first.
    expect(readFileSync(join(folder, "help/guide.html"), "utf8")).toContain(after.build);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
