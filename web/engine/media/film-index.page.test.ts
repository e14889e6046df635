import "../../model";
import "..";
import {
  ALL_FORMATS,
  BlobSource,
  BufferTarget,
  Conversion,
  Input,
  MkvOutputFormat,
  Output,
} from "mediabunny";
import { expect, test } from "vitest";
import { COUNTER_WITH_SOUND, numberIn } from "../../../tests/counter";
import type { MediaItem } from "../../core/records";
import { Media } from "./api";

/** Returns the film as browsers record it: without length and index. */
async function recorded(): Promise<File> {
  const source = new BlobSource(await (await fetch(COUNTER_WITH_SOUND.url)).blob());
  const output = new Output({
    format: new MkvOutputFormat({ appendOnly: true }),
    target: new BufferTarget(),
  });
  await (await Conversion.init({ input: new Input({ source, formats: ALL_FORMATS }), output })).execute();
  return new File([output.target.buffer!], "bản quay.mkv");
}

test("a film without an index shows the right picture after each jump", async () => {
  const [item] = (await Media.importFiles([await recorded()])) as MediaItem[];
  expect(item!.duration).toBeCloseTo(COUNTER_WITH_SOUND.seconds, 1);
  const video = document.createElement("video");
  video.src = item!.url!;
  for (const picture of [10, 55, 30]) {
    const ready = new Promise((resolve) => video.addEventListener("seeked", resolve, { once: true }));
    video.currentTime = (picture + 0.5) / 30;
    await ready;
    await expect.poll(() => numberIn(video)).toBe(picture);
  }
});
