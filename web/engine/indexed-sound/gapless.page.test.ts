import "../../model";
import "..";
import {
  type AudioCodec,
  AudioSample,
  AudioSampleSource,
  BufferTarget,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  MkvOutputFormat,
  Output,
} from "mediabunny";
import { expect, test } from "vitest";
import clipUrl from "../../../tests/media/clip.mp4?url";
import { openInput } from "../decode/input";
import { playedSoundTrack } from "../decode/sound-track";
import { fillGaps } from "./orders";

const RATE = 48_000;

/** Two seconds of a rising tone in both channels. */
async function tone(codec: AudioCodec): Promise<Blob> {
  const output = new Output({ format: new MkvOutputFormat(), target: new BufferTarget() });
  const source = new AudioSampleSource({ codec, bitrate: 128_000 });
  output.addAudioTrack(source);
  await output.start();
  const wave = Float32Array.from({ length: 2 * RATE }, (_, i) => 0.4 * Math.sin((i / RATE + 1) ** 2 * 1000));
  const data = new Float32Array([...wave, ...wave]);
  await source.add(
    new AudioSample({ data, format: "f32-planar", numberOfChannels: 2, sampleRate: RATE, timestamp: 0 }),
  );
  await output.finalize();
  return new Blob([output.target.buffer!]);
}

/** Leaves out the sound between two times, as a recorder does that loses data. */
async function withGap(file: Blob, from: number, to: number): Promise<Blob> {
  const track = (await playedSoundTrack(await openInput(file)))!;
  const output = new Output({ format: new MkvOutputFormat(), target: new BufferTarget() });
  const source = new EncodedAudioPacketSource((await track.getCodec())!);
  output.addAudioTrack(source);
  await output.start();
  const decoderConfig = (await track.getDecoderConfig())!;
  for await (const packet of new EncodedPacketSink(track).packets())
    if (packet.timestamp < from || packet.timestamp >= to) await source.add(packet, { decoderConfig });
  await output.finalize();
  return new Blob([output.target.buffer!]);
}

/** Decodes a file as media elements do: they join all packets, whatever their times are. */
async function heard(file: Blob): Promise<Float32Array> {
  const sound = await new OfflineAudioContext(1, 1, RATE).decodeAudioData(await file.arrayBuffer());
  return sound.getChannelData(0);
}

/** Returns how many seconds later a part of one sound is found in another one, or NaN if it isn't there. */
function shift(sound: Float32Array, whole: Float32Array, from: number): number {
  const part = sound.subarray(from * RATE, (from + 0.1) * RATE);
  let [least, found] = [Number.POSITIVE_INFINITY, Number.NaN];
  for (let by = -0.04 * RATE; by <= 0.04 * RATE; by++) {
    const other = whole.subarray(from * RATE + by);
    const error = part.reduce((sum, sample, i) => sum + (sample - other[i]!) ** 2, 0);
    if (error < least) [least, found] = [error, by / RATE];
  }
  return least < 0.1 * part.reduce((sum, sample) => sum + sample ** 2, 0) ? found : Number.NaN;
}

test.each([
  ["AAC", () => fetch(clipUrl).then((answer) => answer.blob())],
  ["Opus", () => tone("opus")],
  ["a codec without silent packets", () => tone("pcm-s16")],
])("in the copy of a sound with a gap, each moment is heard at its own time: %s", async (_, make) => {
  const file = await make();
  const whole = await heard(file);
  const gapped = await withGap(file, 0.5, 1.2);
  expect(shift(await heard(gapped), whole, 1.5)).toBeNaN();
  const { copy } = (await fillGaps(gapped, true))!;
  const filled = await heard(copy!);
  for (const from of [0.2, 1.3, 1.6]) expect(Math.abs(shift(filled, whole, from))).toBeLessThan(0.015);
  expect(Math.max(...filled.subarray(0.6 * RATE, 1.1 * RATE))).toBeLessThan(0.001);
});
