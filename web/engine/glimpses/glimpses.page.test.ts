/*
 * Checks glimpses with a film whose pictures carry their number. `lookAt` makes a wish, polling
 * `isLooking` waits until none is open, and `glimpse` then reads what was kept. "media:released"
 * after each test drops the wishes and pictures that the module shares.
 */
import { afterEach, expect, test } from "vitest";
import "../../model";
import "..";
import { numberIn } from "../../../tests/counter";
import counterUrl from "../../../tests/media/counter.mp4?url";
import { App } from "../../core/app";
import { canGlimpse, glimpse, isLooking, lookAt, lookAway } from ".";

afterEach(() => void App.emit("media:released"));

const numberAt = (url: string, time: number): number | null => {
  const picture = glimpse(url, time);
  return picture && numberIn(picture);
};

test("the picture of a time comes exactly, also behind the end and back again", async () => {
  const clip = {};
  const seen: (number | null)[] = [];
  // Frame 70 is asked for at 70.1 / 30 = 2.337 s, just behind its begin, so rounding can't give
  // frame 69. Frame 200 lies behind the last one, 149.
  for (const frame of [70, 71, 10, 149, 200, 0]) {
    lookAt(clip, counterUrl, (frame + 0.1) / 30);
    await expect.poll(isLooking, { timeout: 5000 }).toBe(false);
    seen.push(numberAt(counterUrl, (frame + 0.1) / 30));
  }
  expect(seen).toEqual([70, 71, 10, 149, 149, 0]);
});

test("only the last of many wishes counts, and none that was given up", async () => {
  const [moving, gone] = [{}, {}];
  lookAt(gone, counterUrl, 3);
  lookAway(gone);
  for (let frame = 0; frame < 60; frame++) lookAt(moving, counterUrl, (frame + 0.1) / 30);
  await expect.poll(isLooking).toBe(false);
  expect(numberAt(counterUrl, 59.1 / 30)).toBe(59);
  // Null can't be expected: frame 59, at 1.97 s, is near enough to 3 s for `glimpse` to return it.
  expect(numberAt(counterUrl, 3)).not.toBe(90);
});

test("a file without pictures leaves its clips to their elements", async () => {
  const url = URL.createObjectURL(new Blob(["không phải phim"]));
  lookAt({}, url, 1);
  await expect.poll(() => canGlimpse(url)).toBe(false);
  expect(glimpse(url, 1)).toBeNull();
});
