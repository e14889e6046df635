import { afterEach, beforeEach, expect, it, vi } from "vitest";
import "../../model";
import "..";
import { numberIn } from "../../../tests/counter";
import counterUrl from "../../../tests/media/counter.mp4?url";
import { type FrameSource, VideoDecodeSource } from "./api";

/** The film has 150 pictures, 30 a second, with a key frame at every 48th. */
const FRAMES = 150;
let source: FrameSource;

beforeEach(async () => {
  source = (await VideoDecodeSource.open(counterUrl))!;
});
afterEach(() => source.close());

const at = async (frame: number) => numberIn((await source.frameAt(frame / 30))!);

it("gives every picture in order without beginning anew, and the last one past the end", async () => {
  const seen: number[] = [];
  for (let i = 0; i < FRAMES + 5; i++) seen.push(await at(i));
  expect(seen).toEqual(Array.from({ length: FRAMES + 5 }, (_, i) => Math.min(i, FRAMES - 1)));
  expect(source._resets).toBe(0);
});

it("steps back and jumps ahead over key frames only", async () => {
  const steps: [number, number][] = [
    [10, 0],
    [40, 0],
    [9, 1],
    [149, 2],
    [100, 3],
    [100, 3],
    [100 - 0.01, 3],
    [99, 4],
  ];
  for (const [frame, resets] of steps) {
    expect([await at(frame), source._resets]).toEqual([Math.ceil(frame), resets]);
  }
});

it("holds the wanted frame until it moves on, and none after closing", async () => {
  const first = (await source.frameAt(0))!;
  expect(await source.frameAt(0.01)).toBe(first);
  const second = (await source.frameAt(0.1))!;
  expect([first.displayWidth, second.displayWidth]).toEqual([0, 160]);
  source.close();
  expect(second.displayWidth).toBe(0);
  await expect(source.frameAt(0.2)).rejects.toThrow("bộ giải mã đã đóng");
});

it("shows the colours of the media element, also where the file does not name them", async () => {
  const video = document.createElement("video");
  video.src = counterUrl;
  await new Promise((resolve) => {
    video.requestVideoFrameCallback(resolve);
  });
  const shown = new VideoFrame(video);
  expect((await source.frameAt(0))!.colorSpace.toJSON()).toEqual(shown.colorSpace.toJSON());
  shown.close();
});

it("opens nothing that only a media element can play", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const film = new Uint8Array(await (await fetch(counterUrl)).arrayBuffer());
  const turned = film.slice();
  const tkhd = [...turned.keys()].find((i) => String.fromCharCode(...turned.subarray(i, i + 4)) === "tkhd")!;
  turned[tkhd + 45] = 0;
  for (const bytes of [turned, film.slice(0, -200), new Uint8Array(500)]) {
    const url = URL.createObjectURL(new Blob([bytes]));
    expect(await VideoDecodeSource.open(url)).toBeNull();
    URL.revokeObjectURL(url);
  }
  expect(await VideoDecodeSource.open("blob:gone")).toBeNull();
  VideoDecodeSource.disabled = true;
  expect(await VideoDecodeSource.open(counterUrl)).toBeNull();
  VideoDecodeSource.disabled = false;
});
