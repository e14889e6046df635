/*
 * Checks that `onDisk` returns a readable copy if the browser can store the bytes, and the very
 * same blob if it can't.
 */
import { expect, it, vi } from "vitest";
import { Database } from "./database";
import { onDisk } from "./on-disk";

const bytes = new Blob(["a film of ", "many parts"], { type: "video/mp4" });

it("what lies on the disk stays readable, also as a part of other blobs, and leaves no entry behind", async () => {
  const stored = await onDisk(bytes);
  expect(stored).not.toBe(bytes);
  const film = new Blob([stored.slice(2, 6), stored]);
  // `onDisk` doesn't wait until its entry is deleted, so the count may reach 0 a little later.
  // `film` is read only after that, which shows that its content outlives the entry.
  await vi.waitFor(async () => {
    const database = new Database("kivrel-unfinished", 1, () => {});
    expect(await database.run("parts", "readonly", (store) => store.count())).toBe(0);
    (await database.open()).close();
  });
  expect(await film.text()).toBe("film" + "a film of many parts");
});

it("bytes for which there is no room stay where they are", async () => {
  expect(await onDisk(bytes, Number.MAX_SAFE_INTEGER)).toBe(bytes);
  vi.spyOn(Database.prototype, "run").mockRejectedValue(new DOMException("", "QuotaExceededError"));
  expect(await onDisk(bytes)).toBe(bytes);
});
