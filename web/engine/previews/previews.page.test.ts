/*
 * Requests previews of test films and checks the stored pictures by their numbers or against what
 * a video element shows. The film tests enter a request, poll until none is pending, then look up
 * the result by URL and time. A refused film ends its requests too, so an empty list alone doesn't
 * prove that a picture arrived. Worker, requests and stored pictures are shared, so they are
 * dropped after each test.
 */
import { Mp4OutputFormat } from "mediabunny";
import { afterEach, expect, test } from "vitest";
import "../../model";
import "..";
import { numberIn } from "../../../tests/counter";
import clipUrl from "../../../tests/media/clip.mp4?url";
import counterUrl from "../../../tests/media/counter.mp4?url";
import hdUrl from "../../../tests/media/hd-no-colour-data.mp4?url";
import { remux } from "../../../tests/remux";
import { App } from "../../core/app";
import { showPicture } from "../exact-picture";
import { cancelPreview, canPreview, hasPreviewRequests, previewAt, requestPreview } from ".";

afterEach(() => void App.emit("media:released"));

const numberAt = (url: string, time: number): number | null => {
  const picture = previewAt(url, time);
  return picture && numberIn(picture);
};

test("the picture of a time comes exactly, also behind the end and back again", async () => {
  const clip = {};
  const seen: (number | null)[] = [];
  // Going back from 71 to 10 makes the decoder restart at a keyframe. Frame 200 would start after
  // the end, so the last picture, 149, is found.
  for (const frame of [70, 71, 10, 149, 200, 0]) {
    // The extra tenth puts frame 70 at 70.1 / 30 = 2.337 s, just after its start, so rounding
    // can't select 69.
    requestPreview(clip, counterUrl, (frame + 0.1) / 30);
    await expect.poll(hasPreviewRequests).toBe(false);
    seen.push(numberAt(counterUrl, (frame + 0.1) / 30));
  }
  expect(seen).toEqual([70, 71, 10, 149, 149, 0]);
});

test("only the last of many wishes counts, and none that was given up", async () => {
  const [moving, gone] = [{}, {}];
  requestPreview(gone, counterUrl, 3);
  cancelPreview(gone);
  for (let frame = 0; frame < 60; frame++) requestPreview(moving, counterUrl, (frame + 0.1) / 30);
  await expect.poll(hasPreviewRequests).toBe(false);
  expect(numberAt(counterUrl, 59.1 / 30)).toBe(59);
  // Pictures less than 10 seconds away are returned too, so 59 may be found here instead of null.
  expect(numberAt(counterUrl, 3)).not.toBe(90);
});

test("a file without pictures leaves its clips to their elements", async () => {
  const url = URL.createObjectURL(new Blob(["không phải phim"]));
  requestPreview({}, url, 1);
  await expect.poll(() => canPreview(url)).toBe(false);
  expect(previewAt(url, 1)).toBeNull();
});

/** Returns the colours in the middle of each sixteenth of a picture, as a list of numbers. */
function colours(picture: CanvasImageSource): number[] {
  const ctx = new OffscreenCanvas(64, 64).getContext("2d", { willReadFrequently: true })!;
  ctx.drawImage(picture, 0, 0, 64, 64);
  return Array.from({ length: 16 }, (_, i) => {
    const { data } = ctx.getImageData((i % 4) * 16, Math.floor(i / 4) * 16, 16, 16);
    // `at % 4` selects one colour channel; 256 is the number of pixels in a 16 × 16 tile, so this
    // is its mean.
    return [0, 1, 2].map((c) => data.reduce((sum, value, at) => (at % 4 === c ? sum + value : sum), 0) / 256);
  }).flat();
}

test.each([
  ["film", 0, clipUrl],
  ["film", 90, clipUrl],
  ["film", 180, clipUrl],
  ["film", 270, clipUrl],
  ["HD film without colour data", 0, hdUrl],
] as const)(
  "a %s, turned by %s degrees, stands and is coloured as in its element",
  async (_, rotation, film) => {
    const url = URL.createObjectURL(await remux(film, { format: new Mp4OutputFormat(), rotation }));
    const player = document.createElement("video");
    player.src = url;
    expect(await showPicture(player, 0.5)).toBe(true);
    requestPreview({}, url, 0.5);
    await expect.poll(hasPreviewRequests).toBe(false);
    const small = previewAt(url, 0.5)!;
    // Sides are rounded to whole pixels, so the ratios may differ by just under 0.05.
    expect(small.width / small.height).toBeCloseTo(player.videoWidth / player.videoHeight, 1);
    const [seen, right] = [colours(small), colours(player)];
    expect(Math.max(...seen.map((value, i) => Math.abs(value - right[i]!)))).toBeLessThan(5);
  },
);
