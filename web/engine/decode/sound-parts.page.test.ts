/*
 * Checks decoded sound by comparing samples, not by listening for events. Sound packets from real
 * media files are repacked in memory as MP4 or Matroska, some of them left out or overwritten,
 * then read back and laid onto a silent array at their own times. Since index and time correspond
 * there, two decodes can be compared over a stretch of seconds, and a gap shows up as exact zeros.
 * Further tests cover closing a reader, the choice between two tracks and the mix of a centre
 * channel.
 */
import "../../model";
import "..";
import type { InputAudioTrack, OutputFormat } from "mediabunny";
import { describe, expect, it } from "vitest";
import centreUrl from "../../../tests/media/centre-of-four.m4a?url";
import clipUrl from "../../../tests/media/clip.mp4?url";
import songUrl from "../../../tests/media/song.mp3?url";
import { forTwoLoudspeakers } from "../stereo";
import { openInput } from "./input";
import { type SoundPart, soundParts } from "./sound-parts";
import { SoundReader } from "./sound-reader";
import { playedSoundTrack } from "./sound-track";

const bunny = await import("mediabunny");
const { EncodedAudioPacketSource, EncodedPacketSink, Mp4OutputFormat, MkvOutputFormat } = bunny;

const mp4 = () => new Mp4OutputFormat();
const mkv = () => new MkvOutputFormat();
const fileOf = async (url: string) => (await fetch(url)).blob();
const trackOf = async (file: Blob) => (await playedSoundTrack(await openInput(file)))!;

interface Copy {
  format: OutputFormat;
  /** Whether the copy gets this packet. */
  keeps?(i: number): boolean;
  change?(data: Uint8Array, i: number): Uint8Array;
}

/** Copies the packets of a sound track into a new file, each at its own time. */
async function copied(track: InputAudioTrack, { format, keeps, change }: Copy): Promise<Blob> {
  const output = new bunny.Output({ format, target: new bunny.BufferTarget() });
  const source = new EncodedAudioPacketSource((await track.getCodec())!);
  output.addAudioTrack(source);
  await output.start();
  const decoderConfig = (await track.getDecoderConfig())!;
  let i = 0;
  for await (const packet of new EncodedPacketSink(track).packets()) {
    // The change is applied before the choice to keep, and the count also goes up for packets left
    // out, so both callbacks see the packet's number in the source. Cloning replaces only the
    // bytes: the timestamp stays, and a missing packet leaves a real gap.
    const data = change?.(packet.data, i) ?? packet.data;
    if (keeps?.(i) ?? true) await source.add(packet.clone({ data }), { decoderConfig });
    i++;
  }
  await output.finalize();
  return new Blob([output.target.buffer!]);
}

/** Returns the first channel of a sound, with silence where the file has no sound. */
async function joined(parts: AsyncIterable<SoundPart>): Promise<Float32Array> {
  // A copy, because the shared silent array is also what results are compared with.
  const samples = silence.slice();
  for await (const { t, rate, channels } of parts) {
    const at = Math.round(t * rate);
    // A part that starts at sample -1000 loses its first 1000 samples, and the rest goes to index
    // 0. A part that reaches beyond the 500,000 samples would make this throw; at 48 kHz that is
    // about 10.4 seconds.
    samples.set(channels[0].subarray(Math.max(0, -at)), Math.max(0, at));
  }
  return samples;
}
const samplesOf = async (file: Blob, from?: number, until?: number) =>
  joined(soundParts(await trackOf(file), from, until));

/** Returns the largest difference between two sounds from one time to another. */
function difference(a: Float32Array, b: Float32Array, rate: number, from: number, to: number): number {
  let most = 0;
  // An index beyond either array gives NaN, which stays in the maximum and fails the expectations.
  for (let i = Math.ceil(from * rate); i < to * rate; i++) most = Math.max(most, Math.abs(a[i] - b[i]));
  return most;
}
/** Decoders add a little noise of their own. */
const MAX_NOISE = 0.01;
const silence = new Float32Array(500_000);

