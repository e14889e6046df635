import { expect, test } from "vitest";
import ".";
import { cropTrack } from "./cropped-track";
import { WHOLE } from "./surface";

const SPACE = {
  fullRange: false,
  matrix: "smpte170m",
  primaries: "smpte170m",
  transfer: "smpte170m",
} as const;

/** Values of brightness and colours for the two halves of the picture. */
const LEFT = [80, 107, 187];
const RIGHT = [133, 84, 69];

/** Returns a captured frame whose left and right half have one colour each. */
function captured(format: "I420" | "NV12", codedWidth: number, codedHeight: number): VideoFrame {
  const across = codedWidth / 2;
  const rows = (length: number, at: (x: number) => number[], high: number) =>
    Array.from({ length: high }, () => Array.from({ length }, (_, x) => at(x)).flat()).flat();
  const half = (x: number, length: number) => (x < length / 2 ? LEFT : RIGHT);
  const colours = (...parts: number[]) =>
    rows(across, (x) => parts.map((part) => half(x, across)[part]), codedHeight / 2);
  const light = rows(codedWidth, (x) => [half(x, codedWidth)[0]], codedHeight);
  const pixels = [...light, ...(format === "NV12" ? colours(1, 2) : [...colours(1), ...colours(2)])];
  const size = { codedWidth, codedHeight };
  return new VideoFrame(new Uint8Array(pixels), { format, ...size, timestamp: 0, colorSpace: SPACE });
}

/** Returns brightness and colours of a frame's pixel. */
async function pixelAt(frame: VideoFrame, x: number, y: number): Promise<number[]> {
  const pixels = new Uint8Array(frame.allocationSize());
  const [light, first, second] = await frame.copyTo(pixels);
  const across = second ? x >> 1 : x & ~1;
  const at = first.offset + (y >> 1) * first.stride + across;
  const next = second ? second.offset + (y >> 1) * second.stride + across : at + 1;
  return [light.offset + y * light.stride + x, at, next].map((index) => pixels[index]);
}

test.each(["I420", "NV12"] as const)(
  "a window with a new size is scaled into the middle of the recording, with the same colours: %s",
  async (format) => {
    const { track, take } = cropTrack(captured(format, 64, 32), WHOLE);
    const frames = new MediaStreamTrackProcessor({
      track: track as MediaStreamVideoTrack,
    }).readable.getReader();
    for (const [width, height, box] of [
      [64, 32, [0, 0, 64, 32]],
      [20, 20, [16, 0, 32, 32]],
      [128, 32, [0, 8, 64, 16]],
    ] as const) {
      const picture = captured(format, width, height);
      take(picture);
      picture.close();
      const frame = (await frames.read()).value!;
      expect([frame.format, frame.codedWidth, frame.codedHeight]).toEqual([format, 64, 32]);
      expect(frame.colorSpace.toJSON()).toEqual(SPACE);
      const [x, y, w, h] = box;
      for (const down of [y, y + h - 1]) {
        expect(await pixelAt(frame, x, down)).toEqual(LEFT);
        expect(await pixelAt(frame, x + w - 1, down)).toEqual(RIGHT);
      }
      if (x) expect(await pixelAt(frame, x - 1, 16)).toEqual([16, 128, 128]);
      if (y) expect(await pixelAt(frame, 32, y - 1)).toEqual([16, 128, 128]);
      frame.close();
    }
    track.stop();
  },
);
