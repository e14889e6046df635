/*
 * Plays through one window's merges with a storage that other windows change meanwhile.
 */
import { expect, test } from "vitest";
import { SharedEntries } from "./shared-entries";

const map = (entries: Record<string, number>) => new Map(Object.entries(entries));

test("a window writes its own changes and leaves those of the others", () => {
  const entries = new SharedEntries<number>();
  entries.noteStored(map({ same: 1, mine: 1, theirs: 1, gone: 1, dropped: 1 }));
  const own = map({ same: 1, mine: 2, theirs: 1, gone: 1, added: 3 });
  // `gone` was deleted elsewhere and `dropped` by this window, so both vanish; `theirs` takes the
  // stored 5.
  const merged = entries.merge(own, map({ same: 1, mine: 1, theirs: 5, dropped: 1, new: 4 }));
  expect(merged).toEqual(map({ same: 1, mine: 2, theirs: 5, added: 3, new: 4 }));
  // The merged entries aren't written yet, so this window's changes still count as changes.
  expect(entries.merge(merged, map({ mine: 7 }))).toEqual(map({ mine: 2, theirs: 5, added: 3, new: 4 }));
  entries.noteStored(merged);
  // Now nothing counts as changed, so entries missing from the storage are treated as deleted
  // elsewhere.
  expect(entries.merge(merged, map({ mine: 7 }))).toEqual(map({ mine: 7 }));
  expect(entries.merge(merged, undefined)).toEqual(merged);
});