describe.each([
  ["AAC", clipUrl],
  ["MP3", songUrl],
])("%s", (_, url) => {
  it("sounds the same from any place of its file on", async () => {
    const track = await trackOf(await fileOf(url));
    const rate = await track.getSampleRate();
    for (const format of [mp4(), mkv()]) {
      const copy = await copied(track, { format });
      const whole = await samplesOf(copy);
      // Without this, a decode that gave only silence would pass the comparisons below.
      expect(difference(whole, silence, rate, 0, 2)).toBeGreaterThan(0.01);
      for (const from of [0.3, 0.77, 1.01]) {
        const part = await samplesOf(copy, from, from + 0.5);
        // Only the requested half second is compared, since the rest of the array may be silent.
        expect(difference(part, whole, rate, from, from + 0.5)).toBeLessThan(MAX_NOISE);
      }
    }
  });

  const isDamaged = (i: number) => i >= 40 && i < 60;
  it.each<[string, Partial<Copy>]>([
    ["lost", { keeps: (i) => !isDamaged(i) }],
    ["damaged", { change: (data, i) => (isDamaged(i) ? data.map(() => 255) : data) }],
  ])("stays at its time after packets that are %s, and is silent there", async (_name, changes) => {
    const track = await trackOf(await fileOf(url));
    const rate = await track.getSampleRate();
    // An AAC packet here holds 1024 samples, an MP3 packet 1152. At 44.1 kHz, packet 40 of the AAC
    // sound would begin near 0.93 seconds.
    const packet = (url === clipUrl ? 1024 : 1152) / rate;
    for (const format of [mp4, mkv]) {
      const whole = await samplesOf(await copied(track, { format: format() }));
      const file = await copied(track, { format: format(), ...changes });
      const samples = await samplesOf(file);
      // Stops two packets before the damage, as neighbouring packets overlap in both codecs.
      expect(difference(samples, whole, rate, 0, 38 * packet)).toBeLessThan(MAX_NOISE);
      expect(difference(samples, silence, rate, 41 * packet, 58 * packet)).toBe(0);
      // The sound is complete some packets after the gap.
      expect(difference(samples, whole, rate, 80 * packet, 2.5)).toBeLessThan(MAX_NOISE);
      // If SoundDecoder failed at packet 40 and at each restart among the damaged ones, it would
      // skip 1, 2, 4, 8 and 16 packets and go on at 71, still before the 80 used above.
      const end = new AbortController();
      const reader = await SoundReader.open(file, end.signal);
      expect(difference(await joined(reader.parts(0)), samples, rate, 0, 2.5)).toBeLessThan(MAX_NOISE);
      // Not awaited, so that the request is already under way when the signal aborts.
      const next = reader.parts(1).next();
      end.abort();
      // Neither the part that is asked for at the moment nor later ones come any more.
      await expect(next).rejects.toThrow("Đã đóng");
      await expect(reader.parts(0).next()).rejects.toThrow("Đã đóng");
    }
  });
});

it.each([
  ["the enabled one in an MP4 file", mp4(), 1],
  ["the first one in a Matroska file", mkv(), 0],
])("of two sound tracks, players play %s", async (_, format, played) => {
  const track = await trackOf(await fileOf(songUrl));
  const output = new bunny.Output({ format, target: new bunny.BufferTarget() });
  const sources = [0, 1].map(() => new EncodedAudioPacketSource("mp3"));
  // Both tracks get the same packet, so only their order and this mark on the second one tell them
  // apart.
  for (const [i, one] of sources.entries()) output.addAudioTrack(one, { disposition: { default: i === 1 } });
  await output.start();
  const packet = (await new EncodedPacketSink(track).getFirstPacket())!;
  for (const one of sources) await one.add(packet, { decoderConfig: (await track.getDecoderConfig())! });
  await output.finalize();
  const input = await openInput(new Blob([output.target.buffer!]));
  expect(await playedSoundTrack(input)).toBe((await input.getAudioTracks())[played]);
});

it("plays speech in the centre of four channels on both sides", async () => {
  // If no parts came, the loop would check nothing and the test would still pass.
  expect.hasAssertions();
  for await (const { channels } of soundParts(await trackOf(await fileOf(centreUrl)), 0.2, 0.3)) {
    const [left, right] = forTwoLoudspeakers(channels).map((side) => Math.max(...side));
    // One decimal place allows a difference below 0.05 from about 0.141.
    expect(left).toBeCloseTo(0.2 * Math.SQRT1_2, 1);
    expect(right).toBe(left);
  }
});
