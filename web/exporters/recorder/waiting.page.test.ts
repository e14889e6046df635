import "../../model";
import "../../engine";
import { expect, test } from "vitest";
import { firstPicture, watchRecorder } from "./waiting";

const canvas = new OffscreenCanvas(64, 64);
canvas.getContext("2d");

/** Creates a video stream that sends pictures only between `begin` and `end`. */
function sender() {
  const track = new MediaStreamTrackGenerator({ kind: "video" });
  const writer = track.writable.getWriter();
  let timer: ReturnType<typeof setInterval>;
  const send = () => writer.write(new VideoFrame(canvas, { timestamp: performance.now() * 1000 }));
  return {
    stream: new MediaStream([track]),
    begin: () => void (timer = setInterval(send, 20)),
    end: () => clearInterval(timer),
  };
}

test("recording waits until the stream shows a picture, or until it is cancelled", async () => {
  const { stream, begin, end } = sender();
  const order: string[] = [];
  const there = firstPicture(stream).then(() => order.push("recorded"));
  const cancelling = new AbortController();
  const cancelled = firstPicture(stream, cancelling.signal);
  await new Promise((resolve) => setTimeout(resolve, 200));
  cancelling.abort();
  await cancelled;
  order.push("sent");
  begin();
  await there;
  end();
  expect(order).toEqual(["sent", "recorded"]);
});

test("a recorder that is stopped right after its first pictures has written them", async () => {
  const { stream, begin, end } = sender();
  begin();
  await firstPicture(stream);
  const recorder = new MediaRecorder(stream);
  let bytes = 0;
  recorder.ondataavailable = ({ data }) => {
    bytes += data.size;
  };
  const written = watchRecorder(recorder);
  recorder.start();
  await firstPicture(stream);
  await written();
  end();
  const stopped = new Promise((resolve) => recorder.addEventListener("stop", resolve));
  recorder.stop();
  await stopped;
  expect(bytes).toBeGreaterThan(100);
});
