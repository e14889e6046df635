/*
 * Checks, with the browser's own database, that pieces are stored in order and that a recording
 * still in work doesn't count as lost. The start times 1 and 2 serve as keys, and the hook after
 * each test deletes what `lostRecordings` finds.
 */
import { afterEach, expect, test, vi } from "vitest";
import { database } from "./database";
import { deletePieces, lostRecordings, PieceKeeper } from "./pieces";

const piece = (text: string) => new Blob([text], { type: "video/mp4" });
const textOf = async (start: number) =>
  (await lostRecordings()).find((one) => one.start === start)?.film.text();

afterEach(async () => {
  vi.restoreAllMocks();
  for (const { start } of await lostRecordings()) await deletePieces(start);
});

test("a full disk leaves no hole in what is kept: pieces wait in memory until there is room", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // With no lock held, `lostRecordings` reports this recording while its keeper is still working,
  // so `textOf` can read what is stored.
  vi.spyOn(navigator.locks, "request").mockResolvedValue(undefined);
  const run = vi.spyOn(database, "run");
  const pieces: Blob[] = [];
  const keeper = new PieceKeeper(1, pieces);
  keeper.add(piece("a"));
  await vi.waitFor(async () => expect(await textOf(1)).toBe("a"));
  // The write of "b" fails, so the keeper's count stays at 1. Adding "c" then stores "b" under
  // index 1 and "c" under index 2.
  run.mockRejectedValueOnce(new DOMException("đầy", "QuotaExceededError"));
  keeper.add(piece("b"));
  await vi.waitFor(() => expect(console.warn).toHaveBeenCalled());
  expect([await textOf(1), await new Blob(pieces).text()]).toEqual(["a", "ab"]);
  keeper.add(piece("c"));
  await vi.waitFor(async () => expect(await textOf(1)).toBe("abc"));
  expect(await new Blob(pieces).text()).toBe("abc");
  await keeper.drop();
  expect(await lostRecordings()).toEqual([]);
});

test("a recording that a page still works on is not lost", async () => {
  const pieces: Blob[] = [];
  const keeper = new PieceKeeper(2, pieces);
  const given = piece("a");
  keeper.add(given);
  // Once a piece is stored, a reference to the stored copy replaces the piece in memory.
  await vi.waitFor(() => expect(pieces[0]).not.toBe(given));
  // The piece is in the database by now, so it is the keeper's lock that keeps the recording out
  // of the list.
  expect(await lostRecordings()).toEqual([]);
  await keeper.drop();
});
