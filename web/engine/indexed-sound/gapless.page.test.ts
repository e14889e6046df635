/*
 * Runs fillGaps on generated sounds with a hole cut into them, and judges the result by decoding
 * it and comparing samples. withGap makes the damaged file, heard turns files into samples, and
 * shift measures how far a moment has moved against the undamaged sound. The last test bypasses
 * fillGaps and gives a silent packet straight to a decoder.
 */
import "../../model";
import "..";
import { registerAacEncoder } from "@mediabunny/aac-encoder";
import { type AudioCodec, BufferTarget, MkvOutputFormat, Output } from "mediabunny";
import { expect, test } from "vitest";
import { encodedSound, SOUND_RATE as RATE, soundWithGap } from "../../../tests/gapped-sound";
import { fillGaps } from "./orders";
import { fillingFor } from "./silence";

registerAacEncoder();

/**
 * The output gets its track before start() and its packets after it, as mediabunny demands.
 */
async function withGap(file: Blob, from: number, to: number): Promise<Blob> {
  const output = new Output({ format: new MkvOutputFormat(), target: new BufferTarget() });
  const addSound = await soundWithGap(output, file, from, to);
  await output.start();
  await addSound();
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
  // The rest must stay below a tenth of the part's own energy. A silent or empty part gives 0 < 0,
  // hence NaN.
  return least < 0.1 * part.reduce((sum, sample) => sum + sample ** 2, 0) ? found : Number.NaN;
}

test.each<AudioCodec>(["aac", "opus", "pcm-s16"])(
  "in the copy of a sound with a gap, each moment is heard at its own time: %s",
  async (codec) => {
    // The pitch rises from about 318 to 955 Hz, so a part matches only its own moment. A steady
    // tone would match again after each period.
    const file = await encodedSound(codec, 2, (t) => 0.4 * Math.sin((t + 1) ** 2 * 1000));
    const whole = await heard(file);
    const gapped = await withGap(file, 0.5, 1.2);
    // Joined packets last only about 1.3 seconds, so nothing is left at 1.5.
    expect(shift(await heard(gapped), whole, 1.5)).toBeNaN();
    const { copy } = (await fillGaps(gapped, true))!;
    const filled = await heard(copy!);
    // Whole silent packets fill a gap, so later sound may be off by up to half a packet.
    for (const from of [0.2, 1.3, 1.6]) expect(Math.abs(shift(filled, whole, from))).toBeLessThan(0.015);
    expect(Math.max(...filled.subarray(0.6 * RATE, 1.1 * RATE))).toBeLessThan(0.001);
  },
);

test.each<AudioCodec>(["aac", "opus"])(
  "gaps are found without decoding, and only where there are any: %s",
  async (codec) => {
    const file = await encodedSound(codec, 2, Math.sin);
    expect(await fillGaps(file, false)).toBeNull();
    expect((await fillGaps(await withGap(file, 0.5, 1.2), false))?.copy).toBeDefined();
  },
);

test("gaps in surround sound get a packet that decoders accept", async () => {
  const head = [...new TextEncoder().encode("OpusHead"), 1, 6, 0, 0, 0x80, 0xbb, 0, 0, 0, 0, 1];
  const description = Uint8Array.from([...head, 4, 2, 0, 4, 1, 2, 3, 5]);
  const config = { codec: "opus", numberOfChannels: 6, sampleRate: RATE, description };
  const { data, seconds } = fillingFor("opus", config)!.silent;
  const decoded = await new Promise<AudioData>((output, error) => {
    const decoder = new AudioDecoder({ output, error });
    decoder.configure(config);
    decoder.decode(new EncodedAudioChunk({ type: "key", timestamp: 0, data }));
    // A failed flush must reject the promise too, or the test would hang.
    decoder.flush().catch(error);
  });
  expect([decoded.numberOfChannels, decoded.numberOfFrames]).toEqual([6, seconds * RATE]);
  decoded.close();
});
