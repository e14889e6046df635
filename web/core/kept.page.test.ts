import { expect, test, vi } from "vitest";
import { restoreLost } from "./kept";
import { stored } from "./stored";

test("what the browser had not yet written when it was killed comes back, and nothing older than it has", async () => {
  const [lost, later] = [crypto.randomUUID(), crypto.randomUUID()];
  stored.keep(lost, { a: 1 });
  stored.keep(later, 1);
  // A quick hand: the last one counts.
  for (let i = 2; i < 9; i++) stored.keep(lost, { a: i });
  const values = () => [stored.read(lost), stored.read(later)];
  // Other pages write into the same store meanwhile.
  localStorage.setItem(later, "2");
  await restoreLost();
  expect(values()).toEqual([{ a: 8 }, 2]);

  await vi.waitFor(async () => {
    localStorage.clear();
    await restoreLost();
    expect(values()).toEqual([{ a: 8 }, 1]);
  });
});
