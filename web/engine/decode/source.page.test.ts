/*
 * Checks in a browser that films are decoded to the right pictures and sounds, mostly with a film
 * whose pictures each carry a readable number. Every test starts with a fresh `source` of that
 * film, and `openBytes` swaps it for a rebuilt or damaged one. The tests then ask for times and
 * compare the numbers read from the pictures, or compare pixels with those of a media element or
 * of a second source. `_resets` shows whether decoding ran on or had to restart at a keyframe.
 */
import { MkvOutputFormat, MovOutputFormat, Mp4OutputFormat } from "mediabunny";
import { afterEach, beforeEach, describe, expect, it, test, vi } from "vitest";
import "../../model";
import "..";
import { numberIn } from "../../../tests/counter";
import clipUrl from "../../../tests/media/clip.mp4?url";
import counterUrl from "../../../tests/media/counter.mp4?url";
import silentUrl from "../../../tests/media/silent.mp4?url";
import { type Remux, remux } from "../../../tests/remux";
import { type FilmPicture, type FrameSource, VideoDecodeSource } from "./api";
import { pictureAt } from "./film-pictures";
import { openInput } from "./input";

/** The film has 150 pictures at 30 per second, with a keyframe at every 48th. */
const FRAMES = 150;
let source: FrameSource;

beforeEach(async () => {
  source = (await VideoDecodeSource.open(counterUrl))!;
});
// Closes whichever source is current, including one from `openBytes`. A test may have closed it
// already, as a second `close` does nothing.
afterEach(() => source.close());

const at = async (frame: number) => numberIn((await source.frameAt(frame / 30))!);

/**
 * Replaces `source` only if the new film opens. Otherwise the old one stays in place and is closed
 * after the test as usual.
 */
async function openBytes(...parts: BlobPart[]): Promise<FrameSource | null> {
  const url = URL.createObjectURL(new Blob(parts));
  const opened = await VideoDecodeSource.open(url);
  URL.revokeObjectURL(url);
  if (opened) {
    source.close();
    source = opened;
  }
  return opened;
}

it("gives every picture in order without beginning anew, and the last one past the end", async () => {
  const seen: number[] = [];
  for (let i = 0; i < FRAMES + 5; i++) seen.push(await at(i));
  expect(seen).toEqual(Array.from({ length: FRAMES + 5 }, (_, i) => Math.min(i, FRAMES - 1)));
  expect(source._resets).toBe(0);
});

it("steps back and jumps ahead over key frames only", async () => {
  // Each pair holds the frame asked for and the restarts so far. Going from 10 to 40 passes no
  // keyframe, so decoding runs on, but between 9 and 149 there are keyframes, so it restarts.
  // Frame 99.99 lies about 333 microseconds before frame 100, which is within the tolerance, so
  // frame 100 stays. Frame 99 is too early and costs the fourth restart.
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
  // The request for 0.1 seconds has closed the first frame, and a closed `VideoFrame` has a width
  // of 0.
  expect([first.displayWidth, second.displayWidth]).toEqual([0, 160]);
  source.close();
  expect(second.displayWidth).toBe(0);
  await expect(source.frameAt(0.2)).rejects.toThrow("bộ giải mã đã đóng");
});

/** Returns the first picture that a media element shows of a film, and the picture's colour space. */
async function shownBy(url: string): Promise<[ImageData, VideoColorSpaceInit]> {
  const video = document.createElement("video");
  video.src = url;
  // The video never plays, so the callback comes with its first picture. Before that, there would
  // be nothing to copy or draw.
  await new Promise((resolve) => {
    video.requestVideoFrameCallback(resolve);
  });
  const shown = new VideoFrame(video);
  const colours = shown.colorSpace.toJSON();
  shown.close();
  return [pixelsOf(video, video.videoWidth, video.videoHeight), colours];
}

function pixelsOf(picture: CanvasImageSource, width: number, height: number): ImageData {
  const ctx = new OffscreenCanvas(width, height).getContext("2d")!;
  ctx.drawImage(picture, 0, 0, width, height);
  return ctx.getImageData(0, 0, width, height);
}

it("shows the colours of the media element, also where the file does not name them", async () => {
  const [, colours] = await shownBy(counterUrl);
  expect((await source.frameAt(0))!.colorSpace.toJSON()).toEqual(colours);
});

