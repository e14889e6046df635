import { expect, test, vi } from "vitest";
import { restoreLost } from "./kept";
import { stored } from "./stored";

test("what the browser had not yet written when it was killed comes back, and nothing older than it has", async () => {
  const [lost, later] = [crypto.randomUUID(), crypto.randomUUID()];
  stored.keep(lost, { a: 1 });
  stored.keep(later, 1);
  // Of several quick changes, only the last one is restored.
  for (let i = 2; i < 9; i++) stored.keep(lost, { a: i });
  const values = () => [stored.read(lost), stored.read(later)];
  // Another page has written a newer value to the same storage. Restoring must not replace it.
  localStorage.setItem(later, "2");
  await restoreLost();
  expect(values()).toEqual([{ a: 8 }, 2]);

  await vi.waitFor(async () => {
    localStorage.clear();
    await restoreLost();
    expect(values()).toEqual([{ a: 8 }, 1]);
  });
});
