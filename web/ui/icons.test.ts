/*
 * Searches the sources under `web` for characters that are drawn as emoji by default, and fails
 * with the names of the files that contain one.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

test("no text carries an emoji: systems without a font for them show boxes, `App.icon` draws everywhere", () => {
  const root = join(import.meta.dirname, "..");
  const all = readdirSync(root, { recursive: true, encoding: "utf8" });
  // Paths are relative to `web`. One with "test" anywhere in it, even in a folder's name, is left
  // out.
  const files = all.filter((file) => /\.(ts|css|html)$/.test(file) && !/test/.test(file));
  // An empty list would pass the check below without reading anything, so a wrong root folder or
  // filter must fail here.
  expect(files.length).toBeGreaterThan(100);
  // The speech bubble is allowed, because the program's own icon font contains it.
  const emoji = /(?!💬)\p{Emoji_Presentation}/u;
  // Comparing lists instead of a count makes a failure print the paths. The pattern has no `g`
  // flag, so `test` starts at the beginning of each text.
  expect(files.filter((file) => emoji.test(readFileSync(join(root, file), "utf8")))).toEqual([]);
});
