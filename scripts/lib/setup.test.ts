import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";

/** Stands in for the build tool: writes the source text into the folder that it is given, or fails half-way. */
const BUILD_TOOL = `
  const { mkdirSync, readFileSync, writeFileSync } = require("node:fs");
  const folder = process.argv[process.argv.indexOf("--outDir") + 1];
  const text = readFileSync("web/source.txt", "utf8");
  mkdirSync(folder, { recursive: true });
  for (const name of ["offline-files.js", "index.js"]) writeFileSync(folder + "/" + name, text);
  if (text === "broken") process.exit(1);`;

let program: string;

const write = (name: string, text: string) => {
  mkdirSync(dirname(join(program, name)), { recursive: true });
  writeFileSync(join(program, name), text);
};

/** Prepares a start of the program. Returns the exit status and the text of both built parts. */
function start(source: string) {
  write("web/source.txt", source);
  const code = `import("./scripts/lib/setup.mjs").then(({ prepareStart }) => prepareStart())`;
  const { status } = spawnSync(process.execPath, ["-e", code], { cwd: program });
  const built = ["web/offline-files.js", "main/index.js"].map((name) => {
    try {
      return readFileSync(join(program, "dist", name), "utf8");
    } catch {
      return null;
    }
  });
  return [status, ...built];
}

beforeAll(() => {
  program = join(mkdtempSync(join(tmpdir(), "kivrel-setup-")), "Thư mục của tôi");
  for (const name of ["setup.mjs", "alone.mjs"])
    cpSync(join(import.meta.dirname, name), join(program, "scripts/lib", name));
  write("package-lock.json", `{ "packages": {} }`);
  write("node_modules/vite/bin/vite.js", BUILD_TOOL);
});

afterAll(() => rmSync(dirname(program), { recursive: true }));

it("starts the last build if a new version can't be built", () => {
  expect(start("broken")).toEqual([1, null, null]);
  expect(start("first")).toEqual([0, "first", "first"]);
  expect(start("broken")).toEqual([0, "first", "first"]);
  expect(start("second")).toEqual([0, "second", "second"]);
  // What prevents the lock file also prevents the build, for example a read-only folder.
  rmSync(join(program, ".cache"), { recursive: true });
  write(".cache", "");
  expect(start("the third")).toEqual([0, "second", "second"]);
});
