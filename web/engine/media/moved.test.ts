/*
 * Checks that currentFile follows replaced files to the last one.
 */
import { expect, test } from "vitest";
import { currentFile, movedFiles } from "./moved";

test("a moved file is found, and a circle of moved files doesn't stop the program", () => {
  const [first, second, third] = [1, 2, 3].map(() => new Blob()) as [Blob, Blob, Blob];
  movedFiles.set(first, second).set(second, third);
  expect(currentFile(first)).toBe(third);
  // Now third leads back to second, which was already passed, so the walk ends at third.
  movedFiles.set(third, second);
  expect(currentFile(first)).toBe(third);
});
