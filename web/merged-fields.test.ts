import { execFile } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { FOLDERS } from "./folders";

const ROOT = join(import.meta.dirname, "..");
const CACHE = join(ROOT, ".cache/types");

/** The compiler's complaints when the folders up to this one are all there is. */
function complaints(last: string): Promise<string[]> {
  const folders = FOLDERS.slice(0, FOLDERS.indexOf(last) + 1);
  const config = {
    extends: "../../tsconfig.json",
    include: folders.map((name) => `../../web/${name}/**/*.ts`),
    exclude: ["../../web/**/*.test.ts", "../../web/**/test-kit*.ts"],
  };
  mkdirSync(CACHE, { recursive: true });
  writeFileSync(join(CACHE, `${last}.json`), JSON.stringify(config));
  const compiler = join(ROOT, "node_modules/typescript/bin/tsc");
  return new Promise((resolve) => {
    // It always ends with a failure: much of what it misses belongs to later folders.
    const done = (_: unknown, output: string, errors: string) => resolve(`${output}${errors}`.split("\n"));
    execFile(process.execPath, [compiler, "-p", join(CACHE, `${last}.json`)], { maxBuffer: 2 ** 26 }, done);
  });
}

/** Whatever is reached through `App` may belong to a later folder. */
const ofRecord = (line: string) => /does not exist on type '(?!\w*Api'|AppObject')/.test(line);

test("fields that modules add to records are declared where they are first used, or before", async () => {
  const all = await Promise.all(FOLDERS.slice(0, -2).map(complaints));
  expect([...new Set(all.flat().filter(ofRecord))]).toEqual([]);
}, 300_000);
