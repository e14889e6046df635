/*
 * Checks how encoded sound packets are prepared for an MP4 file: which decoder configuration is
 * written, and which bytes of each packet remain. `pass` sends packets through `SoundPackets` into
 * a track that only records them, and returns the records with the statistics. `SoundPackets`
 * calls `normalizeAsc` through the shared `FrameStep` object, so the functions of `aacConfig` are
 * put there before any test runs.
 */
import { expect, it } from "vitest";
import { FrameStep } from "../../engine/frame-step/api";
import type { SoundCodec } from "../video/sound-codecs";
import { aacConfig } from "./asc";
import { SoundPackets } from "./packets";

Object.assign(FrameStep, aacConfig);

const cookie = [
  3, 25, 0, 0, 0, 4, 17, 64, 21, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 0x80, 0x80, 0x80, 2, 0x12, 0x10, 6, 1, 2,
];

// Each row gives a description, a sample rate, a number of channels and the expected bytes.
// Without a usable description, the result follows from the rate and the channels. A rate of
// 12,345 with 0 channels leads to the same bytes as 48,000 with 2.
it.each([
  ["a plain one", [0x11, 0x90], 48_000, 2, [0x11, 0x90]],
  ["one among descriptors", cookie, 48_000, 2, [0x12, 0x10]],
  ["none", [], 44_100, 2, [0x12, 0x10]],
  ["none, mono", null, 48_000, 1, [0x11, 0x88]],
  ["none, unknown rate", null, 12_345, 0, [0x11, 0x90]],
  ["nonsense", [0xff, 0xff, 5, 2, 0xff, 0xff], 48_000, 2, [0x11, 0x90]],
] as const)("finds the sound's configuration: %s", (_, given, rate, channels, config) => {
  const description = given && Uint8Array.from(given);
  expect([...FrameStep.normalizeAsc(description, rate, channels)]).toEqual(config);
});

function pass(codec: SoundCodec, ...chunks: number[][]) {
  const written: { data: number[]; meta?: EncodedAudioChunkMetadata }[] = [];
  const packets = new SoundPackets(codec, 48_000, {
    add: (data, _, meta) => written.push({ data: [...data], meta }),
  });
  // Every packet comes with this configuration, so the tests can see that only the first AAC
  // packet passes one on.
  const meta = {
    decoderConfig: { codec, sampleRate: 48_000, numberOfChannels: 2, description: Uint8Array.from(cookie) },
  };
  for (const [i, chunk] of chunks.entries()) {
    // Without a duration, `SoundPackets` counts the usual length of a packet of this codec.
    const times = { type: "key", timestamp: i * 21_333, duration: null } as const;
    packets.add(Uint8Array.from(chunk), times, meta);
  }
  return { written, stats: packets.stats };
}

it("AAC loses the headers of streams and is described once, with a configuration that players read", () => {
  const sound = [1, 2, 3, 4];
  const { written, stats } = pass(
    "aac",
    [0xff, 0xf1, 0, 0, 0, 0, 0, ...sound],
    [0xff, 0xf0, 0, 0, 0, 0, 0, 0, 0, ...sound],
    sound,
  );
  expect(written.map(({ data }) => data)).toEqual([sound, sound, sound]);
  expect(written.map(({ meta }) => Boolean(meta))).toEqual([true, false, false]);
  expect(written[0].meta?.decoderConfig?.description).toEqual(Uint8Array.of(0x12, 0x10));
  expect(stats).toMatchObject({ chunks: 3, adts: 2, descFixed: "1210", firstTs: 0 });
  // Three packets of 1024 samples at 48,000 Hz last 0.064 s.
  expect(stats.length).toBeCloseTo(3 * (1024 / 48_000));
});

it("Opus passes unchanged", () => {
  // The data starts like an AAC packet with a stream header. For Opus, these bytes are sound and
  // must stay.
  const data = [0xff, 0xf1, 0, 0, 0, 0, 0, 1];
  const { written } = pass("opus", data);
  expect(written[0].data).toEqual(data);
  expect(written[0].meta?.decoderConfig?.description).toHaveLength(cookie.length);
});
