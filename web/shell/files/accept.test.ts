/*
 * Checks how an accept list becomes extensions and picker types, and which folder a file chooser
 * starts in.
 */
import { expect, test } from "vitest";
import { extensionsOf, hostFilters, pickerTypes } from "./accept";
import { ids } from "./picker-ids";

test.each([
  ["image/*,.png", [".png", ".jpg", ".jpeg", ".webp", ".gif", ".bmp", ".svg", ".avif"]],
  [" .PSD ; .psb,, image/jpeg", [".psd", ".psb", ".jpg", ".jpeg"]],
  ["application/zip,.x-y,*", []],
])("the accept list %j names %j", (accept, extensions) => {
  expect(extensionsOf(accept)).toEqual(extensions);
});

// The expected extensions come from `extensionsOf` itself, so these cases check only the type and
// the shape.
test.each([
  [".kivrel,.svl,.json,application/json,application/zip", "application/x-kivrel"],
  [".png,.mp4", "video/mp4"],
  [".kivfx,.json", "application/x-kivfx"],
  [".psd", "application/octet-stream"],
])("the picker gets %j as %s", (accept, type) => {
  expect(pickerTypes(accept)).toEqual([
    { description: "Tệp Kivrel", accept: { [type]: extensionsOf(accept) } },
  ]);
});

test("a list without extensions filters nothing", () => {
  expect([pickerTypes("application/zip"), hostFilters("")]).toEqual([undefined, undefined]);
});

// The kind alone doesn't decide: "file-open" leads to "project" for "import", but to "export" for
// "save".
test.each([
  ["file-import", "import", "import"],
  ["file-open", "import", "project"],
  ["file-import-svlfx", "import", "project"],
  ["file-import-vqlib", "import", "import"],
  ["file-relink1", "import", "import"],
  ["save-png", "import", "export"],
  ["png", "import", "import"],
  ["file-open", "save", "export"],
  ["khác", "project", "project"],
])("the chooser %s of kind %s starts where %s files were", (id, kind, folder) => {
  expect(ids.mapId(id, kind)).toBe(`kivrel-${folder}`);
});
