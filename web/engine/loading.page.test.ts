/*
 * Drives the loading queue with real video elements in a page, where a file counts as open once
 * `src` is set and as waiting while its address is in `data-src`. Each film goes through
 * `loadInTurn` first, because `loadNow` ignores an element that is neither waiting nor open. The
 * queue's state belongs to the module, so films of one test are still known in the next.
 */
import { afterEach, expect, test, vi } from "vitest";
import "../model";
import "./index";
import { App } from "../core/app";
import { loadInTurn, loadNow } from "./loading";

afterEach(() => void vi.restoreAllMocks());

const film = () => document.createElement("video");

test("films open in turn, a needed one at once, one that was given back never", async () => {
  const [first, needed, gone] = [film(), film(), film()];
  for (const [i, one] of [first, needed, gone].entries()) loadInTurn(one, `data:video/mp4;base64,${i}`);
  expect([first, needed, gone].map(({ src }) => src)).toEqual(["", "", ""]);
  loadNow(needed);
  expect(needed.src).toContain("base64,1");
  // Without `data-src`, the queue drops the element when it next looks for a film.
  gone.removeAttribute("data-src");
  await expect.poll(() => first.src).toContain("base64,0");
  // This film joins the queue behind `gone`, so once it opens, `gone` has been passed over.
  const last = film();
  loadInTurn(last, "data:video/mp4;base64,3");
  await expect.poll(() => last.src).toContain("base64,3");
  expect(gone.src).toBe("");
});

test("of many open films those used longest ago give their file back, until they are needed again", () => {
  const start = performance.now();
  const now = vi.spyOn(performance, "now").mockReturnValue(start);
  const films = Array.from({ length: 60 }, film);
  for (const [i, one] of films.entries()) loadInTurn(one, `data:video/mp4;base64,${i}`);
  films.forEach(loadNow);
  // All films are in use, so none is closed.
  expect(films.every(({ src }) => src)).toBe(true);
  // Ten seconds exceed the five for which a used film is protected from closing.
  now.mockReturnValue(start + 10_000);
  loadNow(films[0]!);
  loadNow(films[59]!);
  const closed = films.flatMap((one, i) => (one.src ? [] : [i]));
  // Film 0 was just used and moved to the end, so film 1 is the oldest. A film of unknown size
  // counts as about 46 MiB, so a limit of 1 GiB keeps 22 open.
  expect([closed[0], closed.length >= 12, films[0]!.src !== ""]).toEqual([1, true, true]);
  loadNow(films[5]!);
  expect(films[5]!.src).toContain("base64,5");
});

test("a closed project gives all its films back, also those of deleted clips", async () => {
  const [playing, turn] = [film(), film()];
  for (const [i, one] of [playing, turn].entries()) loadInTurn(one, `data:video/mp4;base64,${i}`);
  loadNow(playing);
  App.Project.newProject();
  expect([playing.hasAttribute("src"), turn.dataset["src"]]).toEqual([false, undefined]);
  const next = film();
  loadInTurn(next, "data:video/mp4;base64,2");
  await expect.poll(() => next.src).toContain("base64,2");
  expect([playing, turn].map(({ src }) => src)).toEqual(["", ""]);
});
