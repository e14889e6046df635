/*
 * Tests reading folders and answering the dialog's steps on a real temporary folder, which the
 * tests share and which is deleted after the last one. The table sends `take` steps through
 * `answerStep` and compares the replies. Order matters: the last test adds a folder that the
 * listing expected by the first doesn't contain.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join, parse } from "node:path";
import { afterAll, expect, it } from "vitest";
import { answerStep, readNearestFolder } from "./folder";
import type { DialogKind, Reply } from "./types";

const folder = mkdtempSync(join(tmpdir(), "kivrel-folder-"));
mkdirSync(join(folder, "Ảnh"));
for (const name of ["phim 10.kivrel", "Phim 2.kivrel", ".ẩn"]) writeFileSync(join(folder, name), "x");
// On Windows only administrators can create symbolic links.
if (process.platform !== "win32") symlinkSync(join(folder, "đã mất"), join(folder, "liên kết"));
afterAll(() => rmSync(folder, { recursive: true }));

const filters = [{ name: "Dự án", extensions: ["kivrel", "svl"] }];

it("shows folders first, then files as people count, and the nearest folder that is there", async () => {
  const view = await readNearestFolder(join(folder, "không có", "sâu"));
  // The hidden file is left out for its leading dot, and the broken link because `stat` fails on
  // it. "Phim 2" comes before "phim 10" because digits compare as numbers; as text, "1" would sort
  // before "2".
  expect(view.entries.map(({ name }) => name)).toEqual(["Ảnh", "Phim 2.kivrel", "phim 10.kivrel"]);
  expect([view.path, view.trail.at(-1)?.path, view.trail[0].path]).toEqual([
    folder,
    folder,
    parse(folder).root,
  ]);
});

const chosen = (name: string): Reply => ({ chosen: [join(folder, name)] });

// A plain string as the last value names only the key that the reply must have, since the content
// of a view of the home folder differs between machines. An empty `take` stands for the folder in
// `inside`.
it.each<[string, DialogKind, string[], boolean, Reply | "view" | "problem"]>([
  ["a new name gets its extension", "save", ["Phim 1.5"], false, chosen("Phim 1.5.kivrel")],
  ["an older extension stays", "save", ["a.SVL"], false, chosen("a.SVL")],
  [
    "an existing file is asked about by its full name",
    "save",
    ["Phim 2"],
    false,
    { replace: "Phim 2.kivrel" },
  ],
  ["and replaced when the user is sure", "save", ["Phim 2"], true, chosen("Phim 2.kivrel")],
  ["a folder's name opens it", "save", ["Ảnh"], false, "view"],
  ["so does a way to it", "open", ["~"], false, "view"],
  ["a name in another folder", "save", ["Ảnh/b.kivrel"], false, chosen("Ảnh/b.kivrel")],
  ["no such folder", "save", ["mất/b.kivrel"], false, "problem"],
  ["too long a name", "save", ["ă".repeat(300)], false, { problem: "Tên tệp quá dài" }],
  [
    "several files",
    "open-many",
    ["Phim 2.kivrel", "phim 10.kivrel"],
    false,
    {
      chosen: [join(folder, "Phim 2.kivrel"), join(folder, "phim 10.kivrel")],
    },
  ],
  ["a file that is gone", "open", ["c.kivrel"], false, "problem"],
  ["the folder on show", "folder", [], false, { chosen: [folder] }],
])("%s", async (_what, kind, take, sure, expected) => {
  const reply = await answerStep({ take, inside: folder, sure }, kind, filters);
  if (typeof expected === "string") expect(Object.keys(reply)).toEqual([expected]);
  else expect(reply).toEqual(expected);
});

it("makes folders, and says why it can't", async () => {
  expect(await answerStep({ make: "mới", inside: folder }, "save", [])).toMatchObject({
    view: { entries: [] },
  });
  // Needs the folder made by the call before: `mkdir` now fails with EEXIST, and `failure` turns
  // that code into this message.
  expect(await answerStep({ make: "mới", inside: folder }, "save", [])).toEqual({
    problem: "Tên này đã có ở đây",
  });
  expect(await answerStep({ look: homedir() }, "save", [])).toHaveProperty("view");
});