describe("films of every make", () => {
  test.each<[string, Remux]>([
    ["in fragments", { format: new Mp4OutputFormat({ fastStart: "fragmented" }) }],
    ["MOV", { format: new MovOutputFormat() }],
    ["MKV", { format: new MkvOutputFormat() }],
  ])("%s are decoded in order", async (_, shape) => {
    expect(await openBytes(await remux(counterUrl, shape))).not.toBeNull();
    const seen: number[] = [];
    // Formats may round start times. If frame 2 moves from 66.667 to 67 milliseconds, a request
    // for its exact time would come too early even with the 0.2 milliseconds that the source adds.
    // The extra 0.02 frames bring the request to about 67.5.
    for (let i = 0; i < 60; i++) seen.push(await at(i + 0.02));
    expect([seen, source._resets]).toEqual([Array.from({ length: 60 }, (_, i) => i), 0]);
  });

  test.each([90, 180, 270] as const)(
    "turned by %s degrees are as upright as in a player",
    async (rotation) => {
      const film = await remux(counterUrl, { format: new Mp4OutputFormat(), rotation });
      await openBytes(film);
      const url = URL.createObjectURL(film);
      // The size comes from the media element, which has already turned the film, so width and
      // height are swapped at 90 and 270 degrees.
      const [{ width, height, data }] = await shownBy(url);
      const picture = (await pictureAt(source, 0))!.whole;
      expect(pixelsOf(picture, width, height).data).toEqual(data);
    },
  );

  it.each([0, 180] as const)(
    "turned by %s degrees show the same when they are read ahead",
    async (rotation) => {
      const film = await remux(counterUrl, { format: new Mp4OutputFormat(), rotation });
      // The frame numbers contain a cut, a jump back and a repeated picture.
      const frames = [0, 1, 2, 3, 4, 5, 40, 41, 42, 43, 10, 11, 12, 12, 12, 13];
      const show = async (ahead: number) => {
        await openBytes(film);
        const seen: number[] = [];
        for (const i of frames.keys()) {
          // With `ahead` at 3, frame 5 comes with the times of 40, 41 and 42. Near the end of the
          // list, fewer times are left.
          const [time, ...next] = frames.slice(i, i + 1 + ahead).map((one) => (one + 0.02) / 30);
          // Later times are passed on only if the very next one lies ahead. At 43, which is
          // followed by 10, and at a repeated 12, the list is empty. At 42 it is 43, 10 and 11, so
          // it can still lead backwards further on.
          seen.push(numberIn((await pictureAt(source, time!, next[0]! > time! ? next : []))!.whole));
        }
        return seen;
      };
      const plain = await show(0);
      expect(await show(3)).toEqual(plain);
      // Equal lists would prove little if every picture gave the same number. The 16 entries name
      // 14 different frames, so 14 different numbers must appear.
      expect(new Set(plain).size).toBe(new Set(frames).size);
    },
  );

  it.each([0, 90] as const)(
    "turned by %s degrees look the same where they are halved, and as soon as they are seen larger",
    async (rotation) => {
      const film = await remux(counterUrl, { format: new Mp4OutputFormat(), rotation });
      await openBytes(film);
      const url = URL.createObjectURL(film);
      const other = (await VideoDecodeSource.open(url))!;
      // Each place has the share of the full height that the drawn form must have. The last two
      // are both scaled by 0.5, but only the one moved by whole pixels is expected at half size.
      const places: [DOMMatrix, number][] = [
        [new DOMMatrix().rotate(30).scale(-0.35, 0.35), 0.5],
        [new DOMMatrix().scale(0.4), 1],
        [new DOMMatrix().scale(0.25), 0.25],
        [new DOMMatrix().translate(3, 5).scale(0.5, -0.5), 0.5],
        [new DOMMatrix().translate(0.4, 0).scale(0.5), 1],
      ];
      const drawn = (picture: FilmPicture, place: DOMMatrix): [CanvasImageSource, ImageData] => {
        const ctx = document.createElement("canvas").getContext("2d")!;
        ctx.imageSmoothingQuality = "medium";
        ctx.setTransform(new DOMMatrix().translate(90, 90).multiply(place));
        const [w, h] = rotation ? [32, 160] : [160, 32];
        // `drawnOn` gets the context itself, so the transform and the smoothing are set before
        // this call.
        const form = picture.drawnOn(ctx, w, h);
        ctx.drawImage(form, -w / 2, -h / 2, w, h);
        return [form, ctx.getImageData(0, 0, 180, 150)];
      };
      for (const [i, [place, size]] of places.entries()) {
        let form: CanvasImageSource | undefined;
        // Each place gets six pictures in a row, such as 12 to 17 for the third, so that reading
        // ahead has time to take effect. The pixels must match for every picture, but the size of
        // the form is checked only for the last.
        for (let k = i * 6; k < i * 6 + 6; k++) {
          const [time, ...next] = [0, 1, 2, 3].map((ahead) => (k + ahead + 0.02) / 30);
          const { whole } = (await pictureAt(other, time!))!;
          const [, plain] = drawn({ whole, drawnOn: () => whole }, place);
          const [shown, pixels] = drawn((await pictureAt(source, time!, next))!, place);
          // Looks for the first differing value instead of comparing the arrays, so a failure
          // names one position and doesn't print 108,000 values.
          expect(pixels.data.findIndex((value, at) => value !== plain.data[at])).toBe(-1);
          form = shown;
        }
        expect((form as HTMLCanvasElement).height).toBe((rotation ? 160 : 32) * size);
      }
      other.close();
      URL.revokeObjectURL(url);
    },
  );

  it("that begin late or have few pictures show each from its own time on", async () => {
    const times = [2, 2.1, 2.11, 2.9];
    const timeOf = (i: number) => times[i] ?? null;
    await openBytes(await remux(counterUrl, { format: new MkvOutputFormat(), timeOf }));
    const asked = [0, 1, 2, 2.09, 2.1, 2.12, 2.5, 2.89, 2.9, 9, 2.1];
    const seen: number[] = [];
    for (const time of asked) seen.push(numberIn((await source.frameAt(time))!));
    // Times before 2 count as the start of the first picture. At 2.5, the picture from 2.11 still
    // shows, because the next begins at 2.9. Time 9 lies past the end and gives the last picture,
    // and the final 2.1 goes back to picture 1.
    expect(seen).toEqual([0, 0, 0, 0, 1, 2, 2, 2, 3, 3, 1]);
  });
});

