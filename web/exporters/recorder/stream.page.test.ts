import "../../model";
import "../../engine";
import { expect, test } from "vitest";
import { firstPicture } from "./stream";

test("recording waits until the stream shows a picture, or until it is cancelled", async () => {
  const track = new MediaStreamTrackGenerator({ kind: "video" });
  const stream = new MediaStream([track]);
  const order: string[] = [];
  const begun = firstPicture(stream).then(() => order.push("recording"));
  const cancelling = new AbortController();
  const cancelled = firstPicture(stream, cancelling.signal);
  await new Promise((resolve) => setTimeout(resolve, 200));
  cancelling.abort();
  await cancelled;
  order.push("picture");
  const writer = track.writable.getWriter();
  const canvas = new OffscreenCanvas(16, 16);
  canvas.getContext("2d");
  for (let i = 0; i < 3; i++) await writer.write(new VideoFrame(canvas, { timestamp: i * 40_000 }));
  await begun;
  expect(order).toEqual(["picture", "recording"]);
});
