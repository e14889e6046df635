import { expect, test } from "vitest";
import { giveBack } from "./kept";
import { stored } from "./stored";

test("what the browser had not yet written when it was killed comes back, and nothing older than it has", async () => {
  const [lost, later] = [crypto.randomUUID(), crypto.randomUUID()];
  stored.keep(lost, { a: 1 });
  stored.keep(later, 1);
  // A quick hand: the last one counts.
  for (let i = 2; i < 9; i++) stored.keep(lost, { a: i });
  const before = { ...localStorage };
  await new Promise((done) => setTimeout(done, 300));
  localStorage.clear();
  Object.assign(localStorage, before, { [later]: "2" });
  expect(await giveBack()).toBe(false);

  localStorage.clear();
  expect([await giveBack(), stored.read(lost), stored.read(later)]).toEqual([true, { a: 8 }, 1]);
  expect(await giveBack()).toBe(false);
});