describe("damaged films", () => {
  it("show what can be read, and the last picture in between", async () => {
    const film = new Uint8Array(await (await fetch(counterUrl)).arrayBuffer());
    // One character per byte makes the index in the string a byte position. Each byte is also one
    // argument of the call, so this works only for a small film.
    const tables = String.fromCharCode(...film).lastIndexOf("moov");
    // The film is damaged after picture 61. The next keyframe is picture 96.
    const middle = Math.round(tables * 0.5);
    film.fill(0, middle, middle + 300);
    await openBytes(film);
    const seen: number[] = [];
    for (let i = 0; i < FRAMES; i++) seen.push(await at(i));
    expect(source.damaged).toBe(true);
    // Pictures 62 to 95 can't be reached without the damaged data, so 61 stands in for them until
    // the keyframe at 96.
    expect(seen).toEqual(Array.from({ length: FRAMES }, (_, i) => (i < 96 ? Math.min(i, 61) : i)));
  });

  it("that nobody can read are not opened", async () => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const film = new Uint8Array(await (await fetch(counterUrl)).arrayBuffer());
    for (const bytes of [film.slice(0, 2000), new Uint8Array(500), new Uint8Array()]) {
      expect(await openBytes(bytes)).toBeNull();
    }
    expect(await VideoDecodeSource.open("blob:gone")).toBeNull();
    VideoDecodeSource.disabled = true;
    expect(await VideoDecodeSource.open(counterUrl)).toBeNull();
    // The switch is shared by all films. Left on, it would keep the later tests from opening
    // theirs.
    VideoDecodeSource.disabled = false;
  });
});

it("decodes the sound of a film, as far as it is wanted, and knows a silent one", async () => {
  const context = new OfflineAudioContext(2, 1, 48_000);
  const { buffer } = (await VideoDecodeSource.decodeAudio(clipUrl, context))!;
  expect(buffer!.duration).toBeGreaterThan(1);
  const start = (await VideoDecodeSource.decodeAudio(clipUrl, context, { maxSec: 0.5 }))!.buffer!;
  // Allows a difference of just under 0.05 seconds, because sound is decoded in whole parts and
  // the last one may run past the limit.
  expect(start.duration).toBeCloseTo(0.5, 1);
  // At 48,000 samples per second, 20,000 are about 0.42 seconds, which lies within the limit. A
  // limit must not change the samples before it.
  const same = start.getChannelData(0).subarray(0, 20_000);
  expect(same).toEqual(buffer!.getChannelData(0).subarray(0, 20_000));
  expect(await VideoDecodeSource.decodeAudio(silentUrl, context)).toEqual({ noTrack: true });
});

test("a file that goes while it is read is an error for who reads on, not for what was read ahead", async () => {
  const { EncodedPacketSink } = await import("mediabunny");
  // The header of a WAV file with two 16-bit channels, followed by silence.
  const size = 8_000_000;
  const format = [0x46464952, 36 + size, 0x45564157, 0x20746d66, 16, 0x20001, 48_000, 192_000, 0x100004];
  const sound = new Blob([new Uint32Array([...format, 0x61746164, size]), new Uint8Array(size)]);
  const input = await openInput(sound);
  const unhandled = vi.fn((event: Event) => event.preventDefault());
  window.addEventListener("unhandledrejection", unhandled);
  const packets = new EncodedPacketSink((await input.getPrimaryAudioTrack())!);
  // From here on, every read of the file fails. The track is fetched before this, since finding it
  // needs the header.
  vi.spyOn(sound, "slice").mockImplementation(() => {
    throw new DOMException("", "NotFoundError");
  });
  const readAll = async () => {
    // The pause after each packet lets the browser report a rejected promise that nobody handles,
    // such as one from reading ahead, while the loop is still running.
    for await (const _ of packets.packets()) await new Promise((next) => setTimeout(next));
  };
  await expect(readAll()).rejects.toThrow();
  window.removeEventListener("unhandledrejection", unhandled);
  expect(unhandled).not.toHaveBeenCalled();
});
