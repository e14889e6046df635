import { spawnSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { FOLDERS } from "./folders";

const ROOT = join(import.meta.dirname, "..");
const CACHE = join(ROOT, ".cache/types");

/** The compiler's complaints when the folders up to this one are all there is. */
function complaints(last: string): string[] {
  const folders = FOLDERS.slice(0, FOLDERS.indexOf(last) + 1);
  const config = {
    extends: "../../tsconfig.json",
    include: folders.map((name) => `../../web/${name}/**/*.ts`),
    exclude: ["../../web/**/*.test.ts", "../../web/**/test-kit*.ts"],
  };
  mkdirSync(CACHE, { recursive: true });
  writeFileSync(join(CACHE, `${last}.json`), JSON.stringify(config));
  const compiler = join(ROOT, "node_modules/typescript/bin/tsc");
  const run = spawnSync(process.execPath, [compiler, "-p", join(CACHE, `${last}.json`)], {
    encoding: "utf8",
  });
  return `${run.stdout}${run.stderr}`.split("\n");
}

/** Whatever is reached through `App` may belong to a later folder. */
const ofRecord = (line: string) => /does not exist on type '(?!\w*Api'|AppObject')/.test(line);

test("fields that modules add to records are declared where they are first used, or before", () => {
  const wrong = FOLDERS.slice(0, -2).flatMap((last) => complaints(last).filter(ofRecord));
  expect([...new Set(wrong)]).toEqual([]);
});
