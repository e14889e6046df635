import { execFile } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { FOLDERS } from "./folders";

const ROOT = join(import.meta.dirname, "..");
const CACHE = join(ROOT, ".cache/types");

/** Returns the compiler's errors when only the folders up to `last` exist. */
function compilerErrors(last: string): Promise<string[]> {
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
    // The compiler always fails, because much of what it misses belongs to later folders.
    const done = (_: unknown, output: string, errors: string) => resolve(`${output}${errors}`.split("\n"));
    execFile(process.execPath, [compiler, "-p", join(CACHE, `${last}.json`)], { maxBuffer: 2 ** 26 }, done);
  });
}

/**
 * Selects errors about missing fields of records. Errors about `App` and its members are allowed, because those may
 * belong to later folders.
 */
const isAboutRecord = (line: string) => /does not exist on type '(?!\w*Api'|AppObject')/.test(line);

test("fields that modules add to records are declared where they are first used, or before", async () => {
  const all = await Promise.all(FOLDERS.slice(0, -2).map(compilerErrors));
  expect([...new Set(all.flat().filter(isAboutRecord))]).toEqual([]);
}, 300_000);
