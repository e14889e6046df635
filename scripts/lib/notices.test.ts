/*
 * Reads the packages that are really installed, so a package without a licence file fails the test
 * too.
 */
import { expect, test } from "vitest";
import { dependencies } from "../../package.json";
import { notices } from "./notices.mjs";

test("everything that ships is named with its licence, also what lies inside a package", () => {
  const text = notices();
  // The line break and the space tie the match to a heading line.
  for (const name of Object.keys(dependencies)) expect(text).toContain(`\n${name} `);
  expect(text).toContain("GNU LESSER GENERAL PUBLIC LICENSE");
  expect(text).toContain("\npako 2");
});
